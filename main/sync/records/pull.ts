import { setImmediate } from 'node:timers/promises'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { getMeta, setMeta } from '../../memory/db/meta.ts'
import { applyRecords } from './apply.ts'
import type { Cycle } from './cycle.ts'
import { SyncTransportError } from './transport.ts'
import type { ServerRecord } from './wire.ts'

export function syncCursor(db: MemoryDb): number {
  return Number(getMeta(db, 'sync_cursor')) || 0
}

/** The cursor moves only past pages whose every record is applied or parked. */
export async function pullAll(cycle: Cycle): Promise<void> {
  const { db, transport, report, limits } = cycle
  for (let limit = limits.pageSize; ; ) {
    const cursor = syncCursor(db)
    const page = await transport.pull(cursor, limit)
    report.pullPages++
    report.pulled += page.length
    if (page.length === 0) return
    if (page.length > limit) throw new SyncTransportError('page_too_large', 0, false)
    await applyRecords(cycle, page)
    const next = Math.max(...page.map(record => record.server_seq))
    if (next <= cursor) throw new SyncTransportError('no_progress', 0, true)
    setMeta(db, 'sync_cursor', String(next))
    // only these two kinds bring what a parked record waits for
    if (page.some(({ kind }) => kind === 'entity' || kind === 'merge')) await retryParked(cycle, false)
    if (page.length < limit) return
    const chars = page.reduce((sum, record) => sum + (record.enc_blob?.length ?? 0), 0)
    limit =
      chars > limits.maxPullChars
        ? Math.max(1, Math.floor((page.length * limits.maxPullChars) / chars))
        : limits.pageSize
  }
}

/** Unforced, only the records that wait for an entity. A row stays parked until it is applied. */
export async function retryParked(cycle: Cycle, forced: boolean): Promise<void> {
  const sql = `SELECT * FROM sync_pending WHERE (? OR reason = 'needs') AND server_seq > ? ORDER BY server_seq LIMIT ?`
  for (let after = -1; ; ) {
    const page = cycle.db.all<ServerRecord>(sql, forced, after, cycle.limits.pageSize)
    const last = page.at(-1)
    if (!last) return
    await applyRecords(cycle, page, { forced })
    after = last.server_seq
    await setImmediate()
  }
}
