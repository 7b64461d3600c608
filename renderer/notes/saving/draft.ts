import type { NoteDetail, NoteSource } from '../../../common/memory/notes.ts'

/** A note as the page edits it. */
export interface NoteDraft {
  /** Absent until the first save. */
  id?: string
  localKey?: string
  markdown: string
  title: string | null
  pinned: boolean
  projectId: string | null
  entityId: string | null
  /** Of the stored version that this draft was built on. */
  baseUpdatedAt?: string
  source: NoteSource
}

export function draftKey(draft: NoteDraft): string {
  return draft.id ?? draft.localKey ?? `new:${draft.source}`
}

export function draftFromNote(note: NoteDetail): NoteDraft {
  const { id, markdown, title, pinned, projectId, entityId, source } = note
  return { id, markdown, title, pinned, projectId, entityId, source, baseUpdatedAt: note.updatedAt }
}

export function newNoteDraft(projectId: string | null): NoteDraft {
  const localKey = `new:${crypto.randomUUID()}`
  return { localKey, markdown: '', title: null, pinned: false, projectId, entityId: null, source: 'typed' }
}

/** The same text as an edit of the version that was just saved. */
export function rebased(draft: NoteDraft, saved: NoteDetail): NoteDraft {
  return { ...draft, id: saved.id, baseUpdatedAt: saved.updatedAt }
}
