/*
 * Turns what a reading says about promises, that one was kept, chased, moved or dropped, into
 * changes to known commitments. Each mention is first matched to a stored commitment, by its ref
 * or else by wording. A match leads to a question in run.changes, or to new evidence and a new
 * date; a meeting's mention without one may be stored as an event, which followUpNewCommitment
 * looks for once the promise itself is stored. noteKeptPromises and moveDueDates have to run
 * before the items are applied, because matching those items reads run.kept and run.moved.
 */
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { itemDedupeKey } from '../../../../common/memory/keys.ts'
import type { ProposalChange } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { addItemEvidence } from '../../rows/add-evidence.ts'
import { evidenceForTarget, evidenceViews } from '../../rows/evidence.ts'
import { getItemRow, insertItem } from '../../rows/items.ts'
import { quotedId } from '../../rows/proposals.ts'
import { newChange, waitingChanges, withdrawChange } from '../../rows/waiting-changes.ts'
import { isOtherStep } from '../../rules/commitment-terms.ts'
import { findCompletionEvent, promiseKeptBy } from '../../rules/completion-events.ts'
import { partialDay } from '../../rules/same-promise.ts'
import type { CommitmentMention, ExtractionReply, Withdrawal } from '../reply/parse-reply.ts'
import { proposeCallOff } from './call-off.ts'
import {
  absorbLaterMentions,
  isOwedBy,
  matchOpenCommitment,
  moveDueDate,
  openCommitmentIndex,
  repeatCommitment,
} from './commitment-matching.ts'
import { isBlockedSubject, matchesDeletedMemory, wasRejected } from './gates.ts'
import { resolveMention } from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, type Outcome, provenance, sourceLine } from './run.ts'

/** A promise that was just stored may have been repeated, chased or kept in meetings that were read before it. */
export function followUpNewCommitment(run: ApplyRun, commitment: ItemRow): void {
  const event = findCompletionEvent(run, commitment)
  // Goes before the proposal: absorbing also rewrites the ids in waiting changes, so a completion
  // that waited for an absorbed item now counts as one for this commitment. Mentions from the time
  // of delivery onwards are left alone, as they may belong to a new promise.
  absorbLaterMentions(run, commitment, event?.observed_at)
  const reason = (end: ItemRow) => ProposalTexts.fromMeeting(end.observed_at, run.lang)
  // The empty evidence marks this as concluded from an event, which lets a later completion with
  // quotes replace it.
  if (event) return proposeCompletion(run, commitment, reason(event), [])
  const withdrawal = findCompletionEvent(run, commitment, { predicate: 'withdrawal' })
  if (!withdrawal) return
  const evidence = evidenceViews(run.db, evidenceForTarget(run.db, 'item', withdrawal.id))
  proposeCallOff(run, commitment, { evidence, reason: reason(withdrawal) })
}

/** Before the items are applied: a promise that was kept here isn't repeated by the next one of its kind. */
export function noteKeptPromises(run: ApplyRun, completions: readonly CommitmentMention[]): void {
  for (const completion of completions) {
    const commitment = keptCommitment(run, completion)
    // The key is the completion object itself, so applyCompletion finds the match only when it
    // gets the same object.
    if (commitment) run.kept.set(completion, commitment)
  }
}

/** Before the items are applied: models also list a promise that was moved as a commitment for its new day. */
export function moveDueDates(run: ApplyRun, { reminders, items }: ExtractionReply): void {
  for (const reminder of reminders) {
    const commitment = commitmentByRef(run, reminder.ref)
    const dueDate = partialDay(reminder.due)
    if (!commitment || !dueDate) continue
    moveDueDate(run, commitment, dueDate, evidenceEntries(run, reminder.evidence))
    // with its own verb, it needs no other
    const isListed = items.some(
      item =>
        item.kind === 'commitment' &&
        partialDay(item.due) === dueDate &&
        item.evidence.some(line => reminder.evidence.some(other => other.utteranceId === line.utteranceId)) &&
        !isOtherStep(run, commitment, { ...item, objectText: item.object }),
    )
    // isMovedHere reads this to accept a commitment for the new day although its verb differs. If
    // the reply already lists the same step for that day from a shared line, a second, differently
    // worded one stays a promise of its own.
    if (!isListed) run.moved.set(reminder, commitment)
  }
}

/** Only the user marks a promise as done; a delivery without a known promise is kept as an event. */
export function applyCompletion(run: ApplyRun, completion: CommitmentMention): Outcome {
  const evidence = evidenceEntries(run, completion.evidence)
  const named = commitmentByRef(run, completion.ref)
  // A ref decides by the commitment's own status. Without one, the lines are checked for a promise
  // they already ended, or a second reading would store the delivery again as an event.
  if (named ? named.status !== 'active' : isConfirmedEnd(run.db, evidence)) return 'corroborated'
  const commitment = run.kept.get(completion) ?? keptCommitment(run, completion)
  if (commitment) proposeCompletion(run, commitment, sourceLine(run), evidence)
  else if (run.meeting) recordEvent(run, 'completion', completion, evidence)
}

export function keptCommitment(
  run: ApplyRun,
  { ref, owner, statement }: CommitmentMention,
): ItemRow | undefined {
  // An owner who can't be resolved doesn't stop the search: commitments of all owners are then
  // compared by wording.
  return commitmentByRef(run, ref) ?? deliveredCommitment(run, statement, resolveMention(run, owner)?.id)
}

