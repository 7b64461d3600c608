/*
 * Weighs one extracted item against the stored rows and then writes it, adds its evidence to an
 * equal row, or queues a question for the user. matchingItems picks the comparable rows, decide
 * has reconcileFact choose an action from them, and the switch in reconcileItem carries that
 * action out. The helpers share the run: rows go straight to run.db, questions are pushed to
 * run.changes, and the ids of inserted rows are collected in run.result.appliedItems. An undefined
 * Outcome covers both a written and a proposed item, so callers can't tell these two apart by it.
 */
import { type ExistingFact, type FactDecision, reconcileFact } from '../../../../common/identity/reconcile.ts'
import { itemDedupeKey } from '../../../../common/memory/keys.ts'
import {
  combineConfidence,
  isSingleValued,
  isSingleValuedPredicate,
  likePredicates,
} from '../../../../common/memory/predicates.ts'
import type { ProposalChange, ProposedItem } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { isSameValue } from '../../../../common/memory/same-value.ts'
import { isOver } from '../../../../common/memory/validity.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { hasOtherTask, isTask, quoteAsItIsNow } from '../../review/accept-items.ts'
import { rowValue } from '../../review/ended-value.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { addItemEvidence } from '../../rows/add-evidence.ts'
import { getItemRow, insertItem, type NewItem, updateItemRow } from '../../rows/items.ts'
import { quotedId } from '../../rows/proposals.ts'
import { corroborateWaitingChange, newChange, waitingChanges } from '../../rows/waiting-changes.ts'
import { isForSomebodyElse, isOtherStep, promisedBy } from '../../rules/commitment-terms.ts'
import { areForOtherYears, isValueAgain } from '../../rules/each-year.ts'
import { isSameMatterAs } from '../../rules/same-matter.ts'
import { mayBeSamePromise, wordingOf } from '../../rules/same-promise.ts'
import { withdrawOlderEnd } from './call-off.ts'
import { isAwaited, isItsTask, isMovedHere, moveDueDate } from './commitment-matching.ts'
import { followUpNewCommitment } from './commitments.ts'
import { isUnsettledId } from './resolve-mention.ts'
import { type ApplyRun, auditRun, type Outcome, provenance, sourceLine } from './run.ts'
import { askWhatEnded } from './same-thing.ts'

/** An item that passed the gates. */
interface ItemCandidate {
  /** The same as it was stored when the meeting was read before. */
  earlier?: ItemRow
  /** Also when it is a placeholder. */
  subjectId: string
  /** What another meeting said of the same thing. */
  known: ItemRow | undefined
  /**
   * Predicate and confidence are required here, because the lookup of like predicates and
   * combineConfidence take them without a fallback.
   */
  proposed: ProposedItem & { predicate: string; confidence: number }
  /**
   * Must fit the subject, predicate and value of the candidate: code that changes one of them has
   * to build the key anew, as likeWaitingValue does.
   */
  dedupeKey: string
  evidence: EvidenceRef[]
  /** The quotes seem to say something else. */
  uncertain: boolean
}

/**
 * The whole statement stands in for a missing object. The same fallback has to be used wherever a
 * value is compared or a key is built, or equal values would look different.
 */
const proposedValue = (item: ProposedItem) => item.objectText ?? item.statement

