import { isPersonalPredicate, isSingleValuedPredicate } from '../../../../common/memory/predicates.ts'
import type { ItemKind } from '../../../../common/memory/records.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { endedBy, isOpenKind } from '../../review/ended-value.ts'
import { evidenceForTarget, evidenceViews, wasHeardAfter } from '../../rows/evidence.ts'
import { getItemRow } from '../../rows/items.ts'
import type { ExtractedItem } from '../reply/reply.ts'
import { wasEndAsked } from './call-off.ts'
import { isUnsettledId } from './resolve-mention.ts'
import type { ApplyRun } from './run.ts'

/** What another meeting said of the same thing, according to the reply. Nobody's role is another person's. */
export function knownItem(
  { db, meeting }: ApplyRun,
  { known, kind }: ExtractedItem,
  subjectId: string,
): ItemRow | undefined {
  const row = kind === 'commitment' ? undefined : getItemRow(db, meeting?.refs.get(known ?? '') ?? '')
  return row && isPersonalPredicate(row.predicate) && row.subject_id !== subjectId ? undefined : row
}

/** A question or an objection changes nothing, and an event only settles what was open. */
const mayEnd = (former: ItemKind, later: ItemKind) =>
  !isOpenKind(later) && (later !== 'event' || isOpenKind(former))

/** Whether it gives a value to something that has only one, such as a price. */
export const isValueOf = (known: ItemRow, kind: ItemKind) =>
  isSingleValuedPredicate(known.predicate) && mayEnd(known.kind, kind)

/**
 * Asks whether the later of two items about the same thing ended the earlier one. Whichever was read first, both stay
 * until the user agrees.
 */
export function askWhatEnded(run: ApplyRun, item: ItemRow, known: ItemRow): void {
  const { db } = run
  const [former, later] = item.observed_at < known.observed_at ? [item, known] : [known, item]
  if (former.status !== 'active' || later.status !== 'active' || !mayEnd(former.kind, later.kind)) return
  const evidence = evidenceViews(db, evidenceForTarget(db, 'item', later.id))
  if (wasEndAsked(run, former.id, evidence) || wasHeardAfter(db, former.id, later.observed_at)) return
  run.changes.push({ ...endedBy(run, former, later), ambiguous: isUnsettledId(later.subject_id) })
}
