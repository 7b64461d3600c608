import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { isPlaceholderId, itemDedupeKey } from '../../../../common/memory/keys.ts'
import type { ProposalChange } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { dayOf } from '../../db/times.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { addItemEvidence } from '../../rows/add-evidence.ts'
import { getItemRow, insertItem, itemPatchOf, type NewItem } from '../../rows/items.ts'
import { quotedId } from '../../rows/proposals.ts'
import { newChange, waitingChanges, withdrawChange } from '../../rows/waiting-changes.ts'
import { findCompletionEvent, promiseKeptBy } from '../../rules/completion-events.ts'
import { partialDay } from '../../rules/same-promise.ts'
import { deniesDelivery } from '../../rules/statements.ts'
import type { CommitmentMention } from '../reply/reply.ts'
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
import { followHandOver } from './hand-over.ts'
import { realId, resolveMention } from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, type Outcome, provenance, sourceLine } from './run.ts'

/** A promise that was just stored may have been repeated, chased or kept in meetings that were read before it. */
export function followUpNewCommitment(run: ApplyRun, commitment: ItemRow): void {
  const open = openCommitmentIndex(run).map(({ row }) => row)
  followHandOver(run, commitment, open)
  const event = findCompletionEvent(run, commitment)
  absorbLaterMentions(run, commitment, event?.observed_at)
  if (event) proposeCompletion(run, commitment, ProposalTexts.fromMeeting(event.observed_at, run.lang), [])
}

/** Before the items are applied: a promise that was kept here isn't repeated by the next one of its kind. */
export function noteKeptPromises(run: ApplyRun, completions: readonly CommitmentMention[]): void {
  for (const completion of completions) {
    const commitment = isDenied(run, completion) ? undefined : keptCommitment(run, completion)
    if (commitment) run.kept.set(completion, commitment)
  }
}

/** Before the items are applied: models also list a promise that was moved as a commitment for its new day. */
export function moveDueDates(run: ApplyRun, reminders: readonly CommitmentMention[]): void {
  for (const { ref, due, evidence } of reminders) {
    const commitment = commitmentByRef(run, ref)
    const dueDate = partialDay(due)
    if (commitment && dueDate) moveDueDate(run, commitment, dueDate, evidenceEntries(run, evidence))
  }
}

/** Only the user marks a promise as done; a delivery without a known promise is kept as an event. */
export function applyCompletion(run: ApplyRun, completion: CommitmentMention): Outcome {
  if (isDenied(run, completion)) return 'skipped'
  const evidence = evidenceEntries(run, completion.evidence)
  const named = commitmentByRef(run, completion.ref)
  if (named ? named.status !== 'active' : isConfirmedDelivery(run.db, evidence)) return 'corroborated'
  const commitment = run.kept.get(completion) ?? keptCommitment(run, completion)
  if (commitment && !wasKeptBefore(run, commitment)) {
    proposeCompletion(run, commitment, sourceLine(run), evidence)
    if (run.meeting) splitAfterDelivery(run, commitment)
    if (run.meeting) completeOthers(run, commitment)
  } else if (run.meeting) {
    // somebody who isn't known yet may be so when the promise is read
    const ownerId = commitment ? commitment.subject_id : (resolveMention(run, completion.owner)?.id ?? null)
    recordEvent(run, 'completion', ownerId, completion, evidence)
  }
}

/**
 * Another meeting reported a delivery that waits for the user. Of two, the earlier one kept this promise, and the later
 * one a promise that may not be known yet.
 */
function wasKeptBefore(run: ApplyRun, commitment: ItemRow): boolean {
  const { id, subject_id: subjectId, statement } = commitment
  const waiting = waitingCompletion(run, id)
  if (!waiting) return false
  const [line] = waiting.evidence
  const event = line ? undefined : findCompletionEvent(run, commitment)
  const meetingId = line?.meetingId ?? event?.source_meeting_id
  const observedAt = line?.meetingDate ?? event?.observed_at
  if (!meetingId || !observedAt || meetingId === run.meeting?.id) return false
  if (observedAt <= run.observedAt) return true
  withdrawChange(run.db, waiting.changeId)
  if (event) return false
  const mention = { statement, owner: null, ref: null, due: null, evidence: [] }
  recordEvent(run, 'completion', subjectId, mention, waiting.evidence, { observedAt, meetingId })
  return false
}

function waitingCompletion({ db }: ApplyRun, id: string): ProposalChange | undefined {
  return waitingChanges(db, quotedId(id)).find(
    ({ action, targetItemId }) => action === 'complete_item' && targetItemId === id,
  )
}

/** A delivery that was taken for that of an earlier promise may be that of one that is known already. */
function completeOthers(run: ApplyRun, kept: ItemRow): void {
  const others = run.db.all<ItemRow>(
    `SELECT * FROM items WHERE kind = 'commitment' AND status = 'active' AND subject_id = ? AND observed_at > ?`,
    kept.subject_id,
    run.observedAt,
  )
  for (const other of others) {
    const event = waitingCompletion(run, other.id) ? undefined : findCompletionEvent(run, other)
    if (event) proposeCompletion(run, other, ProposalTexts.fromMeeting(event.observed_at, run.lang), [])
  }
}

