/*
 * Saves what the note editor sends, as a new note or as an edit of a live one. noteSave runs its
 * checks before anything is written, then stores the note with its audit entry, and only after the
 * commit lets noteWritten queue the follow-up work. Ticked tasks and accepted suggestions go
 * through noteSave too, so the same limits and history apply. The audit table doubles as the
 * record of which editor session saved which draft, and isOutdated relies on it.
 */
import type { NoteDetail, NoteEdit, NoteSaveRequest } from '../../../common/memory/notes.ts'
import { applySuggestionChip } from '../../../common/notes/apply-suggestion.ts'
import { conflictCopyOf, noteVersion } from '../../../common/notes/note-conflict.ts'
import { setTaskDone } from '../../../common/notes/note-tasks.ts'
import {
  noteMarkdownToPlainText,
  noteTextWithBoxes,
  sameNoteContent,
} from '../../../common/notes/note-text.ts'
import { MEMORY_RECORD_MAX_BYTES } from '../../accounts/sealing/sealed.ts'
import type { MemoryContext } from '../context/context.ts'
import { MemoryDbClosedError } from '../db/errors.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { AuditRow, NoteRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { insertAudit } from '../rows/audit.ts'
import { updateNoteRow } from '../rows/notes.ts'
import { noteGet } from './note-views.ts'
import { addNote, noteAudit, noteWritten } from './notes.ts'
import { knownSource, liveNoteRow, markdownOf } from './parsed-notes.ts'
import { type ChipDecision, decideNoteSuggestion, pendingChip } from './suggestions/stored-chips.ts'

const MAX_NOTE_BYTES = 900_000
/** Of a note's record, for what isn't its text. */
const OTHER_FIELDS_BYTES = 8 * 1024
const MAX_TITLE_CHARS = 300

/** An edit of an outdated version wins, and the version it replaces is kept as a note of its own. */
export function noteSave(ctx: MemoryContext, request: NoteSaveRequest): NoteDetail {
  if (request.userId && request.userId !== ctx.userId) throw new MemoryDbClosedError()
  const markdown = typeof request.markdown === 'string' ? request.markdown : ''
  if (isTooLarge(markdown)) throw new Error('note-too-large')
  // This comes before the note is looked up, so an old draft of a deleted note is reported as
  // outdated and not as missing.
  if (isOutdated(ctx.db, request)) throw new Error('note-outdated')
  if (request.id) {
    editNote(ctx, liveNoteRow(ctx.db, request.id), { ...request, markdown })
    return noteGet(ctx, request.id)
  }
  const { id, entity_id, text } = addNote(ctx, {
    entityId: request.entityId ?? null,
    text: noteMarkdownToPlainText(markdown),
    markdown,
    title: normalizeTitle(request.title),
    projectId: request.projectId,
    pinned: request.pinned,
    source: knownSource(request.source) ?? 'typed',
    edit: request.edit,
  })
  // An empty new note is stored, but no extraction or suggestion is queued for it.
  noteWritten(ctx, id, [entity_id], { extract: text !== '' })
  return noteGet(ctx, id)
}

/** Also when it could be saved but never synced: quotes and line breaks take more room in the record that is sent. */
function isTooLarge(markdown: string): boolean {
  if (Buffer.byteLength(markdown) > MAX_NOTE_BYTES) return true
  // Markdown and plain text are counted together, so most content weighs in twice. The three bytes
  // a"b take six as a JSON string: two for the enclosing quotes and one for the backslash.
  const texts = JSON.stringify([markdown, noteMarkdownToPlainText(markdown)])
  return Buffer.byteLength(texts) > MEMORY_RECORD_MAX_BYTES - OTHER_FIELDS_BYTES
}

export function noteSetTask(
  ctx: MemoryContext,
  { noteId, line, done }: { noteId: string; line: number; done: boolean },
): NoteDetail {
  const markdown = setTaskDone(markdownOf(liveNoteRow(ctx.db, noteId)), line, done)
  // Without a title the stored one is kept, and without baseUpdatedAt no conflict copy can arise.
  // That fits here, as the Markdown was read just before.
  return noteSave(ctx, { id: noteId, markdown })
}

export function noteSuggestionDecide(ctx: MemoryContext, decision: ChipDecision): NoteDetail {
  const { noteId: id, chipId, accept } = decision
  const { title, markdown, projectId } = noteVersion(liveNoteRow(ctx.db, id))
  const chip = pendingChip(ctx.db, id, chipId)
  // The decision is recorded after the save, so when noteSave throws, the suggestion isn't marked
  // as accepted.
  if (accept) noteSave(ctx, { id, ...applySuggestionChip({ title, markdown, projectId }, chip) })
  decideNoteSuggestion(ctx, decision)
  return noteGet(ctx, id)
}

