import { useMeetingStore } from './meeting-store.ts'

/** "Back" leads from these pages to the view that shows now. */
export const openMeeting = (meetingId: string) => useMeetingStore.getState().openMeetingReview(meetingId)
export const openContact = (entityId: string) => useMeetingStore.getState().openPerson(entityId)

/** Projects have a page of their own; every other entity opens as a contact. */
export function openEntity(entityId: string): void {
  if (entityId.startsWith('project:')) useMeetingStore.getState().openProject(entityId)
  else openContact(entityId)
}
