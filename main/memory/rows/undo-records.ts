import type { MergeSnapshot } from '../../../common/identity/merge/snapshot.ts'
import type { ItemStatus } from '../../../common/memory/records.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type {
  EvidenceRow,
  Flag,
  ItemRow,
  MeetingEntityRow,
  MeetingProjectRow,
  MeetingSpeakerRow,
  ProposalRow,
  RelationRow,
} from '../db/row-types.ts'
import { addDays, nowIso } from '../db/times.ts'
import { insertRow } from './write-row.ts'

export type EntityScopeUndo =
  | { kind: 'restore_entity'; entityId: string }
  | {
      kind: 'relink_meetings'
      entityId: string
      meetingIds: string[]
      meetingEntities: MeetingEntityRow[]
      meetingSpeakers: MeetingSpeakerRow[]
    }

/** A row that a table has once for a meeting and an entity. `shared`: the survivor had its own. */
interface MovedLink {
  table: 'meeting_entities' | 'meeting_projects'
  row: Record<string, string | number | null>
  shared: boolean
}

/** What a merge moved, or removed because both ends became one. */
export interface MovedRows {
  fromId: string
  intoId: string
  /** By table and column ("items.subject_id"), the ids of the rows. */
  ids: Record<string, string[]>
  speakers: Array<Pick<MeetingSpeakerRow, 'meeting_id' | 'speaker_id'>>
  links: MovedLink[]
  segments: Array<{ meeting_id: string; seq: number; role: string; shared: Flag }>
  relations: RelationRow[]
  /** The waiting ones that named the merged entity, as they were. */
  proposals: Array<Pick<ProposalRow, 'id' | 'changes_json'>>
}

interface MergeUndo {
  snapshot: MergeSnapshot | null
  fromId: string
  intoId: string
}

/** What the user's "no" changed beside the proposal itself. */
export interface RejectionUndo {
  proposalId: string
  changeIds: string[]
  items: Array<{ row: ItemRow; evidence: EvidenceRow[] }>
  projectLinks: MeetingProjectRow[]
}

type ItemUndo =
  { kind: 'delete_item'; payload: { id: string } } | { kind: 'restore_item'; payload: { row: ItemRow } }

/** Reverses what became of somebody's role, and of who reports to whom, when their job changed. */
export type JobUndo = ItemUndo | { kind: 'restore_relation'; payload: { row: RelationRow } }

/** What it takes to reverse a change. The kind names the reversal, not the change. */
export type UndoRecord =
  | ItemUndo
  | { kind: 'delete_note' | 'restore_note'; payload: { id: string } }
  | { kind: 'delete_relation'; payload: { id: string; roles?: JobUndo[] } }
  | {
      kind: 'restore_deleted_item'
      payload: { row: ItemRow; evidence: EvidenceRow[]; proposals?: ProposalRow[] }
    }
  | { kind: 'restore_item_status'; payload: { id: string; status: ItemStatus } }
  | { kind: 'restore_relation'; payload: { row: RelationRow; roles?: JobUndo[] } }
  | {
      kind: 'restore_deleted_relation'
      payload: { row: RelationRow; evidence: EvidenceRow[]; roles?: JobUndo[] }
    }
  | { kind: 'entity_scope'; payload: EntityScopeUndo }
  | { kind: 'unmerge'; payload: MergeUndo }
  | { kind: 'restore_rejected'; payload: RejectionUndo }
  | { kind: 'moved_rows'; payload: MovedRows }

const UNDO_TTL_DAYS = 30

export function createUndo(db: MemoryDb, { kind, payload }: UndoRecord, token = newId('undo')): string {
  const now = nowIso()
  insertRow(db, 'undo', {
    token,
    kind,
    payload_json: JSON.stringify(payload),
    created_at: now,
    expires_at: addDays(now, UNDO_TTL_DAYS),
  })
  return token
}

/** What a merge moved still tells who a removed line was about. */
export function forgetExpiredUndos(db: MemoryDb): void {
  db.run(`DELETE FROM undo WHERE expires_at < ? AND kind != 'moved_rows'`, nowIso())
}

/** The token for as long as it takes its change back. */
export function usableToken(db: MemoryDb, token: string | null): string | null {
  return (
    db.scalar<string>('SELECT token FROM undo WHERE token = ? AND expires_at >= ?', token, nowIso()) ?? null
  )
}

/** Null for a token that is unknown, spent, expired or unreadable. */
export function readUndo(db: MemoryDb, token: string): UndoRecord | null {
  const row = db.get<{ kind: string; payload_json: string }>(
    'SELECT kind, payload_json FROM undo WHERE token = ? AND expires_at >= ?',
    token,
    nowIso(),
  )
  const payload = row && parseJson(row.payload_json)
  return row && isRecord(payload) ? ({ kind: row.kind, payload } as UndoRecord) : null
}

/** Belongs in the reversal's transaction, so that a reversal that fails can be tried again. False when already spent. */
export function spendUndo(db: MemoryDb, token: string): boolean {
  if (db.run('DELETE FROM undo WHERE token = ?', token).changes === 0) return false
  db.run('UPDATE audit SET undone_at = ? WHERE undo_token = ?', nowIso(), token)
  return true
}
