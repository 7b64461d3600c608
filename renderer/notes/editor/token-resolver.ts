/*
 * Finds the name and state to show for a token, and opens what it points to. The lookup maps are
 * built once per call of tokenResolver, so changed targets need a new resolver. Both methods go
 * through presentId, and open acts only on what resolve calls ok.
 */
import type { NoteDetail } from '../../../common/memory/notes.ts'
import { useMeetingStore } from '../../store/meeting-store.ts'
import type { LinkTargets } from './menu-items.ts'
import type { NoteTokenAttributes } from './note-token.ts'

export interface NoteTokenResolver {
  resolve(token: NoteTokenAttributes): { label: string; state: 'ok' | 'deleted' | 'pending' }
  /** Does nothing for a target that isn't here. */
  open(token: NoteTokenAttributes): void
}

export function tokenResolver(
  targets: LinkTargets,
  deletedMeetingIds: readonly string[],
  mergedEntityIds: NoteDetail['mergedEntityIds'],
): NoteTokenResolver {
  const names = {
    mention: new Map(targets.entities.map(({ id, name }) => [id, name])),
    meeting: new Map(targets.meetings.map(({ id, title }) => [id, title])),
    note: new Map(targets.notes.map(({ id, displayTitle }) => [id, displayTitle])),
  }
  const merged = new Map(mergedEntityIds)
  // A mention whose id is gone from the list follows its merge, one step only; an id that is still
  // listed wins over a merge.
  const presentId = ({ kind, id }: NoteTokenAttributes) =>
    (kind === 'mention' && !names.mention.has(id) && merged.get(id)) || id
  const resolve: NoteTokenResolver['resolve'] = token => {
    const { kind, id, label } = token
    if (kind === 'meeting' && deletedMeetingIds.includes(id)) return { label: label || id, state: 'deleted' }
    // the list has everybody but the user
    const name = names[kind].get(presentId(token)) ?? (merged.has(id) ? (label ?? id) : undefined)
    // An empty title still counts as found: the label or the id is shown, and the state is ok.
    return { label: name || label || id, state: name === undefined ? 'pending' : 'ok' }
  }
  return {
    resolve,
    open(token) {
      if (resolve(token).state !== 'ok') return
      const { openMeetingReview, openNote, openProject, openPerson } = useMeetingStore.getState()
      // The prefix is tested on the id after the merge, since that is the one opened.
      const id = presentId(token)
      if (token.kind === 'note') openNote(id)
      else if (token.kind === 'meeting') openMeetingReview(id, 'notes')
      else if (id.startsWith('project:')) openProject(id, 'notes')
      else openPerson(id, 'notes')
    },
  }
}
