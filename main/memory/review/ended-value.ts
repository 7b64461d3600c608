/*
 * Builds the question whether a later statement replaces an earlier one, and asks it where one
 * entity holds several active values for something that can have just one. askWhichValueHolds
 * pairs each older value with a newer one and stores a proposal per pair through endedBy. Neither
 * item is changed here; that is left to the user's answer.
 */
import { isSingleValuedPredicate, likePredicates } from '../../../common/memory/predicates.ts'
import type { ProposalChange } from '../../../common/memory/proposals.ts'
import type { ItemKind } from '../../../common/memory/records.ts'
import type { ReadContext } from '../context/context.ts'
import type { ItemRow } from '../db/row-types.ts'
import { evidenceForTarget, evidenceViews } from '../rows/evidence.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { insertProposal } from '../rows/proposals.ts'
import { proposedItemOf } from '../rows/record-views.ts'
import { newChange } from '../rows/waiting-changes.ts'
import { areForOtherYears, isValueAgain } from '../rules/each-year.ts'
import { ProposalTexts } from './proposal-texts.ts'

type Asking = Pick<ReadContext, 'db' | 'names' | 'lang'>

/**
 * The whole statement stands in where no separate value was stored.
 */
export const rowValue = ({ object_text, statement }: ItemRow) => object_text ?? statement
export const isOpenKind = (kind: ItemKind) => kind === 'open_question' || kind === 'objection'

/** The question whether what was said later ended what was said before. Both are stored. */
export function endedBy({ db, names, lang }: Asking, former: ItemRow, later: ItemRow): ProposalChange {
  const { subject_id, statement } = former
  // Both items exist already, so the change points at them by id: the target is the one that would
  // end, and the evidence is that of the later one.
  return newChange({
    action: 'supersede_item',
    summary: isOpenKind(former.kind)
      ? ProposalTexts.answered(statement, lang)
      : ProposalTexts.replaced(names.name(subject_id), former, rowValue(former), rowValue(later), lang),
    reason: ProposalTexts.fromMeeting(later.observed_at, lang),
    consequential: true,
    item: proposedItemOf(later),
    targetItemId: former.id,
    byItemId: later.id,
    evidence: evidenceViews(db, evidenceForTarget(db, 'item', later.id)),
  })
}

/** Two names that turn out to mean the same may each have a price or a role. */
export function askWhichValueHolds(ctx: ReadContext, entityId: string): void {
  const { db, lang } = ctx
  // Newest first, with the row id deciding between equal times; the search below relies on this
  // order.
  const values = db
    .all<ItemRow>(
      `SELECT * FROM items WHERE subject_id = ? AND status = 'active' ORDER BY observed_at DESC, rid DESC`,
      entityId,
    )
    .filter(({ predicate }) => isSingleValuedPredicate(predicate))
  for (const [i, former] of values.entries()) {
    // Only newer rows are searched, and the newest match wins. With prices 100, 120 and 90 in
    // order of time, both 100 and 120 are asked about against 90, never 100 against 120. The
    // newest value itself has nothing to be compared with.
    const later = values
      .slice(0, i)
      .find(row => likePredicates(row.predicate).includes(former.predicate) && !areForOtherYears(row, former))
    // Nothing is asked if the former value already has a successor or the later one merely repeats
    // it.
    if (!later || former.superseded_by || isValueAgain(former, rowValue(later), later.observed_at)) continue
    const sourceRef = later.source_meeting_id
    const title = ProposalTexts.meetingUpdatesTitle(getMeetingRow(db, sourceRef ?? '')?.title ?? '', lang)
    insertProposal(db, { source: 'meeting', sourceRef, title, changes: [endedBy(ctx, former, later)] })
  }
}
