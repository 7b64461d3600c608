/** Whether a new fact or relation repeats what is known, contradicts it, is older history, or is new. */
import { localDay } from '../clock.ts'
import { hash64 } from '../memory/hash64.ts'
import { isSingleValuedPredicate, SINGLE_CURRENT_RELATION_TYPES, validityDate } from '../memory/predicates.ts'

/**
 * Dates are compared as strings, which works for ISO forms of different precision: "2025" sorts
 * before "2025-06", and that before "2025-06-01".
 */
interface Dated {
  validFrom?: string | null
  observedAt: string
}

interface FactCandidate extends Dated {
  dedupeKey: string
  predicate: string
}

export interface ExistingFact extends Dated {
  id: string
  status: string
  sticky: boolean
  dedupeKey: string
  /** When a value that no longer holds ended. */
  validTo?: string | null
  conflictGroup?: string | null
}

export type FactDecision =
  | { action: 'corroborate'; targetId: string }
  | { action: 'blocked'; reason: 'retracted' }
  | { action: 'insert' }
  | { action: 'propose_return' }
  | { action: 'conflict_with_sticky'; targetId: string; conflictGroup: string }
  | { action: 'insert_history'; validTo: string; supersededBy: string }
  | { action: 'propose_supersede'; targetId: string }

interface RelationCandidate extends Dated {
  fromId: string
  toId: string
  type: string
  validTo?: string | null
}

export interface ExistingRelation extends RelationCandidate {
  id: string
  status: string
}

/**
 * `alsoCreate` tells whether the candidate is a new relation beside the one that ends, or just the
 * news of that end. `fillValidFrom` is a start date that the known relation lacks.
 */
type RelationDecision =
  | { action: 'corroborate'; targetId: string; fillValidFrom: string | null }
  | { action: 'propose_end'; targetId: string; validTo: string; alsoCreate: boolean }
  | { action: 'insert'; status: 'active' | 'ended' }
  | { action: 'propose_return' }
  | { action: 'insert_history'; validTo: string }

/** `existing` are the items of the same subject and predicate. */
export function reconcileFact(candidate: FactCandidate, existing: readonly ExistingFact[]): FactDecision {
  // Pending items do not count as known, so they neither confirm nor block a candidate.
  const same = existing.filter(
    ({ dedupeKey, status }) => dedupeKey === candidate.dedupeKey && status !== 'pending',
  )
  // An active item wins over a replaced one. When nothing but retracted items match, `standing`
  // stays undefined while `same` is not empty, which is what blocks the candidate below.
  const standing =
    same.find(({ status }) => status === 'active') ?? same.find(({ status }) => status !== 'retracted')
  // Values compete only where the predicate allows a single one. An active item with an end date
  // no longer holds and is no rival.
  const rivals = isSingleValuedPredicate(candidate.predicate)
    ? existing.filter(
        ({ status, validTo, dedupeKey }) =>
          status === 'active' && !validTo && dedupeKey !== candidate.dedupeKey,
      )
    : []
  const newest = newestOf(rivals)
  if (standing && !hasReturned(candidate, standing, newest))
    return { action: 'corroborate', targetId: standing.id }
  if (!standing && same.length > 0) return { action: 'blocked', reason: 'retracted' }
  if (!newest) return { action: standing ? 'propose_return' : 'insert' }
  // One sticky rival is enough, even if it is not the newest, and it is checked before dates are
  // weighed.
  const sticky = rivals.find(rival => rival.sticky)
  if (sticky) {
    // A group that exists is reused. Otherwise it is derived from the sticky item's id, so further
    // candidates against that item get the same group.
    return {
      action: 'conflict_with_sticky',
      targetId: sticky.id,
      conflictGroup: sticky.conflictGroup || `cg_${hash64(sticky.id)}`,
    }
  }
  if (isHistoryBeside(candidate, newest))
    return { action: 'insert_history', validTo: startOf(newest), supersededBy: newest.id }
  return { action: 'propose_supersede', targetId: newest.id }
}

