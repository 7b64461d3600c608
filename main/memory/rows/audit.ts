/*
 * Writes the audit trail and turns its rows into the entries that are shown. An entry that can be
 * undone gets its undo record first, and the token of that record is stored in the audit row. On
 * reading, the token is checked again, and the operation and summary may be shown differently from
 * what is stored, while the row itself stays unchanged.
 */
import type { MemoryAuditEntry } from '../../../common/memory/records.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { AuditRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { getMeetingRow } from './meetings.ts'
import { createUndo, type UndoRecord, usableToken } from './undo-records.ts'
import { insertRow } from './write-row.ts'

export interface NewAudit
  extends Pick<MemoryAuditEntry, 'op' | 'targetType' | 'targetId' | 'summary'>,
    Partial<Pick<MemoryAuditEntry, 'id' | 'at'>> {
  /** The user, if left out. */
  actor?: string
  before?: unknown
  after?: unknown
  proposalId?: string | null
  undo?: UndoRecord
}

const LONGEST_SUMMARY = 400

/**
 * A caller that passes `undo` gets a token typed as a string, with no null to check for.
 */
export function insertAudit(
  db: MemoryDb,
  entry: NewAudit & { undo: UndoRecord },
): { id: string; undoToken: string }
export function insertAudit(db: MemoryDb, entry: NewAudit): { id: string; undoToken: string | null }
export function insertAudit(db: MemoryDb, entry: NewAudit): { id: string; undoToken: string | null } {
  const id = entry.id ?? newId('au')
  const undoToken = entry.undo ? createUndo(db, entry.undo) : null
  insertRow(db, 'audit', {
    id,
    at: entry.at ?? nowIso(),
    actor: entry.actor ?? 'user',
    op: entry.op,
    target_type: entry.targetType,
    target_id: entry.targetId,
    before_json: JSON.stringify(entry.before),
    after_json: JSON.stringify(entry.after),
    summary: entry.summary.slice(0, LONGEST_SUMMARY),
    proposal_id: entry.proposalId,
    undo_token: undoToken,
  })
  return { id, undoToken }
}

export function auditView(db: MemoryDb, row: AuditRow): MemoryAuditEntry {
  // For other operations this is just `false`, and the stored `op` is shown.
  const after = row.op === 'update_item' && parseJson(row.after_json ?? '')
  // the meeting may have got its title since
  const read = row.op === 'extract_meeting' && getMeetingRow(db, row.target_id)
  // With the meeting now titled "Budget", "Read Untitled: 3 memories" becomes "Read Budget: 3
  // memories". The replacement is a function so that a `$&` in a title stays literal. A summary
  // whose ending was cut off at 400 characters doesn't match and is shown as stored.
  return {
    id: row.id,
    at: row.at,
    actor: row.actor,
    op: isRecord(after) && after.status === 'completed' ? 'complete_item' : row.op,
    summary: read
      ? row.summary.replace(/^Read .*(?=: \d+ memories)/s, () => `Read ${read.title}`)
      : row.summary,
    targetType: row.target_type,
    targetId: row.target_id,
    undoToken: usableToken(db, row.undo_token),
  }
}
