import type { NoteDetail, NoteEdit } from '../../../common/memory/notes.ts'

/** A note as the page edits it. */
export interface NoteDraft
  extends Pick<NoteDetail, 'markdown' | 'title' | 'pinned' | 'projectId' | 'entityId' | 'source'> {
  /** Absent until the first save. */
  id?: string
  localKey?: string
  /** Of the stored version that this draft was built on. */
  baseUpdatedAt?: string
  edit?: NoteEdit
}

export function draftKey(draft: NoteDraft): string {
  return draft.id ?? draft.localKey ?? `new:${draft.source}`
}

export function draftFromNote(note: NoteDetail): NoteDraft {
  const { id, markdown, title, pinned, projectId, entityId, source } = note
  return {
    ...{ id, markdown, title, pinned, projectId, entityId, source },
    ...{ baseUpdatedAt: note.updatedAt, edit: newEdit() },
  }
}

export function newNoteDraft(projectId: string | null): NoteDraft {
  const localKey = `new:${crypto.randomUUID()}`
  const empty = { markdown: '', title: null, pinned: false, projectId, entityId: null }
  return { ...empty, localKey, source: 'typed', edit: newEdit() }
}

const newEdit = (): NoteEdit => ({ session: crypto.randomUUID(), number: 0 })

export function edited(draft: NoteDraft, change: Partial<NoteDraft>): NoteDraft {
  const { session, number } = draft.edit ?? newEdit()
  return { ...draft, ...change, edit: { session, number: number + 1 } }
}

/** The same text as an edit of the version that was just saved. */
export function rebased(draft: NoteDraft, saved: NoteDetail): NoteDraft {
  return { ...draft, id: saved.id, baseUpdatedAt: saved.updatedAt }
}