export function applyReminder(run: ApplyRun, reminder: CommitmentMention): Outcome {
  if (!run.meeting) return
  const { ref, owner, statement, evidence: quotes } = reminder
  const ownerId = resolveMention(run, owner)?.id
  const evidence = evidenceEntries(run, quotes)
  const dueDate = partialDay(reminder.due)
  const said = { statement, text: statement, evidence }
  // A reminder may say less than the promise, so "mention" mode scores by overlap: "the report"
  // can still match a longer sentence.
  const commitment = commitmentByRef(run, ref) ?? matchOpenCommitment(run, said, { mode: 'mention', ownerId })
  if (commitment) {
    repeatCommitment(run, commitment, evidence, dueDate)
    return 'corroborated'
  }
  recordEvent(run, 'reminder', reminder, evidence)
}

export function applyWithdrawal(run: ApplyRun, withdrawal: Withdrawal): Outcome {
  const evidence = evidenceEntries(run, withdrawal.evidence)
  const commitment = keptCommitment(run, withdrawal)
  if (!commitment) {
    // The event keeps the call-off wording instead of what was said, and its dedupe key is built
    // from that too.
    const statement = ProposalTexts.callOff(withdrawal.statement, run.lang, Infinity)
    if (run.meeting && !isConfirmedEnd(run.db, evidence))
      recordEvent(run, 'withdrawal', { ...withdrawal, statement }, evidence)
    return
  }
  // A ref can lead to a commitment that is already finished, which leaves nothing to call off.
  if (commitment.status !== 'active') return
  const by = resolveMention(run, withdrawal.by)
  const reason = by
    ? ProposalTexts.takenOver(run.names.name(by.id), run.observedAt, run.lang)
    : sourceLine(run)
  proposeCallOff(run, commitment, { evidence, reason })
}

function commitmentByRef({ db, meeting }: ApplyRun, ref: string | null): ItemRow | undefined {
  // Refs belong to a meeting, so for a note this finds nothing and callers go on to compare
  // wording.
  const id = ref && meeting?.refs.get(ref)
  const item = id ? getItemRow(db, id) : undefined
  return item?.kind === 'commitment' ? item : undefined
}

/** A meeting that is read again no longer finds the promise open that one of these lines ended. */
function isConfirmedEnd(db: MemoryDb, evidence: readonly EvidenceRef[]): boolean {
  return evidence.some(({ meetingId, utteranceId }) =>
    db.get(
      `SELECT 1 FROM evidence e JOIN items i ON i.id = e.target_id
       WHERE e.meeting_id = ? AND e.utterance_id = ?
       AND (i.predicate = 'cancelled' OR (i.kind = 'commitment' AND i.status = 'completed'))`,
      meetingId,
      utteranceId,
    ),
  )
}

function deliveredCommitment(
  run: ApplyRun,
  statement: string,
  ownerId: string | undefined,
): ItemRow | undefined {
  // The index also holds finished commitments and those of this meeting; a delivery told here can
  // be for neither.
  const open = openCommitmentIndex(run).filter(
    ({ row }) =>
      row.status === 'active' &&
      row.source_meeting_id !== run.meeting?.id &&
      (!ownerId || isOwedBy(row, ownerId)),
  )
  return promiseKeptBy(statement, open)
}

export function proposeCompletion(
  run: ApplyRun,
  { id, statement }: ItemRow,
  reason: string,
  evidence: EvidenceRef[],
): void {
  const completes = ({ action, targetItemId }: ProposalChange) =>
    action === 'complete_item' && targetItemId === id
  // The first completion in a run stays, even if a later one has more evidence.
  if (run.changes.some(completes)) return
  const waiting = waitingChanges(run.db, quotedId(id)).find(completes)
  // one without a quote was only concluded from an event, and would go when its own meeting is read again
  if (waiting && (waiting.evidence.length > 0 || evidence.length === 0)) return
  // Reached only when the waiting one has no quotes and the new one does; withdrawing it keeps the
  // user from being asked twice.
  if (waiting) withdrawChange(run.db, waiting.changeId)
  const summary = ProposalTexts.complete(statement, run.lang)
  run.changes.push(
    newChange({ action: 'complete_item', summary, reason, consequential: true, targetItemId: id, evidence }),
  )
}

/** Kept for the day when the meeting with the promise is read. */
function recordEvent(
  run: ApplyRun,
  predicate: 'completion' | 'reminder' | 'withdrawal',
  { owner, statement, due }: CommitmentMention,
  evidence: EvidenceRef[],
): void {
  const { db, observedAt } = run
  const meetingId = run.meeting?.id
  // somebody who isn't known yet may be so when the promise is read
  const ownerId = resolveMention(run, owner)?.id ?? null
  // The subject falls back to the user but ownerId stays null. isAbout relies on that pair: an
  // event without an owner and with the user as subject can fit anybody's promise.
  const subjectId = ownerId ?? SELF_ID
  const dedupeKey = itemDedupeKey(subjectId, predicate, statement)
  if (isBlockedSubject(run, subjectId) || matchesDeletedMemory(run, [statement], evidence)) return
  if (wasRejected(db, dedupeKey, evidence)) return
  // The same sentence in two meetings gives two events, each with its own time, while reading one
  // meeting twice finds the first row again and just adds evidence to it.
  const event =
    db.get<ItemRow>(
      'SELECT * FROM items WHERE dedupe_key = ? AND source_meeting_id IS ?',
      dedupeKey,
      meetingId,
    ) ??
    insertItem(db, {
      ...provenance(run),
      kind: 'event',
      epistemic: 'fact',
      origin: 'ai_inferred',
      status: 'active',
      subjectId,
      ownerId,
      predicate,
      statement,
      observedAt,
      dueDate: partialDay(due),
      confidence: 0.8,
      dedupeKey,
      sourceMeetingId: meetingId,
    })
  addItemEvidence(db, event, evidence)
}
