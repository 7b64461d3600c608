import type { MemoryLanguage } from '../../../common/memory/records.ts'
import {
  conflictCopyOf,
  type NoteVersion,
  noteVersion,
  resolveNoteConflict,
} from '../../../common/notes/note-conflict.ts'
import { noteMarkdownToPlainText, sameNoteContent } from '../../../common/notes/note-text.ts'
import type { ConflictHook } from './cycle.ts'
import { instant, type Payload } from './kinds.ts'

interface NoteHookDeps {
  lang: () => MemoryLanguage
  newId: () => string
  now: () => string
}

/** Notes are written by hand, so the version that loses lives on as a note of its own. */
export function noteConflictHook(deps: NoteHookDeps): ConflictHook {
  return (kind, { local: localRow, localChangedAt, remote: remoteRow, remoteUpdatedAt, winner }) => {
    if (kind !== 'note') return {}
    const [local, remote, lang] = [
      noteVersion(localRow),
      noteVersion(remoteRow, remoteUpdatedAt),
      deps.lang(),
    ]
    if (localChangedAt) {
      const { conflictCopy } = resolveNoteConflict({ local, localChangedAt, remote, lang, winner })
      const template = (winner === 'local' && remoteRow) || localRow
      return {
        copy: conflictCopy ? copyRow(conflictCopy, template, deps) : undefined,
        // tells the other device which of its versions this one replaces
        local: winner === 'local' ? { ...localRow, base_updated_at: remote.updatedAt } : undefined,
      }
    }
    // this version was pushed, and then overwritten on the server by an edit that had never seen it
    const base = remoteRow?.base_updated_at
    const isOverwritten = typeof base === 'string' && instant(local.updatedAt) > instant(base)
    if (!isOverwritten || local.deleted || sameNoteContent(local, remote)) return {}
    return { copy: copyRow(conflictCopyOf(local, lang), localRow, deps) }
  }
}

function copyRow(
  { title, markdown, projectId }: NoteVersion,
  template: Payload,
  { newId, now }: NoteHookDeps,
) {
  const [id, at] = [newId(), now()]
  const payload = {
    id,
    entity_id: typeof template.entity_id === 'string' ? template.entity_id : null,
    text: noteMarkdownToPlainText(markdown),
    markdown,
    title,
    project_id: projectId,
    pinned: 0,
    source: typeof template.source === 'string' ? template.source : 'memory',
    legacy: 0,
    proposal_id: null,
    created_at: at,
    updated_at: at,
    deleted_at: null,
    base_updated_at: null,
  }
  return { id, payload }
}
