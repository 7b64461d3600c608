import { setImmediate } from 'node:timers/promises'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { getMeta, setMeta } from '../../memory/db/meta.ts'
import { applyRecords } from './apply.ts'
import type { Cycle } from './cycle.ts'
import { Landmarks } from './landmarks.ts'
import { SyncTransportError } from './transport.ts'
import { forgetServerState, sendMissing } from './versions.ts'
import type { ServerRecord } from './wire.ts'

export function syncCursor(db: MemoryDb): number {
  return Number(getMeta(db, 'sync_cursor')) || 0
}

/** Also gives the server back what it has lost, if its data was put back from an older copy. */
export async function pullAll(cycle: Cycle): Promise<void> {
  const { db } = cycle
  if (!(await pullNew(cycle))) {
    console.warn('[Sync] the server is behind this device; comparing everything')
    forgetServerState(db)
    await pullNew(cycle)
  }
  sendMissing(cycle)
}

/**
 * Begins with the last records that this device has dealt with. False when the server has lost one, or has given its
 * number to another: then new records may hide behind the cursor.
 */
async function pullNew(cycle: Cycle): Promise<boolean> {
  const { db, transport, report, limits } = cycle
  const landmarks = new Landmarks(db, cycle.landmarks)
  let after = landmarks.firstSeq - 1
  for (let limit = limits.pageSize; ; ) {
    const cursor = syncCursor(db)
    const page = await transport.pull(after, limit)
    if (page.length > limit) throw new SyncTransportError('page_too_large', 0, false)
    if (!landmarks.meet(page)) return false
    const fresh = page.filter(({ server_seq }) => server_seq > cursor)
    report.pullPages++
    report.pulled += fresh.length
    await applyRecords(cycle, fresh)
    const next = Math.max(after, ...page.map(record => record.server_seq))
    if (page.length && next <= after) throw new SyncTransportError('no_progress', 0, true)
    after = next
    if (next > cursor) setMeta(db, 'sync_cursor', String(next))
    // only these two kinds bring what a parked record waits for
    if (fresh.some(({ kind }) => kind === 'entity' || kind === 'merge')) await retryParked(cycle, false)
    if (page.length < limit) return landmarks.areAllMet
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