/** A value that was replaced or ended, and is heard again later, is news and no proof of the old statement. */
function hasReturned(
  candidate: FactCandidate,
  { status, validTo }: ExistingFact,
  current: ExistingFact | undefined,
): boolean {
  if (status === 'active') return false
  // With a current rival the value must be heard after that one began, without one after its own
  // end.
  const [day, since] = [dateOf(candidate), current ? dateOf(current) : validTo]
  // Without any date to compare with, the candidate counts as support for the old statement.
  if (!since) return false
  // On the same day the time of observation decides, but only against a current rival. Heard on
  // the very day it ended, a value has not returned.
  return day === since && current ? candidate.observedAt > current.observedAt : day > since
}

export function reconcileRelation(
  candidate: RelationCandidate,
  existing: readonly ExistingRelation[],
): RelationDecision {
  const alike = existing.filter(
    ({ fromId, type, status }) =>
      fromId === candidate.fromId && type === candidate.type && status !== 'pending',
  )
  const isCurrent = ({ status, validTo }: ExistingRelation) => status === 'active' && !validTo
  const known = alike.filter(({ toId }) => toId === candidate.toId)
  const current = known.find(isCurrent)
  const ended = known.find(relation => !isCurrent(relation))
  // With a current relation since 2025-02 and an ended one, a candidate that ended 2024-06 is
  // about the earlier spell. Without this it would propose to end the current one.
  const endedBefore = current && ended && candidate.validTo && candidate.validTo <= dateOf(current)
  const held = endedBefore ? ended : (current ?? ended)
  // one that ended, and is told of as current later, is a new one
  const hasReturned =
    held && !isCurrent(held) && !candidate.validTo && held.validTo && dateOf(candidate) > held.validTo
  const same = hasReturned ? undefined : held
  // The end of a known current relation is proposed for that relation itself, with nothing new to
  // create.
  if (same && candidate.validTo && isCurrent(same)) {
    return { action: 'propose_end', targetId: same.id, validTo: candidate.validTo, alsoCreate: false }
  }
  if (same) {
    // who is back since then was there before
    const since = same.validFrom || (candidate.validFrom ?? '') > dateOf(same) ? null : candidate.validFrom
    // A start is filled in only when the known relation has none and the given one is not later
    // than its date. If it was observed on 2025-07-15, a start of "2025-03" is taken and "2025-09"
    // is not.
    return { action: 'corroborate', targetId: same.id, fillValidFrom: since ?? null }
  }
  // Something that is already over displaces nothing, so rivals are not looked at.
  if (candidate.validTo) return { action: 'insert', status: 'ended' }

  const rival = SINGLE_CURRENT_RELATION_TYPES.has(candidate.type)
    ? newestOf(alike.filter(isCurrent))
    : undefined
  if (!rival) return hasReturned ? { action: 'propose_return' } : { action: 'insert', status: 'active' }
  if (isHistoryBeside(candidate, rival)) return { action: 'insert_history', validTo: startOf(rival) }
  // The old relation ends when the new one began or, if no start was told, on the user's local day
  // of the observation.
  return {
    action: 'propose_end',
    targetId: rival.id,
    validTo: candidate.validFrom || localDay(candidate.observedAt),
    alsoCreate: true,
  }
}

/** Of two current values the later meeting's is the newer one, also when it began before the other was last spoken of. */
const isHistoryBeside = (candidate: Dated, current: Dated) =>
  candidate.observedAt < current.observedAt && dateOf(candidate) <= dateOf(current)

function dateOf({ validFrom, observedAt }: Dated): string {
  return validityDate(validFrom, observedAt)
}

function startOf(record: Dated): string {
  // A start that begins with a year is passed on as written, so "2025-06" keeps its precision.
  // Other text such as "unknown" falls back to the comparison date.
  return record.validFrom && /^\d{4}/.test(record.validFrom) ? record.validFrom : dateOf(record)
}

function newestOf<T extends Dated>(records: readonly T[]): T | undefined {
  // On equal dates the record that comes first in the list is kept. An empty list gives undefined.
  return records.reduce<T | undefined>(
    (newest, record) => (newest && dateOf(newest) >= dateOf(record) ? newest : record),
    undefined,
  )
}
