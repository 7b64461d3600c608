/*
 * Turns the answers to a proposal into stored records, and keeps the decision on each change and
 * the status of the whole proposal in step with them. Each undecided change that has an answer
 * goes to an accept or reject handler, and the handlers gather in one shared result what the later
 * steps need: settled placeholders, new projects, and what a rejection must be able to bring back.
 * Steps that edit waiting changes run after the decisions are written. restoreRejected takes the
 * recorded undo data and puts the rejected changes back to pending.
 */
import type {
  DecisionRequest,
  ProposalAction,
  ProposalChange,
  ProposalStatus,
} from '../../../common/memory/proposals.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { nowIso } from '../db/times.ts'
import { insertAudit } from '../rows/audit.ts'
import type { NameResolver } from '../rows/names.ts'
import { changesOf, getProposalRow, isUndecided } from '../rows/proposals.ts'
import { reopenLines } from '../rows/tombstones.ts'
import type { RejectionUndo } from '../rows/undo-records.ts'
import { replaceIdInWaitingChanges } from '../rows/waiting-changes.ts'
import { acceptCompleteItem, acceptCreateItem, acceptSupersedeItem, rejectItem } from './accept-items.ts'
import { acceptCreateEntity, acceptIdentity } from './accept-names.ts'
import {
  acceptCreateRelation,
  acceptEndRelation,
  acceptProjectLink,
  rejectProjectLink,
} from './accept-relations.ts'
import { type AppliedDecisions, type Decided, withEdits } from './decision.ts'
import { fileUnderProject } from './file-under-project.ts'

/**
 * Keyed by the whole ProposalAction union, so a new action doesn't compile until it has a handler
 * here.
 */
const ACCEPT: Record<ProposalAction, (decided: Decided) => void> = {
  create_item: acceptCreateItem,
  supersede_item: acceptSupersedeItem,
  complete_item: acceptCompleteItem,
  create_relation: acceptCreateRelation,
  end_relation: acceptEndRelation,
  create_entity: acceptCreateEntity,
  resolve_identity: acceptIdentity,
  link_meeting_project: acceptProjectLink,
}

/** Carries out the user's answers to one proposal, all or none. A change is decided only once. */
export function applyProposalDecisions(
  db: MemoryDb,
  { proposalId, decisions }: DecisionRequest,
  names: NameResolver,
): AppliedDecisions & { undoToken: string | null } {
  // A throw in a handler or in a later step rolls back the records, the decisions and the audit
  // entry together.
  return db.tx(() => {
    const proposal = getProposalRow(db, proposalId)
    // A note suggestion counts as not found, so it can't be decided by this route.
    if (!proposal || proposal.source === 'note_suggestion') throw new Error('proposal-not-found')
    const result: AppliedDecisions = {
      appliedItemIds: [],
      appliedRelationIds: [],
      touched: new Set(),
      settled: new Map(),
      spoke: [],
      projects: new Map(),
      rejected: { changeIds: [], items: [], projectLinks: [] },
    }
    const changes = changesOf(proposal)
    // The filter picks the same objects that `changes` holds, so a decision set on one of them
    // below is what writeChanges stores. An answer to a change decided earlier is passed over
    // without an error.
    for (const change of changes.filter(isUndecided)) {
      const decision = decisions.find(({ changeId }) => changeId === change.changeId)
      if (!decision) continue
      // For an edit, withEdits returns a copy: the handler sees the user's wording, while the
      // stored change keeps the proposed one and is merely marked "edited".
      const decided = { db, names, proposal, decision, result, change: withEdits(change, decision) }
      if (decision.action === 'reject') reject(decided)
      else ACCEPT[change.action](decided)
      change.decision =
        decision.action === 'reject' ? 'rejected' : decision.action === 'edit' ? 'edited' : 'accepted'
    }
    // Has to come before the two loops below, which edit waiting changes in the database. Written
    // after them, this array would put the old placeholders back.
    writeChanges(db, proposalId, changes)
    // again, in this proposal: else a change that is accepted later would be stored under a placeholder that nothing resolves
    for (const [placeholder, entityId] of result.settled) {
      replaceIdInWaitingChanges(
        db,
        placeholder,
        entityId,
        proposal.source === 'identity' ? proposal.source_ref : null,
      )
    }
    for (const [projectId, evidence] of result.projects) fileUnderProject(db, projectId, evidence)
    // by it, the next reading of the note finds the questions that wait
    if (proposal.source === 'note')
      db.run(
        `UPDATE notes SET proposal_id = ?1 WHERE id = ?2 AND NOT EXISTS (
           SELECT 1 FROM proposals newer WHERE newer.source = 'note' AND newer.source_ref = ?2
           AND newer.status IN ('pending', 'partial') AND newer.created_at > ?3)`,
        proposalId,
        proposal.source_ref,
        proposal.created_at,
      )
    return { ...result, undoToken: auditRejected(db, proposalId, changes, result.rejected) }
  })
}

