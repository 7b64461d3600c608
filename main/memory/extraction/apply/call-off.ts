import type { ProposalChange } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow, ProposalRow } from '../../db/row-types.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { wasHeardAfter } from '../../rows/evidence.ts'
import { changesOf, isUndecided, quotedId } from '../../rows/proposals.ts'
import { newChange, withdrawChange } from '../../rows/waiting-changes.ts'
import { shareLine } from './asked-before.ts'
import type { ApplyRun } from './run.ts'

/**
 * Whether a promise is off is for the user to say, like whether it is done. Older versions put the item's text into the
 * promise and leave it open, so the text has to make sense there.
 */
export function proposeCallOff(
  run: ApplyRun,
  commitment: ItemRow,
  { evidence, reason }: { evidence: EvidenceRef[]; reason: string },
): void {
  const { id, subject_id: subjectId, context_project_id: contextProjectId } = commitment
  if (wasEndAsked(run, id, evidence) || wasHeardAfter(run.db, id, toldAt(evidence) ?? run.observedAt)) return
  run.changes.push(
    newChange({
      action: 'supersede_item',
      summary: ProposalTexts.callOff(commitment.statement, run.lang),
      reason,
      consequential: true,
      targetItemId: id,
      item: {
        kind: 'event',
        epistemic: 'fact',
        subjectId,
        predicate: 'cancelled',
        statement: ProposalTexts.callOff(commitment.statement, run.lang, Infinity),
        objectText: commitment.object_text,
        dueDate: commitment.due_date,
        contextProjectId,
        confidence: 0.8,
      },
      evidence,
    }),
  )
}

const toldAt = (evidence: readonly EvidenceRef[]) =>
  evidence
    .flatMap(({ meetingDate }) => meetingDate ?? [])
    .sort()
    .at(-1)

/** What people speak of after that still holds, and the user would end it by agreeing. */
export function withdrawOlderEnd({ db, observedAt }: ApplyRun, { id }: ItemRow): void {
  for (const change of changesAbout(db, quotedId(id)))
    if (isUndecided(change) && endsItem(change, id) && (toldAt(change.evidence) ?? observedAt) < observedAt)
      withdrawChange(db, change.changeId)
}

/** Moving a promise to another day doesn't end it. */
const endsItem = ({ action, targetItemId, item }: ProposalChange, id: string) =>
  action === 'supersede_item' && targetItemId === id && item?.kind !== 'commitment'

/** It waits for the user, or these lines made them answer it. */
export function wasEndAsked(
  { db, changes, meeting }: ApplyRun,
  id: string,
  evidence: readonly EvidenceRef[],
): boolean {
  return [...changes, ...changesAbout(db, quotedId(id))].some(
    change =>
      endsItem(change, id) && (isUndecided(change) || (meeting !== null && shareLine(change, { evidence }))),
  )
}

/** What an edited note asked is expired, and asked anew. */
const changesAbout = (db: MemoryDb, text: string): ProposalChange[] =>
  db
    .all<ProposalRow>(`SELECT * FROM proposals WHERE status <> 'expired' AND instr(changes_json, ?)`, text)
    .flatMap(changesOf)