/** What its owner said of a promise after the delivery was a new one, which couldn't be told before that was read. */
function splitAfterDelivery(run: ApplyRun, kept: ItemRow): void {
  const { db, now, observedAt } = run
  const owner = kept.owner_id ?? kept.subject_id
  if (kept.sticky || isPlaceholderId(owner)) return
  const later = db.all<{ id: string; meeting_id: string; date: string; speaker: string | null }>(
    `SELECT e.id, e.meeting_id, m.date, e.speaker_entity_id AS speaker FROM evidence e JOIN meetings m ON m.id = e.meeting_id
     WHERE e.target_type = 'item' AND e.target_id = ? AND m.date > ? ORDER BY m.date`,
    kept.id,
    observedAt,
  )
  const again = later.find(({ speaker }) => speaker === owner)
  if (!again) return
  const { dueDate, ...fields } = itemPatchOf(kept)
  const made = insertItem(
    db,
    {
      ...(fields as Omit<NewItem, 'now'>),
      dueDate: dueDate && dueDate >= dayOf(again.date) ? dueDate : null,
      observedAt: again.date,
      sourceMeetingId: again.meeting_id,
      createdBy: `extraction:${again.meeting_id}`,
      now,
    },
    run.names.name(kept.subject_id),
  )
  for (const { id, date } of later)
    if (date >= again.date) db.run('UPDATE evidence SET target_id = ? WHERE id = ?', made.id, id)
  followUpNewCommitment(run, made)
}

const isDenied = ({ meeting }: ApplyRun, { evidence }: CommitmentMention) =>
  meeting !== null && deniesDelivery(evidence.map(({ quote }) => quote))

function keptCommitment(run: ApplyRun, { ref, owner, statement }: CommitmentMention): ItemRow | undefined {
  return commitmentByRef(run, ref) ?? deliveredCommitment(run, statement, realId(resolveMention(run, owner)))
}

export function applyReminder(run: ApplyRun, reminder: CommitmentMention): Outcome {
  if (!run.meeting) return
  const { ref, owner, statement, evidence: quotes } = reminder
  const ownerId = realId(resolveMention(run, owner))
  const evidence = evidenceEntries(run, quotes)
  const dueDate = partialDay(reminder.due)
  const said = { text: statement, evidence }
  const commitment =
    commitmentByRef(run, ref) ??
    matchOpenCommitment(run, said, { mode: 'mention', ownerId }) ??
    // models take the one who waits for the one who promised; a new date must not go to the wrong promise, though
    (dueDate ? undefined : matchOpenCommitment(run, said, { mode: 'mention', awaitedBy: ownerId }))
  if (commitment) {
    repeatCommitment(run, commitment, evidence, dueDate)
    return 'corroborated'
  }
  recordEvent(run, 'reminder', ownerId, reminder, evidence)
}

export function applyWithdrawal(run: ApplyRun, { ref, evidence }: CommitmentMention): Outcome {
  const commitment = commitmentByRef(run, ref)
  if (commitment?.status !== 'active') return
  proposeCallOff(run, commitment, { evidence: evidenceEntries(run, evidence), reason: sourceLine(run) })
}

function commitmentByRef({ db, meeting }: ApplyRun, ref: string | null): ItemRow | undefined {
  const id = ref && meeting?.commitmentRefs.get(ref)
  const item = id ? getItemRow(db, id) : undefined
  return item?.kind === 'commitment' ? item : undefined
}

/** A meeting that is read again no longer finds the promise open that one of these lines completed. */
function isConfirmedDelivery(db: MemoryDb, evidence: readonly EvidenceRef[]): boolean {
  return evidence.some(({ meetingId, utteranceId }) =>
    db.get(
      `SELECT 1 FROM evidence e JOIN items i ON i.id = e.target_id
       WHERE e.meeting_id = ? AND e.utterance_id = ? AND i.kind = 'commitment' AND i.status = 'completed'`,
      meetingId,
      utteranceId,
    ),
  )
}

function deliveredCommitment(run: ApplyRun, statement: string, ownerId: string | null): ItemRow | undefined {
  const open = openCommitmentIndex(run).filter(
    ({ row }) =>
      row.status === 'active' &&
      row.source_meeting_id !== run.meeting?.id &&
      (!ownerId || isOwedBy(row, ownerId)),
  )
  return promiseKeptBy(statement, open)
}

function proposeCompletion(
  run: ApplyRun,
  { id, statement }: ItemRow,
  reason: string,
  evidence: EvidenceRef[],
): void {
  const completes = ({ action, targetItemId }: ProposalChange) =>
    action === 'complete_item' && targetItemId === id
  if (run.changes.some(completes)) return
  const waiting = waitingChanges(run.db, quotedId(id)).find(completes)
  // one without a quote was only concluded from an event, and would go when its own meeting is read again
  if (waiting && (waiting.evidence.length > 0 || evidence.length === 0)) return
  if (waiting) withdrawChange(run.db, waiting.changeId)
  const summary = ProposalTexts.complete(statement, run.lang)
  run.changes.push(
    newChange({ action: 'complete_item', summary, reason, consequential: true, targetItemId: id, evidence }),
  )
}

/** Kept for the day when the meeting with the promise is read. */
function recordEvent(
  run: ApplyRun,
  predicate: 'completion' | 'reminder',
  ownerId: string | null,
  { statement, due }: CommitmentMention,
  evidence: EvidenceRef[],
  { observedAt, meetingId } = { observedAt: run.observedAt, meetingId: run.meeting?.id ?? null },
): void {
  const { db, now } = run
  const subjectId = ownerId ?? SELF_ID
  const dedupeKey = itemDedupeKey(subjectId, predicate, statement)
  if (isBlockedSubject(run, subjectId) || matchesDeletedMemory(run, [statement], evidence)) return
  if (wasRejected(db, dedupeKey, evidence)) return
  const event =
    db.get<ItemRow>(
      'SELECT * FROM items WHERE dedupe_key = ? AND source_meeting_id IS ?',
      dedupeKey,
      meetingId,
    ) ??
    insertItem(
      db,
      {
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
      },
      run.names.name(subjectId),
    )
  addItemEvidence(db, event, evidence, now)
}