/** Writes the item, adds its evidence to an equal one, or proposes it. */
export function reconcileItem(run: ApplyRun, candidate: ItemCandidate): Outcome {
  const { db, lang, observedAt } = run
  const { proposed, evidence } = candidate
  const decision = decide(run, candidate)
  switch (decision.action) {
    case 'blocked':
      return 'skipped'
    case 'corroborate': {
      const known = getItemRow(db, decision.targetId)!
      // The first quote alone decides whether this is a task of the note.
      if (isTask(run.noteTasks, evidence[0]?.quote)) quoteAsItIsNow(db, known, evidence)
      // the day may be told with another name for whom the promise is for
      const mayGetDay =
        (run.meeting || isItsTask(run, known, evidence)) && known.kind === 'commitment' && !known.due_date
      // A stored due date isn't touched on this path, since mayGetDay asks for an empty due_date.
      // Outside a meeting the commitment must also belong to the task at hand.
      if (mayGetDay && proposed.dueDate) moveDueDate(run, known, proposed.dueDate, evidence)
      // The order of the two conditions matters: a sticky row gets the evidence as well, and just
      // its confidence stays as it was. With the operands swapped, its quotes would be lost.
      if (addItemEvidence(db, known, evidence) && !known.sticky) {
        updateItemRow(db, known.id, { confidence: combineConfidence(known.confidence, proposed.confidence) })
      }
      // Rows whose predicate holds one value at a time are left out of this step.
      if (!isSingleValuedPredicate(known.predicate ?? '')) withdrawOlderEnd(run, known)
      return 'corroborated'
    }
    case 'insert_history': {
      const { validTo, supersededBy } = decision
      // An end that still lies ahead leaves the row active with its validTo set; one that is over
      // makes it superseded.
      const { id, statement } = insertExtractedItem(run, candidate, {
        status: isOver(validTo) ? 'superseded' : 'active',
        validTo,
        supersededBy,
      })
      auditRun(run, {
        op: 'create_item_history',
        targetType: 'item',
        targetId: id,
        summary: statement,
        after: { status: 'superseded' },
      })
      return
    }
    case 'conflict_with_sticky': {
      const { targetId, conflictGroup } = decision
      const entered = getItemRow(db, targetId)!
      // The new value is stored as active although the user is still to be asked. Until then both
      // values stand, tied together by the conflictGroup.
      insertExtractedItem(run, candidate, { status: 'active', conflictGroup })
      // A group that the entered row already has is kept.
      if (!entered.conflict_group) updateItemRow(db, targetId, { conflictGroup })
      run.changes.push(
        newChange({
          action: 'supersede_item',
          summary: ProposalTexts.conflict(rowValue(entered), proposedValue(proposed), observedAt, lang),
          reason: ProposalTexts.reasonConflict(lang),
          consequential: true,
          ambiguous: true,
          item: proposed,
          targetItemId: targetId,
          evidence,
        }),
      )
      return
    }
    case 'propose_supersede': {
      const current = getItemRow(db, decision.targetId)!
      const { earlier } = candidate
      // A first reading asks the user. An item that was stored at an earlier reading goes on as a
      // new one under its earlier predicate, and its key is rebuilt because the predicate is part
      // of it.
      if (!earlier) return proposeSupersede(run, candidate, current)
      // it stood beside that value, and stays what it was
      return addNewItem(run, {
        ...candidate,
        known: current,
        proposed: { ...proposed, predicate: earlier.predicate },
        dedupeKey: itemDedupeKey(candidate.subjectId, earlier.predicate, proposedValue(proposed)),
      })
    }
    case 'propose_return':
      // Goes past addNewItem, so a returning value is put to the user even where autoApply would
      // have let it be written.
      proposeNewItem(run, candidate)
      return
    case 'insert': {
      const renamed = likeWaitingValue(run, candidate)
      // The second pass can't rename again: likeWaitingValue clears known, and without a known row
      // it returns undefined. That ends the recursion after one step.
      return renamed ? reconcileItem(run, renamed) : addNewItem(run, candidate)
    }
  }
}

/** Named as what it replaces, of which another new value waits already: the user is asked about both alike. */
function likeWaitingValue({ db }: ApplyRun, candidate: ItemCandidate): ItemCandidate | undefined {
  const { known, earlier, proposed } = candidate
  // Just a first reading of a single-valued item that has a known counterpart can be renamed.
  if (!known || earlier || !isSingleValued(proposed.predicate, proposed.kind)) return
  const { id, subject_id: subjectId, predicate } = known
  // The quoted id finds the candidates for a match, and the comparison with targetItemId decides.
  // A change that carries a byItemId doesn't count as such a question.
  const isAsked = waitingChanges(db, quotedId(id)).some(
    ({ action, targetItemId, byItemId }) => action === 'supersede_item' && targetItemId === id && !byItemId,
  )
  if (!isAsked) return
  return {
    ...candidate,
    known: undefined,
    subjectId,
    proposed: { ...proposed, subjectId, predicate },
    dedupeKey: itemDedupeKey(subjectId, predicate, proposedValue(proposed)),
  }
}

/**
 * Has reconcileFact compare the candidate with the matching rows. Equality is carried by the key
 * alone: matchingItems gives a row the candidate's key if the value is said again, and "other:"
 * with the row's id if not. A stored 1.5 therefore isn't confirmed by a told 15, though their
 * stored keys agree.
 */
