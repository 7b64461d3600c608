import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { APPLY_ORDER, EPOCH, instant, localIdSql, SYNC_KINDS, UNKNOWN_RANK } from './kinds.ts'

export interface OutboxEntry {
  kind: string
  id: string
  changed_at: string
  rev: number
}

/** Writes made in the block stay on this device: they queue nothing. */
export function withSyncApplying(db: MemoryDb, block: () => void): void {
  db.tx(() => {
    const isOutermost = db.run('INSERT OR IGNORE INTO sync_applying VALUES (1)').changes > 0
    block()
    if (isOutermost) db.run('DELETE FROM sync_applying')
  })
}

const plusSql = (time: string, seconds: string) =>
  `strftime('%Y-%m-%dT%H:%M:%fZ', ${time}, '+' || (${seconds}) || ' seconds')`

/**
 * A change is later than the version that it was made on, also when this clock is behind that of its device. Two
 * devices that are both behind must not arrive at the same time.
 */
export function stampSql(kind: string, id: string, now: string): string {
  const next = plusSql('updated_at', '(1 + abs(random() % 999)) / 1000.0')
  const known = `SELECT ${next} FROM sync_records WHERE kind = ${kind} AND id = ${id} AND updated_at >= ${now}`
  return `COALESCE((${known}), ${now})`
}

/** Of a record that is queued already. Its times only ever rise. */
export const CHANGE_AGAIN_SQL = `UPDATE SET rev = rev + 1, changed_at =
  CASE WHEN excluded.changed_at > changed_at THEN excluded.changed_at ELSE ${plusSql('changed_at', '0.001')} END`

export function markOutbox(
  db: MemoryDb,
  kind: string,
  id: string,
  changedAt: string,
  { onlyIfAbsent = false } = {},
): boolean {
  const otherwise = onlyIfAbsent ? 'NOTHING' : CHANGE_AGAIN_SQL
  const sql = `INSERT INTO sync_outbox (kind, id, changed_at) VALUES (?1, ?2, ${stampSql('?1', '?2', '?3')}) ON CONFLICT (kind, id) DO ${otherwise}`
  return db.run(sql, kind, id, changedAt).changes > 0
}

export function outboxEntry(db: MemoryDb, kind: string, id: string): OutboxEntry | undefined {
  return db.get<OutboxEntry>('SELECT * FROM sync_outbox WHERE kind = ? AND id = ?', kind, id)
}

/** A record that was changed again since the entry was read stays queued. */
export function removeOutboxEntry(db: MemoryDb, { kind, id, rev }: OutboxEntry): void {
  db.run('DELETE FROM sync_outbox WHERE kind = ? AND id = ? AND rev = ?', kind, id, rev)
}

/** On equal times the remote version wins. */
export function isLocalNewer(entry: OutboxEntry | undefined, remoteTime: string): boolean {
  return entry !== undefined && instant(entry.changed_at) > instant(remoteTime)
}

const SEED_QUERIES = [
  ...SYNC_KINDS.map(spec => {
    const time = `COALESCE(strftime('%Y-%m-%dT%H:%M:%fZ', ${spec.seedTimeSql ?? 'NULL'}), '${EPOCH}')`
    return `SELECT '${spec.kind}', ${localIdSql(spec, spec.table)}, ${time} FROM ${spec.table} WHERE ${spec.whereSql?.(spec.table) ?? 'true'}`
  }),
  `SELECT 'meeting_gist', meeting_id || '|' || entity_id, '${EPOCH}' FROM meeting_entities WHERE gist IS NOT NULL`,
]

/** Queues every row of a database that was never synchronised; returns how many weren't queued yet. */
export function seedOutbox(db: MemoryDb): number {
  const insert = (query: string) =>
    db.run(`INSERT OR IGNORE INTO sync_outbox (kind, id, changed_at) ${query}`).changes
  return db.tx(() => SEED_QUERIES.reduce((count, query) => count + insert(query), 0))
}

const RANK_SQL = `CASE kind ${[...APPLY_ORDER].map(([kind, rank]) => `WHEN '${kind}' THEN ${rank}`).join(' ')} ELSE ${UNKNOWN_RANK} END`

export function nextOutboxBatch(db: MemoryDb, n: number): OutboxEntry[] {
  return db.all<OutboxEntry>(
    `SELECT * FROM sync_outbox ORDER BY ${RANK_SQL}, changed_at, kind, id LIMIT ?`,
    n,
  )
}
