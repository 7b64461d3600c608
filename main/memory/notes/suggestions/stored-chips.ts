/** A note's suggestions are one proposal row, which the review queue never lists. */
import type { NoteSuggestionChip } from '../../../../common/memory/notes.ts'
import { parseJson } from '../../../../common/values.ts'
import type { MemoryContext } from '../../context/context.ts'
import { automatically } from '../../db/automatic.ts'
import { newId } from '../../db/ids.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { NoteRow, ProposalRow } from '../../db/row-types.ts'
import { nowIso } from '../../db/times.ts'
import { insertRow } from '../../rows/write-row.ts'

export interface ChipDecision {
  noteId: string
  chipId: string
  accept: boolean
}

/**
 * Holds one placeholder, the note's id, which must be bound at the matching position in each
 * statement that uses it.
 */
const OF_NOTE = `source = 'note_suggestion' AND source_ref = ?`

export function pendingChips(db: MemoryDb, noteId: string): NoteSuggestionChip[] {
  return chipsOf(suggestionRow(db, noteId)).filter(isPending)
}

export function pendingChip(db: MemoryDb, noteId: string, chipId: string): NoteSuggestionChip {
  const chip = pendingChips(db, noteId).find(({ id }) => id === chipId)
  // Also thrown for a chip that is already decided, so the same chip cannot be decided twice.
  if (!chip) throw new Error('suggestion-not-found')
  return chip
}

/**
 * Reads rows of every status, expired ones included, so a decision outlives the replacement of the
 * row it was made in.
 */
export function decidedChips(db: MemoryDb, noteId: string): NoteSuggestionChip[] {
  const rows = db.all<ProposalRow>(`SELECT * FROM proposals WHERE ${OF_NOTE}`, noteId)
  return rows.flatMap(chipsOf).filter(chip => !isPending(chip))
}

export function decideNoteSuggestion(ctx: MemoryContext, { noteId, chipId, accept }: ChipDecision): void {
  const { db } = ctx
  // Throws before anything is written when the chip is unknown or no longer pending.
  const decided = { ...pendingChip(db, noteId, chipId), status: accept ? 'accepted' : 'dismissed' }
  const row = suggestionRow(db, noteId)
  const chips = chipsOf(row).map(chip => (chip.id === chipId ? decided : chip))
  // The row stays open while a chip is pending: with three chips, the first two decisions write
  // "suggested" again and the third writes "decided". The whole chip list is rewritten each time,
  // so the other chips must be carried over unchanged.
  db.run(
    'UPDATE proposals SET changes_json = ?, status = ?, decided_at = ? WHERE id = ?',
    JSON.stringify(chips),
    chips.some(isPending) ? 'suggested' : 'decided',
    nowIso(),
    row?.id,
  )
  // the note is still being written
  automatically(() => ctx.emitChanged([row?.entity_id]))
  ctx.onLocalChange()
}

export function replaceSuggestions(db: MemoryDb, note: NoteRow, chips: NoteSuggestionChip[]): void {
  const now = nowIso()
  // Must run before the insert, since it would otherwise expire the new row as well. The caller
  // wraps both in one transaction, so a failed insert does not lose the former suggestions.
  db.run(
    `UPDATE proposals SET status = 'expired', decided_at = ? WHERE ${OF_NOTE} AND status = 'suggested'`,
    now,
    note.id,
  )
  // An empty list still expires the former row, but leaves no empty one behind.
  if (chips.length === 0) return
  insertRow(db, 'proposals', {
    id: newId('prop'),
    source: 'note_suggestion',
    source_ref: note.id,
    status: 'suggested',
    title: 'Note suggestions',
    entity_id: note.entity_id,
    changes_json: JSON.stringify(chips),
    created_at: now,
  })
}

function suggestionRow(db: MemoryDb, noteId: string): ProposalRow | undefined {
  return db.get<ProposalRow>(
    `SELECT * FROM proposals WHERE ${OF_NOTE} AND status = 'suggested' ORDER BY created_at DESC LIMIT 1`,
    noteId,
  )
}

function chipsOf(row: ProposalRow | undefined): NoteSuggestionChip[] {
  const chips = parseJson(row?.changes_json ?? '')
  // A missing row or content that is not an array counts as having no chips, so callers need no
  // check of their own.
  return Array.isArray(chips) ? chips : []
}

function isPending({ status }: { status: string }): boolean {
  return status === 'pending'
}