/** All that were rejected together are taken back together. */
function auditRejected(
  db: MemoryDb,
  proposalId: string,
  changes: readonly ProposalChange[],
  undone: Omit<RejectionUndo, 'proposalId'>,
): string | null {
  const rejected = changes.filter(({ changeId }) => undone.changeIds.includes(changeId))
  // Without a rejection there is no audit entry here, and the caller gets null as undo token.
  if (rejected.length === 0) return null
  const { undoToken } = insertAudit(db, {
    op: 'reject_changes',
    targetType: 'proposal',
    targetId: proposalId,
    summary: `Rejected: ${rejected.map(({ summary }) => summary).join(' · ')}`,
    proposalId,
    undo: { kind: 'restore_rejected', payload: { proposalId, ...undone } },
  })
  return undoToken
}

/** They wait for review again. */
export function restoreRejected(db: MemoryDb, { proposalId, changeIds, projectLinks }: RejectionUndo): void {
  const proposal = getProposalRow(db, proposalId)
  const changes = proposal ? changesOf(proposal) : []
  // The other decisions stay, so the status is worked out anew: one accepted and two restored
  // changes give "partial", while a proposal whose changes were all rejected together is "pending"
  // again.
  for (const change of changes) if (changeIds.includes(change.changeId)) change.decision = 'pending'
  writeChanges(db, proposalId, changes)
  for (const changeId of changeIds) reopenLines(db, changeId)
  // updated in place, which tells the other devices, and only where the link still is
  for (const { status, origin, meeting_id, project_id } of projectLinks)
    db.run(
      'UPDATE meeting_projects SET status = ?, origin = ? WHERE meeting_id = ? AND project_id = ?',
      status,
      origin,
      meeting_id,
      project_id,
    )
}

function writeChanges(db: MemoryDb, proposalId: string, changes: ProposalChange[]): void {
  const status = statusOf(changes)
  // The decision time moves with each write and is cleared once nothing is decided any more.
  db.run(
    'UPDATE proposals SET changes_json = ?, status = ?, decided_at = ? WHERE id = ?',
    JSON.stringify(changes),
    status,
    status === 'pending' ? null : nowIso(),
    proposalId,
  )
}

function reject(decided: Decided): void {
  const { action, changeId, relation } = decided.change
  if (action === 'link_meeting_project') rejectProjectLink(decided)
  else rejectItem(decided)
  // a summary names the job that waits
  if (relation) decided.result.touched.add(relation.fromId)
  // The id recorded here is what auditRejected selects by and what restoreRejected later reopens;
  // a rejection left out of this list would get no undo.
  decided.result.rejected.changeIds.push(changeId)
}

function statusOf(changes: ProposalChange[]): ProposalStatus {
  // The order matters for an empty list, which passes every one of these tests and so counts as
  // pending. One accepted and one rejected change make "partial", even though neither waits any
  // longer.
  if (changes.every(isUndecided)) return 'pending'
  if (changes.every(({ decision }) => decision === 'rejected')) return 'rejected'
  return changes.every(({ decision }) => decision === 'accepted' || decision === 'edited')
    ? 'accepted'
    : 'partial'
}