function decide(run: ApplyRun, candidate: ItemCandidate): FactDecision {
  const { observedAt, meeting } = run
  const { proposed, dedupeKey } = candidate
  const { predicate, validFrom } = proposed
  const existing = matchingItems(run, candidate)
  const decision = reconcileFact({ dedupeKey, predicate, validFrom, observedAt }, existing)
  // A note says what the user wants, so there is no disagreement to keep beside the value that they entered.
  return decision.action === 'conflict_with_sticky' && !meeting
    ? { action: 'propose_supersede', targetId: decision.targetId }
    : decision
}

/**
 * Finds the rows that the candidate may confirm or replace, in two steps. The query casts the net:
 * the known row if its value is said again, and the subject's rows under a like predicate. The
 * filter then judges commitments by isRepeated and other kinds by isSaidAgain. Pending rows stay
 * out.
 */
function matchingItems(
  run: ApplyRun,
  { subjectId, known, proposed, dedupeKey, evidence }: ItemCandidate,
): ExistingFact[] {
  const { predicate } = proposed
  const isAgain = (row: ItemRow) => isValueAgain(row, proposedValue(proposed), run.observedAt)
  // only what the user agrees to has replaced it: the reply may have taken one price for another
  const saidAgain = known && isAgain(known) ? known.id : null
  // With a null saidAgain, "id = ?" matches no row in SQL, so the first branch falls away. For a
  // single-valued predicate the flag lets rows with any key through, because a different value is
  // just what may be replaced; otherwise the key has to be equal.
  return run.db
    .all<ItemRow>(
      `SELECT * FROM items WHERE status <> 'pending' AND (id = ? OR (subject_id = ? AND predicate IN ${ID_LIST} AND (? OR dedupe_key = ?)))`,
      saidAgain,
      subjectId,
      idList(likePredicates(predicate)),
      isSingleValuedPredicate(predicate),
      dedupeKey,
    )
    .filter(row =>
      row.kind === 'commitment'
        ? isRepeated(run, row, proposed, evidence)
        : isSaidAgain(run, row, known, proposed),
    )
    .map(row => ({
      id: row.id,
      status: row.status,
      // what the user accepted from another meeting is no word of their own against this one
      sticky: Boolean(row.sticky) && !row.source_meeting_id,
      // The key has the subject of its day, and neither points nor commas, so that 1.5 and 15 have the same one.
      dedupeKey: isAgain(row) ? dedupeKey : `other:${row.id}`,
      validFrom: row.valid_from,
      validTo: row.valid_to,
      observedAt: row.observed_at,
      conflictGroup: row.conflict_group,
    }))
}

/** An equal value may be that of another thing, or return in place of the known one. */
function isSaidAgain(
  run: ApplyRun,
  row: ItemRow,
  known: ItemRow | undefined,
  proposed: ProposedItem,
): boolean {
  // Stands first so that values for different years stay apart even when the row is the known one.
  if (areForOtherYears(row, proposed)) return false
  if (row.id === known?.id || isSingleValuedPredicate(row.predicate)) return true
  // an older meeting that is read again tells of the time before
  const hasReturned = row.status === 'superseded' && known && known.observed_at < run.observedAt
  // Say the known row is of 1 March and this run of 1 May: an equal but superseded row doesn't
  // match, so the value isn't counted towards the old row. For a run of 1 February it still may
  // match. In both cases an equal value alone isn't enough, as isSameMatterAs must agree.
  return !hasReturned && isSameMatterAs(run.names, row, proposed)
}

/** A promise that was kept before, or is for another day, is no proof of the one that is made now. */
function isRepeated(run: ApplyRun, row: ItemRow, proposed: ProposedItem, evidence: EvidenceRef[]): boolean {
  const { statement, objectText, dueDate } = proposed
  const promised = { statement, text: wordingOf(statement, objectText), dueDate, evidence }
  // One failed test keeps the row out, and the promise is then weighed without it. The last two
  // tests have a way round: the row may be the task's own, or the promise may have been moved
  // here.
  return (
    !isForSomebodyElse(row, proposed) &&
    isAwaited(run, row, promised) &&
    mayBeSamePromise(promisedBy(row), promised) &&
    (isItsTask(run, row, evidence) || !hasOtherTask(run.db, row, evidence, run.noteTasks)) &&
    (isMovedHere(run, row, promised) || !isOtherStep(run, row, proposed))
  )
}

