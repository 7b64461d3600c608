/*
 * Opens a person or a meeting's review through the meeting store, with 'vault' as second argument.
 */
import { useMeetingStore } from '../store/meeting-store.ts'

export function openContact(entityId: string): void {
  useMeetingStore.getState().openPerson(entityId, 'vault')
}

export function openMeeting(meetingId: string): void {
  useMeetingStore.getState().openMeetingReview(meetingId, 'vault')
}
