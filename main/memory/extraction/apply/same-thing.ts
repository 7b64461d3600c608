import {
  isPersonalPredicate,
  isSingleValuedPredicate,
  likePredicates,
} from '../../../../common/memory/predicates.ts'
import type { ItemKind } from '../../../../common/memory/records.ts'
import { isSameValue } from '../../../../common/memory/same-value.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { endedBy, isOpenKind, rowValue } from '../../review/ended-value.ts'
import { evidenceForTarget, evidenceViews, wasHeardAfter } from '../../rows/evidence.ts'
import { getItemRow } from '../../rows/items.ts'
import { quotedId } from '../../rows/proposals.ts'
import { waitingChanges } from '../../rows/waiting-changes.ts'
import { areForOtherYears } from '../../rules/each-year.ts'
import type { ExtractedItem } from '../reply/parse-reply.ts'
import { wasEndAsked } from './call-off.ts'
import { THINGS } from './earlier-reading.ts'
import { isUnsettledId } from './resolve-mention.ts'
import type { ApplyRun } from './run.ts'

/** What another meeting said of the same thing, according to the reply. */
export function knownItem(
  { db, meeting }: ApplyRun,
  { known, kind, predicate, object, statement }: ExtractedItem,
  subjectId: string,
): ItemRow | undefined {
  const row = getItemRow(db, meeting?.refs.get(known ?? '') ?? '')
  if (!row || kind === 'commitment' || areForOtherYears(row, { kind, predicate, statement })) return
  // a wrong key: nobody's role is another person's, and no deadline is a price
  if (row.subject_id !== subjectId && isOthers(row, subjectId, object ?? statement)) return
  const isOther =
    [predicate, row.predicate].every(isSingleValuedPredicate) && !areAlike(predicate, row.predicate)
  return isOther ? undefined : row
}

/** Nora sails as Ben does, and two projects may have the same budget: neither proves the other. */
function isOthers(known: ItemRow, subjectId: string, value: string): boolean {
  const { subject_id, kind, predicate } = known
  if (isPersonalPredicate(predicate)) return true
  const [group, other] = [subject_id, subjectId].map(
    id => id.replace(/^speaker:/, 'person:').split(':', 1)[0],
  )
  if (group !== other || isUnsettledId(subjectId)) return false
  const isSingle = isSingleValuedPredicate(predicate)
  // anybody may tell of a price or a decision
  if (group === 'person' && (isSingle || THINGS.includes(kind))) return false
  return isSingle || isSameValue(rowValue(known), value)
}

/** A price and a fee are, whatever for: that the model names anew each time. */
const areAlike = (a: string, b: string) => {
  const [first = '', second = ''] = [a, b].map(predicate => predicate.replace(/:.*/, ':any'))
  return likePredicates(first).includes(second)
}

/** A question or an objection changes nothing, and an event only settles what was open. */
const mayEnd = (former: ItemKind, later: ItemKind) =>
  !isOpenKind(later) && (later !== 'event' || isOpenKind(former))

/**
 * Asks whether the later of two items about the same thing ended the earlier one. Whichever was read first, both stay
 * until the user agrees.
 */
export function askWhatEnded(run: ApplyRun, item: ItemRow, known: ItemRow): void {
  const { db } = run
  // of several values the reply may name one that a newer one waits to replace
  const asked = waitingChanges(db, quotedId(known.id)).find(
    ({ targetItemId, byItemId }) => targetItemId === known.id && byItemId && byItemId !== item.id,
  )
  const newer = getItemRow(db, asked?.byItemId ?? '')
  if (newer && newer.observed_at > known.observed_at) return askWhatEnded(run, item, newer)
  const [former, later] = item.observed_at < known.observed_at ? [item, known] : [known, item]
  if (former.status !== 'active' || later.status !== 'active' || !mayEnd(former.kind, later.kind)) return
  const evidence = evidenceViews(db, evidenceForTarget(db, 'item', later.id))
  if (wasEndAsked(run, former.id, evidence) || wasHeardAfter(db, former.id, later.observed_at)) return
  run.changes.push({ ...endedBy(run, former, later), ambiguous: isUnsettledId(later.subject_id) })
}
