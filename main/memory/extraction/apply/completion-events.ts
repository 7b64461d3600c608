import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { deliveryScore } from '../rules/promise-terms.ts'

/** From this score on, a delivery is taken to be that of a promise. */
const DELIVERED = 0.3

/** The candidate with the highest score that is high enough; the first of equals. */
export function bestDelivery(
  candidates: readonly ItemRow[],
  scoreOf: (candidate: ItemRow) => number,
): ItemRow | undefined {
  let best: { row: ItemRow; score: number } | undefined
  for (const row of candidates) {
    const score = scoreOf(row)
    if (score >= DELIVERED && score > (best?.score ?? 0)) best = { row, score }
  }
  return best?.row
}

/** A delivery that was heard before its promise was known: meetings aren't always read in order. */
export function findCompletionEvent(db: MemoryDb, commitment: ItemRow): ItemRow | undefined {
  const events = db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND predicate = 'completion' AND kind = 'event' AND status = 'active'
     AND observed_at >= ?`,
    commitment.owner_id ?? commitment.subject_id,
    commitment.observed_at,
  )
  return bestDelivery(events, event => deliveryScore(event.statement, commitment))
}
