/*
 * Writes to the sync tables what a cycle learned about records: wire ids, the version last marked
 * known, records parked for later and versions that lost a conflict. An applied record goes
 * through markKnown, which also lifts its parking. Nothing here opens a transaction, so a caller
 * whose steps must stand or fall together wraps them itself, as applyIdentity does.
 */
import { type Cycle, nowIso } from './cycle.ts'
import type { ServerRecord } from './wire.ts'

type ParkReason = 'unknown_kind' | 'unauthenticated' | 'decrypt' | 'mismatch' | 'needs' | 'apply_error'

/** A wire id is computed once; after that the table is the truth, also if the master key changes. */
export function wireIdOf({ db, crypto }: Cycle, kind: string, id: string): string {
  const stored = db.scalar<string>('SELECT wid FROM sync_wire WHERE kind = ? AND id = ?', kind, id)
  if (stored) return stored
  const wireId = crypto.wireId(kind, id)
  db.run('INSERT INTO sync_wire (kind, wid, id) VALUES (?, ?, ?)', kind, wireId, id)
  return wireId
}

export function isKnown({ db }: Cycle, { kind, id, server_seq }: ServerRecord): boolean {
  // With 7 stored, versions 5 and 7 count as known and 8 does not.
  const sql =
    'SELECT 1 FROM sync_wire JOIN sync_records USING (kind, id) WHERE kind = ? AND wid = ? AND server_seq >= ?'
  return db.get(sql, kind, id, server_seq) !== undefined
}

type Version = Pick<ServerRecord, 'kind' | 'id' | 'server_seq' | 'updated_at' | 'deleted_at'>

/**
 * sync_records goes by the local id, while the id inside the version is the wire id, under which
 * parked rows are kept.
 */
export function markKnown(cycle: Cycle, localId: string, version: Version): void {
  const { kind, server_seq, updated_at, deleted_at } = version
  cycle.db.run(
    'INSERT OR REPLACE INTO sync_records VALUES (?, ?, ?, ?, ?)',
    kind,
    localId,
    server_seq,
    updated_at,
    Boolean(deleted_at),
  )
  unpark(cycle, version)
}

export function unpark({ db }: Cycle, { kind, id, server_seq }: Version): void {
  // Marking version 7 known leaves a parked 9 waiting.
  db.run('DELETE FROM sync_pending WHERE kind = ? AND id = ? AND server_seq <= ?', kind, id, server_seq)
}

/** An older version never replaces a newer one that is parked. */
export function park({ db, report }: Cycle, record: ServerRecord, reason: ParkReason): void {
  const { kind, id, server_seq, updated_at, deleted_at, device_id, v, enc_blob } = record
  // The bare server_seq is that of the row already there. An equal one still updates, so parking
  // the same version again raises attempts from 0 to 1.
  db.run(
    `INSERT INTO sync_pending VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 0) ON CONFLICT (kind, id) DO UPDATE SET
       server_seq = excluded.server_seq, updated_at = excluded.updated_at, deleted_at = excluded.deleted_at,
       device_id = excluded.device_id, v = excluded.v, enc_blob = excluded.enc_blob, reason = excluded.reason,
       attempts = attempts + 1
     WHERE excluded.server_seq >= server_seq`,
    ...[kind, id, server_seq, updated_at, deleted_at, device_id, v, enc_blob, reason],
  )
  report.parked++
}

export interface Conflict {
  kind: string
  id: string
  /** Null for a deletion. */
  lost: object | null
  lostAt: string
  winnerAt: string
}

export function writeConflict({ db, report }: Cycle, { kind, id, lost, lostAt, winnerAt }: Conflict): void {
  const sql =
    'INSERT INTO sync_conflicts (kind, id, lost_json, lost_at, winner_at, at) VALUES (?, ?, ?, ?, ?, ?)'
  // A deletion is stored as a marker without an id, so #lostToDeletion passes over it when it
  // looks for versions to fold in.
  db.run(sql, kind, id, JSON.stringify(lost ?? { deleted: true }), lostAt, winnerAt, nowIso())
  report.conflicts++
}

/** What is deleted for good must not live on as an old loser. */
export function forgetConflicts({ db }: Pick<Cycle, 'db'>, kind: string, id: string): void {
  db.run('DELETE FROM sync_conflicts WHERE kind = ? AND id = ?', kind, id)
}
