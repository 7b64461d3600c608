/*
 * Adds, edits and soft-deletes notes, committing a write together with its audit entry. addNote
 * and editNote touch only the database; their callers announce the change and queue the work that
 * follows, so a new caller has to do the same. submitNote awaits extraction directly, while
 * noteWritten, which save-note.ts calls after its own writes, leaves it to delayed jobs.
 */
import type { Undoable } from '../../../common/memory/edits.ts'
import type { NoteEdit, SubmitNoteRequest, SubmittedNote } from '../../../common/memory/notes.ts'
import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import type { EntityNote } from '../../../common/memory/records.ts'
import { messageOf } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueItemEmbedding } from '../context/queue-work.ts'
import { automatically } from '../db/automatic.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { NoteRow } from '../db/row-types.ts'
import { insertAudit } from '../rows/audit.ts'
import {
  entityNoteView,
  getNoteRow,
  insertNote,
  type NewNote,
  softDeleteNote,
  updateNoteRow,
} from '../rows/notes.ts'
import { queueEntitySummary } from '../summaries/entity-summary.ts'
import { proposeFromNote } from './note-extraction.ts'

/** Saves a note about a contact and proposes what it states. The note is kept even when the model fails. */
export async function submitNote(
  ctx: MemoryContext,
  { noteId, entityId = null, text }: SubmitNoteRequest,
): Promise<SubmittedNote> {
  const { db } = ctx
  if (!text.trim()) throw new Error('note-empty')
  const note = noteId ? editNote(ctx, noteId, text) : addNote(ctx, { entityId, text })
  // The note is committed by now, so listeners can show it while the extraction is still running.
  ctx.emitChanged([entityId])
  let proposal: MemoryProposal | null = null
  let unread = false
  try {
    proposal = await proposeFromNote(ctx, note.id, text, entityId)
  } catch (error) {
    // An aborted context ends the call here, before an error is recorded or a retry queued; the
    // note itself stays saved.
    ctx.signal.throwIfAborted()
    ctx.lastError = `note extraction: ${messageOf(error)}`
    unread = true
    queueNoteExtraction(ctx, note.id, 60_000)
  }
  queueItemEmbedding(ctx)
  ctx.emitChanged([entityId])
  // The row is read again because it may have changed while the extraction was awaited.
  return { note: entityNoteView(db, getNoteRow(db, note.id) ?? note), proposal, unread }
}

/** A dictated note is only kept: nothing is learned from it or suggested for it. */
export function saveDictationNote(ctx: MemoryContext, dictated: string): EntityNote {
  const text = dictated.trim()
  if (!text) throw new Error('note-empty')
  const note = addNote(ctx, { entityId: null, text, markdown: text, source: 'dictation' })
  ctx.emitChanged()
  return entityNoteView(ctx.db, note)
}

/** Called by the note editor after each write; `extract` when the text changed. A tick asks for no suggestions. */
export function noteWritten(
  ctx: MemoryContext,
  noteId: string,
  entityIds: Iterable<string | null | undefined>,
  { extract, suggest = true }: { extract: boolean; suggest?: boolean },
): void {
  if (extract) {
    queueNoteExtraction(ctx, noteId, 180_000)
    if (suggest)
      ctx.jobs.enqueue('note-suggest', `note-suggest:${noteId}`, { noteId }, 55, 10_000, { debounce: true })
  }
  queueItemEmbedding(ctx)
  // it is saved at each pause in writing, and the summary is to follow the whole note
  automatically(() => ctx.emitChanged(entityIds))
  // The ids are walked again after emitChanged received them, so pass an array, not a generator
  // that can run out. Empty ids are skipped.
  for (const id of entityIds) if (id) queueEntitySummary(ctx, id, 15, 180_000, { debounce: true })
  ctx.onLocalChange()
}

function queueNoteExtraction(ctx: MemoryContext, noteId: string, delayMs: number): void {
  // The payload holds the id and not the text, so a delayed run has to look the note up by then.
  ctx.jobs.enqueue('note-extract', `note-extract:${noteId}`, { noteId }, 50, delayMs)
}

export function deleteNote(ctx: MemoryContext, id: string): Undoable {
  const { db } = ctx
  const { text, entity_id } = existingNote(db, id)
  // Deletion and undo entry commit together, so a returned token belongs to a deletion that took
  // place. The row stays in the table, which is why the undo payload needs only the id.
  const { undoToken } = db.tx(() => {
    softDeleteNote(db, id)
    return insertAudit(db, {
      ...noteAudit('delete_note', id, text),
      before: { text },
      undo: { kind: 'restore_note', payload: { id } },
    })
  })
  ctx.emitChanged([entity_id])
  ctx.onLocalChange()
  return { undoToken }
}

export function addNote(ctx: MemoryContext, { edit, ...fields }: NewNote & { edit?: NoteEdit }): NoteRow {
  const { db } = ctx
  // The conflict copy in save-note.ts is added inside another transaction, so this one has to work
  // nested.
  return db.tx(() => {
    const note = insertNote(db, fields)
    const { id, text } = note
    insertAudit(db, {
      ...noteAudit('add_note', id, text),
      after: { text, edit },
      undo: { kind: 'delete_note', payload: { id } },
    })
    return note
  })
}

function editNote(ctx: MemoryContext, id: string, text: string): NoteRow {
  const { db } = ctx
  return db.tx(() => {
    const stored = existingNote(db, id)
    const before = { text: stored.text }
    insertAudit(db, { ...noteAudit('edit_note', id, text), before, after: { text } })
    // the editor shows the Markdown, which would hide this edit
    const isHidden = stored.markdown !== null && text !== stored.text
    // With stored text "Buy milk" and Markdown "Buy **milk**", the new text "Buy bread" replaces
    // both and the bold is lost; sending "Buy milk" again leaves the Markdown alone. A null
    // Markdown stays null, since markdownOf then falls back to the text.
    return updateNoteRow(db, id, { text, ...(isHidden && { markdown: text }) })!
  })
}

/**
 * Checks only that there is a row and ignores deleted_at; use liveNoteRow where a deleted note
 * must be refused.
 */
function existingNote(db: MemoryDb, id: string): NoteRow {
  const note = getNoteRow(db, id)
  if (!note) throw new Error('note-not-found')
  return note
}

export function noteAudit(op: string, id: string, text: string) {
  // The summary is cut to 120 characters for any length of text; callers put the full text into
  // before or after.
  return { op, targetType: 'note', targetId: id, summary: text.slice(0, 120) }
}
