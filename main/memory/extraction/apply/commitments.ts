import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { itemDedupeKey } from '../../../../common/memory/keys.ts'
import type { ProposalChange } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { dayOf } from '../../db/times.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { newChange, waitingChanges } from '../../review/waiting-changes.ts'
import { addItemEvidence } from '../../rows/add-evidence.ts'
import { getItemRow, insertItem } from '../../rows/items.ts'
import { quotedId } from '../../rows/proposals.ts'
import type { CommitmentMention } from '../reply/reply.ts'
import { deliveryScore } from '../rules/promise-terms.ts'
import { mentionsDelivery } from '../rules/statements.ts'
import { absorbLaterMentions, matchOpenCommitment } from './commitment-matching.ts'
import { bestDelivery, findCompletionEvent } from './completion-events.ts'
import { isBlockedSubject, matchesDeletedMemory, wasRejected } from './gates.ts'
import { realId, resolveMention } from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, type Outcome, provenance, sourceLine } from './run.ts'

/** A promise that was just stored may have been repeated, chased or kept in meetings that were read before it. */
export function followUpNewCommitment(run: ApplyRun, commitment: ItemRow): void {
  absorbLaterMentions(run, commitment)
  const event = findCompletionEvent(run.db, commitment)
  if (event) proposeCompletion(run, commitment, ProposalTexts.fromMeeting(event.observed_at, run.lang), [])
}

/** Only the user marks a promise as done; a delivery without a known promise is kept as an event. */
export function applyCompletion(run: ApplyRun, completion: CommitmentMention): Outcome {
  if (run.meeting && !mentionsDelivery(completion.evidence.map(({ quote }) => quote))) return 'skipped'
  const ownerId = realId(resolveMention(run, completion.owner))
  const evidence = evidenceEntries(run, completion.evidence)
  const byKey = commitmentByRef(run, completion.ref)
  if (!byKey && isConfirmedDelivery(run.db, evidence)) return 'corroborated'
  const commitment = byKey ?? deliveredCommitment(run, completion.statement, ownerId)
  if (commitment) proposeCompletion(run, commitment, sourceLine(run), evidence)
  else if (run.meeting) recordEvent(run, 'completion', ownerId ?? SELF_ID, completion.statement, evidence)
}

export function applyReminder(
  run: ApplyRun,
  { ref, owner, statement, evidence: quotes }: CommitmentMention,
): Outcome {
  if (!run.meeting) return
  const ownerId = realId(resolveMention(run, owner))
  const evidence = evidenceEntries(run, quotes)
  const commitment =
    commitmentByRef(run, ref) ??
    matchOpenCommitment(run, statement, { mode: 'mention', ownerId }) ??
    matchOpenCommitment(run, statement, { mode: 'mention' })
  if (commitment) {
    addItemEvidence(run.db, commitment, evidence, run.now)
    run.result.touchedEntities.add(commitment.subject_id)
    return 'corroborated'
  }
  recordEvent(run, 'reminder', ownerId ?? SELF_ID, statement, evidence)
}

function commitmentByRef({ db, meeting }: ApplyRun, ref: string | null): ItemRow | undefined {
  const id = ref && meeting?.commitmentRefs.get(ref)
  const item = id ? getItemRow(db, id) : undefined
  return item?.kind === 'commitment' && item.status === 'active' ? item : undefined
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

function deliveredCommitment(
  { db, observedAt }: ApplyRun,
  statement: string,
  ownerId: string | null,
): ItemRow | undefined {
  const open = db.all<ItemRow>(
    `SELECT * FROM items WHERE kind = 'commitment' AND status = 'active' AND (? IS NULL OR ? IN (owner_id, subject_id))`,
    ownerId,
    ownerId,
  )
  const best = bestDelivery(open, commitment => deliveryScore(statement, commitment))
  return best && dayOf(best.observed_at) <= dayOf(observedAt) ? best : undefined
}

function proposeCompletion(
  run: ApplyRun,
  { id, statement }: ItemRow,
  reason: string,
  evidence: EvidenceRef[],
): void {
  const completes = ({ action, targetItemId }: ProposalChange) =>
    action === 'complete_item' && targetItemId === id
  if (run.changes.some(completes) || waitingChanges(run.db, quotedId(id)).some(completes)) return
  const summary = ProposalTexts.complete(statement, run.lang)
  run.changes.push(
    newChange({ action: 'complete_item', summary, reason, consequential: true, targetItemId: id, evidence }),
  )
}

/** Kept for the day when the meeting with the promise is read. */
function recordEvent(
  run: ApplyRun,
  predicate: 'completion' | 'reminder',
  subjectId: string,
  statement: string,
  evidence: EvidenceRef[],
): void {
  const { db, now, observedAt } = run
  const dedupeKey = itemDedupeKey(subjectId, predicate, statement)
  if (isBlockedSubject(run, subjectId) || matchesDeletedMemory(run, [statement], evidence)) return
  if (wasRejected(db, dedupeKey, evidence)) return
  const event =
    db.get<ItemRow>('SELECT * FROM items WHERE dedupe_key = ?', dedupeKey) ??
    insertItem(
      db,
      {
        ...provenance(run),
        kind: 'event',
        epistemic: 'fact',
        origin: 'ai_inferred',
        status: 'active',
        subjectId,
        predicate,
        statement,
        observedAt,
        confidence: 0.8,
        dedupeKey,
        sourceMeetingId: run.meeting?.id,
      },
      run.names.name(subjectId),
    )
  addItemEvidence(db, event, evidence, now)
}
