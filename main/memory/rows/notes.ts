/*
 * Writes note rows and keeps their full-text rows in step. Inserting, patching, soft deletion and
 * restoring all end in `reindexNote`, which reads the row back, rewrites its search entry and
 * hands the row to the caller. Soft deletion and restoring also move the proposals that came from
 * the note, and they recognise each other's work by a shared timestamp.
 */
import type { NoteSummary } from '../../../common/memory/notes.ts'
import type { EntityNote } from '../../../common/memory/records.ts'
import { ftsTokenText } from '../../../common/search/full-text.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { NoteRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { AWAITS_REVIEW } from './proposals.ts'
import { deleteIndexedRow, insertRow, replaceFtsRow, updateRow } from './write-row.ts'

export interface NewNote
  extends Partial<Pick<NoteSummary, 'id' | 'title' | 'projectId' | 'pinned' | 'createdAt'>> {
  entityId: string | null
  /** Plain text; a note without `markdown` is this text. */
  text: string
  markdown?: string | null
  source?: string
  legacy?: boolean
}

type NotePatch = Partial<
  Pick<NewNote, 'text' | 'markdown' | 'title' | 'projectId' | 'pinned' | 'entityId'>
> & {
  baseUpdatedAt?: string | null
  deletedAt?: string | null
}

/**
 * Through `satisfies`, a field added to `NotePatch` without a column here fails to compile, as
 * does a column that `NoteRow` lacks.
 */
const NOTE_COLUMNS = {
  text: 'text',
  markdown: 'markdown',
  title: 'title',
  projectId: 'project_id',
  pinned: 'pinned',
  entityId: 'entity_id',
  baseUpdatedAt: 'base_updated_at',
  deletedAt: 'deleted_at',
} as const satisfies Record<keyof NotePatch, keyof NoteRow>

/** Deleted notes too. */
export function getNoteRow(db: MemoryDb, id: string): NoteRow | undefined {
  return db.get<NoteRow>('SELECT * FROM notes WHERE id = ?', id)
}

export function insertNote(db: MemoryDb, note: NewNote): NoteRow {
  const id = note.id ?? newId('note')
  const now = nowIso()
  insertRow(db, 'notes', {
    id,
    entity_id: note.entityId,
    text: note.text,
    markdown: note.markdown,
    title: note.title,
    project_id: note.projectId,
    pinned: Boolean(note.pinned),
    source: note.source,
    legacy: Boolean(note.legacy),
    created_at: note.createdAt ?? now,
    updated_at: now,
  })
  return reindexNote(db, id)!
}

export function updateNoteRow(db: MemoryDb, id: string, patch: NotePatch): NoteRow | undefined {
  updateRow(db, 'notes', id, NOTE_COLUMNS, patch)
  return reindexNote(db, id)
}

/** What waits for review from the note goes with it. */
export function softDeleteNote(db: MemoryDb, id: string): NoteRow | undefined {
  // One timestamp serves both writes, because `restoreNote` finds the proposals expired here by
  // their `decided_at` being equal to the note's `deleted_at`. With two calls of `nowIso` they
  // could differ, and the proposals would stay expired.
  const now = nowIso()
  db.run(
    `UPDATE proposals SET status = 'expired', decided_at = ? WHERE source = 'note' AND source_ref = ? AND ${AWAITS_REVIEW}`,
    now,
    id,
  )
  return updateNoteRow(db, id, { deletedAt: now })
}

export function restoreNote(db: MemoryDb, id: string): NoteRow | undefined {
  // This has to run before `deleted_at` is cleared below, since a comparison with NULL matches
  // nothing. Proposals that expired at another moment stay as they are. A decision that begins
  // with a, r or e brings the status back as 'partial'; with none, it is 'pending' again.
  db.run(
    `UPDATE proposals SET decided_at = NULL,
       status = CASE WHEN changes_json GLOB '*"decision":"[are]*' THEN 'partial' ELSE 'pending' END
     WHERE source = 'note' AND source_ref = ?1 AND status = 'expired'
     AND decided_at = (SELECT deleted_at FROM notes WHERE id = ?1)`,
    id,
  )
  return updateNoteRow(db, id, { deletedAt: null })
}

/** For good, with their full-text rows and vectors. Returns how many there were. */
export function purgeNotes(db: MemoryDb, ids: Iterable<string>): number {
  // The deletion happens inside `filter`, and the count is of the ids for which it returned
  // something truthy.
  return [...ids].filter(id => deleteIndexedRow(db, 'note', id)).length
}

export function entityNoteView(db: MemoryDb, row: NoteRow): EntityNote {
  // The status is null both for a note without a proposal and for one whose proposal row is gone.
  return {
    id: row.id,
    entityId: row.entity_id,
    text: row.text,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    proposalId: row.proposal_id,
    proposalStatus: db.scalar<string>('SELECT status FROM proposals WHERE id = ?', row.proposal_id) ?? null,
  }
}

export function reindexNote(db: MemoryDb, id: string): NoteRow | undefined {
  const row = getNoteRow(db, id)
  // Only `text` is indexed, not the title or the markdown. A soft-deleted note passes null in
  // place of its tokens, and restoring it passes them again.
  if (row) replaceFtsRow(db, 'notes_fts', row.rid, row.deleted_at ? null : ftsTokenText(row.text))
  return row
}
