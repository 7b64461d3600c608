import { type AppView, useMeetingStore } from '../store/meeting-store.ts'

/** Projects have a page of their own; every other entity opens as a contact. */
export function openEntity(entityId: string, fromView: AppView): void {
  const { openPerson, openProject } = useMeetingStore.getState()
  if (entityId.startsWith('project:')) openProject(entityId, fromView)
  else openPerson(entityId, fromView)
}