/**
 * Asks once for each new value of the current row. Equal questions are looked for first among the
 * changes stored from before, then among those of this run, and a new one is pushed if neither has
 * it.
 */
function proposeSupersede(
  run: ApplyRun,
  { subjectId, proposed, evidence }: ItemCandidate,
  current: ItemRow,
): Outcome {
  const value = proposedValue(proposed)
  // The same target with another value, or with a value for other years, is a question of its own.
  const isSame = ({ action, targetItemId, item }: ProposalChange) =>
    action === 'supersede_item' &&
    targetItemId === current.id &&
    item !== undefined &&
    isSameValue(proposedValue(item), value) &&
    !areForOtherYears(item, proposed)
  // Just a meeting can strengthen a question that waits already; a note goes on to the check of
  // this run's changes.
  if (run.meeting && corroborateWaitingChange(run.db, quotedId(current.id), isSame, evidence))
    return 'corroborated'
  if (run.changes.some(isSame)) return
  run.changes.push(
    newChange({
      action: 'supersede_item',
      summary: ProposalTexts.supersede(
        run.names.name(subjectId),
        proposed,
        rowValue(current),
        value,
        run.lang,
      ),
      reason: ProposalTexts.reasonConsequential(run.lang),
      consequential: true,
      ambiguous: isUnsettledId(subjectId),
      item: proposed,
      targetItemId: current.id,
      evidence,
    }),
  )
}

/**
 * Writes the item at once if it comes from a meeting, autoApply is on, the risk is low and the
 * quotes are not in doubt. If one of these fails, it becomes a proposal.
 */
function addNewItem(run: ApplyRun, candidate: ItemCandidate): Outcome {
  const { predicate, kind, statement } = candidate.proposed
  const consequential = isSingleValued(predicate, kind)
  // A single-valued predicate from the source 'meeting' is consequential and still low risk, so it
  // may be written; from another source it is proposed. An item that counts as single-valued by
  // its kind alone is proposed from either.
  const lowRisk = !consequential || (run.source === 'meeting' && isSingleValuedPredicate(predicate))
  if (run.meeting && run.autoApply && lowRisk && !candidate.uncertain) {
    const row = insertExtractedItem(run, candidate, { status: 'active' })
    const undo = { kind: 'delete_item', payload: { id: row.id } } as const
    auditRun(run, {
      op: 'create_item',
      targetType: 'item',
      targetId: row.id,
      summary: statement,
      after: { statement },
      undo,
    })
    // This askWhatEnded comes from same-thing.ts and takes the known row. The function of the same
    // name in replaced.ts takes two arguments and searches for itself.
    if (kind === 'commitment') followUpNewCommitment(run, row)
    else if (candidate.known) askWhatEnded(run, row, candidate.known)
    return
  }
  proposeNewItem(run, candidate)
}

/**
 * Queues the item as a question and writes no row. The proposal is consequential when the item is
 * single-valued, and ambiguous when the subject's id is unsettled.
 */
function proposeNewItem(run: ApplyRun, { subjectId, proposed, evidence }: ItemCandidate): void {
  run.changes.push(
    newChange({
      action: 'create_item',
      summary: ProposalTexts.addItem(proposed.statement),
      reason: subjectId.startsWith('ambiguous:') ? ProposalTexts.reasonAmbiguous(run.lang) : sourceLine(run),
      consequential: isSingleValued(proposed.predicate, proposed.kind),
      ambiguous: isUnsettledId(subjectId),
      item: proposed,
      evidence,
    }),
  )
}

function insertExtractedItem(
  run: ApplyRun,
  { earlier, subjectId, proposed, dedupeKey, evidence }: ItemCandidate,
  standing: Pick<NewItem, 'status' | 'validTo' | 'supersededBy' | 'conflictGroup'>,
): ItemRow {
  const source = { ...provenance(run), observedAt: run.observedAt, sourceMeetingId: run.meeting?.id }
  // Later spreads win, so the standing, the source and the candidate's own subjectId and key
  // override what the proposed item holds. A second reading reuses the earlier id, so the item
  // keeps its identity.
  const row = insertItem(run.db, {
    ...proposed,
    ...standing,
    ...source,
    id: earlier?.id,
    subjectId,
    dedupeKey,
  })
  // The row must be inserted first, as the evidence is attached to it.
  addItemEvidence(run.db, row, evidence)
  run.result.appliedItems.push(row.id)
  return row
}