function editNote(ctx: MemoryContext, row: NoteRow, request: NoteSaveRequest): void {
  const { db } = ctx
  const stored = noteVersion(row)
  // Defaults apply to undefined only: leaving out entityId keeps the contact, while null removes
  // it. The title follows the same rule.
  const { markdown, projectId = stored.projectId, pinned = stored.pinned, entityId = row.entity_id } = request
  const title = request.title === undefined ? stored.title : normalizeTitle(request.title)
  const isSameText = sameNoteContent(stored, { title, markdown })
  // An unchanged save ends here, with no write, audit entry or queued job.
  if (isSameText && projectId === stored.projectId && pinned === stored.pinned && entityId === row.entity_id)
    return

  const text = noteMarkdownToPlainText(markdown)
  // If the editor started from the version of 10:00 and the row now says 10:05, different text is
  // a conflict: the 10:05 version goes into a copy and the request overwrites the original. A
  // changed pin or project alone never makes a copy.
  const isConflict = !isSameText && Boolean(request.baseUpdatedAt) && request.baseUpdatedAt !== row.updated_at
  const copy = db.tx(() => {
    const copy = isConflict ? addConflictCopy(ctx, row) : null
    // a pin alone must not count as an edit of the text, which may have another one on its way from elsewhere
    const content = isSameText ? {} : { text, markdown, title }
    const patch = { ...content, projectId, pinned, entityId, baseUpdatedAt: row.updated_at }
    updateNoteRow(db, row.id, patch)
    auditEdit(db, row, { text, edit: request.edit })
    return copy
  })
  // Both the old and the new contact are passed on, so moving a note refreshes the summaries of
  // the two.
  const entityIds = [row.entity_id, entityId]
  // The copy holds text the original already had, so it isn't queued for extraction again.
  if (copy) noteWritten(ctx, copy.id, entityIds, { extract: false })
  const isReworded = text !== row.text.trim()
  // Turning "- [ ] Call" into "- [x] Call" leaves the plain text equal but not the text with
  // boxes. Extraction is then queued, suggestions aren't.
  const isChanged = isReworded || noteTextWithBoxes({ text, markdown }) !== noteTextWithBoxes(row)
  noteWritten(ctx, row.id, entityIds, { extract: text !== '' && isChanged, suggest: isReworded })
}

const SAME_EDITOR = `target_type = 'note' AND json_extract(after_json, '$.edit.session') = ?`

/**
 * The browser writes page storage to disk late, so after a power cut an older draft may come back as the newest, even
 * of a note that was deleted since.
 */
function isOutdated(db: MemoryDb, { id, edit }: NoteSaveRequest): boolean {
  if (!edit?.restored) return false
  // An equal number counts too, as that draft has been saved already. A restored draft 7 is
  // refused when the session has logged 7 or 9, and accepted when it got no further than 6.
  // Without an id, an entry of the session for any note will do.
  const later = `json_extract(after_json, '$.edit.number') >= ? AND (target_id = ? OR ? IS NULL)`
  const row = db.get(
    `SELECT 1 FROM audit WHERE ${SAME_EDITOR} AND ${later}`,
    edit.session,
    edit.number,
    id ?? null,
    id ?? null,
  )
  return row !== undefined
}

/** A note is saved while it is typed: one entry tells what it was before and what it became. */
function auditEdit(db: MemoryDb, row: NoteRow, after: { text: string; edit?: NoteEdit }): void {
  const entry = { ...noteAudit('edit_note', row.id, after.text), before: { text: row.text }, after }
  const latest = db.get<AuditRow>(
    `SELECT * FROM audit WHERE target_type = 'note' AND target_id = ? ORDER BY at DESC, id DESC LIMIT 1`,
    row.id,
  )
  // Entries merge only while the note's latest one is an edit from the same session. A save right
  // after the note was added, or after another editor's change, starts a new entry.
  const isSame =
    after.edit &&
    latest?.op === 'edit_note' &&
    db.get(`SELECT 1 FROM audit WHERE id = ? AND ${SAME_EDITOR}`, latest.id, after.edit.session)
  if (!isSame) return void insertAudit(db, entry)
  // before_json is left as it was: typing "a", "ab", "abc" over an empty note in one session ends
  // as one entry from "" to "abc". after_json also takes the new edit number, which isOutdated
  // compares.
  db.run(
    'UPDATE audit SET at = ?, after_json = ?, summary = ? WHERE id = ?',
    nowIso(),
    JSON.stringify(after),
    entry.summary,
    latest!.id,
  )
}

function addConflictCopy(ctx: MemoryContext, row: NoteRow): NoteRow {
  const { title, markdown, projectId } = conflictCopyOf(noteVersion(row), ctx.lang())
  const source = knownSource(row.source) ?? 'memory'
  // Going through addNote gives the copy an audit entry of its own, by which it can be undone
  // separately.
  return addNote(ctx, { entityId: row.entity_id, text: row.text, title, markdown, projectId, source })
}

function normalizeTitle(title: string | null | undefined): string | null {
  // "  Trip \n plan " becomes "Trip plan". The cut to 300 characters comes after the trimming, so
  // outer spaces don't use up the limit, and a blank title ends as null.
  return title?.replace(/\s+/g, ' ').trim().slice(0, MAX_TITLE_CHARS) || null
}
