import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { type Names, type OpenCommitment, promisedBy, withTerms } from './commitment-terms.ts'
import {
  deliveryScore,
  isOtherPromise,
  promiseTerms,
  SAME_PROMISE,
  withoutNameTokens,
} from './promise-terms.ts'
import { mayBeSamePromise } from './same-promise.ts'

/** How surely a reported delivery is that of a promise; 0 when it is not. */
function fitOfDelivery(delivered: string, { row, terms, nameTokens }: OpenCommitment): number {
  const score = deliveryScore(withoutNameTokens(promiseTerms(delivered, []), nameTokens), terms)
  return score >= SAME_PROMISE && mayBeSamePromise({ text: delivered }, promisedBy(row)) ? score : 0
}

/** The promise that was kept; of equals the one that shares most words with the report, names too, else the first. */
export function promiseKeptBy(delivered: string, open: readonly OpenCommitment[]): ItemRow | undefined {
  const said = promiseTerms(delivered, [])
  const shared = ({ terms, nameTokens }: OpenCommitment) =>
    said.filter(term => nameTokens.has(term) || terms.includes(term)).length
  // of "check the offer" and "send the offer", the one that was done
  const isDone = ({ row, nameTokens }: OpenCommitment) =>
    !isOtherPromise(delivered, row.statement, nameTokens)
  return best(open, promise => {
    const fit = fitOfDelivery(delivered, promise)
    // "signed it" is "sign it", not "send it signed"
    const more = promise.row.statement.length / 10_000
    return fit && fit * (1 + (shared(promise) + (isDone(promise) ? 0.5 - more : 0)) / 1000)
  })?.row
}

function best<T>(candidates: readonly T[], scoreOf: (candidate: T) => number): T | undefined {
  let found: { candidate: T; score: number } | undefined
  for (const candidate of candidates) {
    const score = scoreOf(candidate)
    if (score > (found?.score ?? 0)) found = { candidate, score }
  }
  return found?.candidate
}

/**
 * A delivery, or a withdrawal, that was heard before its promise was known: meetings aren't always read in order. One
 * of the same meeting is that of an earlier promise. Whose it was isn't always said.
 */
export function findCompletionEvent(
  { db, ...names }: Names & { db: MemoryDb },
  commitment: ItemRow,
  { since = commitment.observed_at, predicate = 'completion' } = {},
): ItemRow | undefined {
  const events = db.all<ItemRow>(
    `SELECT * FROM items WHERE (subject_id = ? OR owner_id IS NULL) AND predicate = ? AND kind = 'event' AND status = 'active'
     AND observed_at > ? ORDER BY observed_at`,
    commitment.owner_id ?? commitment.subject_id,
    predicate,
    since,
  )
  const promised = withTerms(names, commitment)
  return best(events, event => fitOfDelivery(event.statement, promised))
}
