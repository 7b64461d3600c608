import type { ItemRow } from '../../db/row-types.ts'
import { deliveryScore, promiseTerms, SAME_PROMISE, withoutNameTokens } from '../rules/promise-terms.ts'
import { mayBeSamePromise } from '../rules/same-promise.ts'
import { type Names, promisedBy, withTerms } from './commitment-terms.ts'
import type { ApplyRun } from './run.ts'

/** How surely a reported delivery is that of a promise; 0 when it is not. */
export function fitOfDelivery(names: Names, delivery: string, commitment: ItemRow): number {
  if (!mayBeSamePromise({ text: delivery }, promisedBy(commitment))) return 0
  const { terms, nameTokens } = withTerms(names, commitment)
  const score = deliveryScore(withoutNameTokens(promiseTerms(delivery, []), nameTokens), terms)
  return score >= SAME_PROMISE ? score : 0
}

/** The candidate with the highest score; the first of equals. */
export function bestDelivery(
  candidates: readonly ItemRow[],
  scoreOf: (candidate: ItemRow) => number,
): ItemRow | undefined {
  let best: { row: ItemRow; score: number } | undefined
  for (const row of candidates) {
    const score = scoreOf(row)
    if (score > (best?.score ?? 0)) best = { row, score }
  }
  return best?.row
}

/** A delivery that was heard before its promise was known: meetings aren't always read in order. */
export function findCompletionEvent(
  { db, ...names }: Names & Pick<ApplyRun, 'db'>,
  commitment: ItemRow,
): ItemRow | undefined {
  const events = db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND predicate = 'completion' AND kind = 'event' AND status = 'active'
     AND observed_at >= ? ORDER BY observed_at`,
    commitment.owner_id ?? commitment.subject_id,
    commitment.observed_at,
  )
  return bestDelivery(events, event => fitOfDelivery(names, event.statement, commitment))
}
