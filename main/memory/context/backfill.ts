/** Reading older meetings costs money, so it has a daily limit and a cap for all the account's devices together. */
import { isRecord, parseJson } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { deviceId, getMeta, setMeta } from '../db/meta.ts'
import { nowIso, utcDayOf } from '../db/times.ts'

/** "1" while a back-fill is under way. */
export const BACKFILL_OPEN = 'backfill:open'
export const BACKFILL_MEETINGS_PER_DAY = 150

const CAP = { usd: 1.5, meetings: 1_000 }
const OWN_USD = 'backfill:lifetime_usd'
const OWN_MEETINGS = 'backfill:lifetime_meetings'
/** Followed by a device id; record sync carries these entries. */
const LEDGER = 'backfill_ledger:'

export function backfillLedger(db: MemoryDb): { usd: number; meetings: number; capped: boolean } {
  let usd = metaNumber(db, OWN_USD)
  let meetings = metaNumber(db, OWN_MEETINGS)
  const others = db.column(
    'SELECT value FROM meta WHERE key GLOB ? AND key != ?',
    `${LEDGER}*`,
    LEDGER + deviceId(db),
  )
  for (const entry of others.map(parseJson).filter(isRecord)) {
    usd += Number(entry.usd) || 0
    meetings += Number(entry.meetings) || 0
  }
  return { usd, meetings, capped: usd >= CAP.usd || meetings >= CAP.meetings }
}

export function recordBackfillSpend(db: MemoryDb, usd: number, meetings = 0): void {
  db.tx(() => {
    const totals = { usd: metaNumber(db, OWN_USD) + usd, meetings: metaNumber(db, OWN_MEETINGS) + meetings }
    setMeta(db, OWN_USD, String(totals.usd))
    setMeta(db, OWN_MEETINGS, String(totals.meetings))
    setMeta(db, LEDGER + deviceId(db), JSON.stringify(totals))
  })
}

/** The back-fill extractions that finished today, in UTC. */
export function backfilledOn(db: MemoryDb): number {
  return metaNumber(db, `backfill:${utcDayOf(nowIso())}`)
}

export function countBackfilled(db: MemoryDb): void {
  setMeta(db, `backfill:${utcDayOf(nowIso())}`, String(backfilledOn(db) + 1))
}

function metaNumber(db: MemoryDb, key: string): number {
  return Number(getMeta(db, key)) || 0
}
