import type { ProposalChange } from '../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { getItemRow } from './items.ts'
import { changesOf, getProposalRow, isUndecided, quotedId, saveChanges } from './proposals.ts'
import { insertRow } from './write-row.ts'

/** A new project's evidence also tells which items belong to it. */
export const MOST_PROJECT_LINES = 60

/** Proposals that still wait for a decision and whose stored changes hold `text`; newest first. */
export function waitingProposals(db: MemoryDb, text: string): ProposalRow[] {
  return db.all<ProposalRow>(
    `SELECT * FROM proposals WHERE status IN ('pending', 'partial') AND instr(changes_json, ?) ORDER BY created_at DESC`,
    text,
  )
}

/** The undecided changes of those proposals. `text` only narrows the search: check what you get. */
export function waitingChanges(db: MemoryDb, text: string): ProposalChange[] {
  return waitingProposals(db, text).flatMap(changesOf).filter(isUndecided)
}

/** Adds evidence to a change that waits already, so that the user isn't asked twice. False when there is none. */
export function corroborateWaitingChange(
  db: MemoryDb,
  text: string,
  isSame: (change: ProposalChange) => boolean,
  evidence: readonly EvidenceRef[],
): boolean {
  let isFound = false
  editWaitingChanges(db, text, change => {
    if (isFound || !isSame(change)) return change
    isFound = true
    const limit = change.entity?.kind === 'project' ? MOST_PROJECT_LINES : undefined
    return { ...change, evidence: mergeEvidence(change.evidence ?? [], evidence, limit) }
  })
  return isFound
}

/** Rewrites the undecided changes of the waiting proposals that hold `text`; those answered with `[]` go. */
export function editWaitingChanges(
  db: MemoryDb,
  text: string,
  edit: (change: ProposalChange) => ProposalChange | [],
): void {
  for (const proposal of waitingProposals(db, text)) {
    const changes = changesOf(proposal).flatMap(change => (isUndecided(change) ? edit(change) : change))
    saveChanges(db, proposal.id, changes)
  }
}

/** What is left of a change without a meeting: nothing, unless other meetings ask the same. */
const withoutLinesOf =
  (meetingId: string) =>
  (change: ProposalChange): ProposalChange | [] => {
    const evidence = change.evidence.filter(line => line.meetingId !== meetingId)
    const isElsewhere = evidence.length === change.evidence.length && change.meetingId !== meetingId
    return isElsewhere || evidence.length > 0 ? { ...change, evidence } : []
  }

/** Before a meeting is read again. What the user began to answer stays. */
export function withdrawQuestionsOf(db: MemoryDb, meetingId: string): void {
  const proposals = db.all<ProposalRow>(
    `SELECT * FROM proposals WHERE status = 'pending' AND source IN ('meeting', 'identity', 'project_link') AND source_ref = ?`,
    meetingId,
  )
  for (const proposal of proposals)
    saveChanges(db, proposal.id, changesOf(proposal).flatMap(withoutLinesOf(meetingId)))
}

/** When a meeting is deleted: no question quotes it any more. */
export function forgetMeetingInQuestions(db: MemoryDb, meetingId: string): void {
  editWaitingChanges(db, quotedId(meetingId), withoutLinesOf(meetingId))
}

/** After an item was deleted: a change of it could do nothing any more. Returns the proposals as they were. */
export function withdrawChangesOf(db: MemoryDb, itemId: string): ProposalRow[] {
  const before = waitingProposals(db, quotedId(itemId))
  for (const { changeId, targetItemId, byItemId } of before.flatMap(changesOf).filter(isUndecided))
    if (targetItemId === itemId || byItemId === itemId) withdrawChange(db, changeId)
  return before
}

/** Which of two stored items holds is no question any more once one of them is gone. */
export function withdrawSettledQuestions(db: MemoryDb): void {
  const isGone = (id: string | undefined) => !getItemRow(db, id ?? '')
  for (const { changeId, byItemId, targetItemId } of waitingChanges(db, '"byItemId"'))
    if (byItemId && (isGone(byItemId) || isGone(targetItemId))) withdrawChange(db, changeId)
}

export function restoreWithdrawnChanges(db: MemoryDb, before: readonly ProposalRow[]): void {
  for (const row of before) {
    if (insertRow(db, 'proposals', row, 'OR IGNORE')) continue
    const changes = changesOf(getProposalRow(db, row.id)!)
    const withdrawn = changesOf(row).filter(old => !changes.some(({ changeId }) => changeId === old.changeId))
    saveChanges(db, row.id, [...changes, ...withdrawn])
  }
}

export function withdrawChange(db: MemoryDb, changeId: string): void {
  editWaitingChanges(db, quotedId(changeId), change => (change.changeId === changeId ? [] : change))
}

/** Each transcript line once, and each quote of a note. */
export function mergeEvidence(
  known: readonly EvidenceRef[],
  more: readonly EvidenceRef[],
  limit = 6,
): EvidenceRef[] {
  const all = [...known]
  for (const entry of more) {
    if (
      !all.some(
        ({ meetingId, utteranceId, noteId, quote }) =>
          meetingId === entry.meetingId &&
          utteranceId === entry.utteranceId &&
          (!entry.noteId || (noteId === entry.noteId && quote === entry.quote)),
      )
    )
      all.push(entry)
  }
  return all.slice(0, limit)
}

type ChangeDetails = Pick<ProposalChange, 'action' | 'summary' | 'reason'> & Partial<ProposalChange>

export function newChange(details: ChangeDetails): ProposalChange {
  const changeId = `chg_${newId('c').slice(-10)}`
  return { changeId, consequential: false, ambiguous: false, evidence: [], ...details, decision: 'pending' }
}

/** In every waiting proposal, or only in those of one meeting or note. */
export function replaceIdInWaitingChanges(
  db: MemoryDb,
  oldId: string,
  id: string,
  sourceRef?: string | null,
): void {
  db.run(
    `UPDATE proposals SET changes_json = replace(changes_json, ?, ?)
     WHERE status IN ('pending', 'partial') AND instr(changes_json, ?) AND source_ref IS COALESCE(?, source_ref)`,
    quotedId(oldId),
    quotedId(id),
    quotedId(oldId),
    sourceRef,
  )
}
