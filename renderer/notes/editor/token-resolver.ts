import { useMeetingStore } from '../../store/meeting-store.ts'
import type { LinkTargets } from './menu-items.ts'
import type { NoteTokenAttributes } from './note-token.ts'

export interface NoteTokenResolver {
  resolve(token: NoteTokenAttributes): { label: string; state: 'ok' | 'deleted' | 'pending' }
  /** Does nothing for a target that isn't here. */
  open(token: NoteTokenAttributes): void
}

export function tokenResolver(targets: LinkTargets, deletedMeetingIds: readonly string[]): NoteTokenResolver {
  const names = {
    mention: new Map(targets.entities.map(({ id, name }) => [id, name])),
    meeting: new Map(targets.meetings.map(({ id, title }) => [id, title])),
    note: new Map(targets.notes.map(({ id, displayTitle }) => [id, displayTitle])),
  }
  const resolve: NoteTokenResolver['resolve'] = ({ kind, id, label }) => {
    if (kind === 'meeting' && deletedMeetingIds.includes(id)) return { label: label || id, state: 'deleted' }
    const name = names[kind].get(id)
    return { label: name || label || id, state: name === undefined ? 'pending' : 'ok' }
  }
  return {
    resolve,
    open(token) {
      if (resolve(token).state !== 'ok') return
      const { openMeetingReview, openNote, openProject, openPerson } = useMeetingStore.getState()
      if (token.kind === 'note') openNote(token.id)
      else if (token.kind === 'meeting') openMeetingReview(token.id, 'notes')
      else if (token.id.startsWith('project:')) openProject(token.id, 'notes')
      else openPerson(token.id, 'notes')
    },
  }
}
