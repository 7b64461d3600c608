import type {
  DecisionRequest,
  ProposalAction,
  ProposalChange,
  ProposalStatus,
} from '../../../common/memory/proposals.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { NameResolver } from '../rows/names.ts'
import { changesOf, getProposalRow, isUndecided } from '../rows/proposals.ts'
import { replaceIdInWaitingChanges } from '../rows/waiting-changes.ts'
import { acceptCompleteItem, acceptCreateItem, acceptSupersedeItem, rejectItem } from './accept-items.ts'
import { acceptCreateEntity, acceptIdentity } from './accept-names.ts'
import {
  acceptCreateRelation,
  acceptEndRelation,
  acceptProjectLink,
  rejectProjectLink,
} from './accept-relations.ts'
import { type AppliedDecisions, auditDecision, type Decided, withEdits } from './decision.ts'
import { fileUnderProject } from './file-under-project.ts'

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
  { now, names }: { now: string; names: NameResolver },
): AppliedDecisions {
  return db.tx(() => {
    const proposal = getProposalRow(db, proposalId)
    if (!proposal || proposal.source === 'note_suggestion') throw new Error('proposal-not-found')
    const result: AppliedDecisions = {
      appliedItemIds: [],
      appliedRelationIds: [],
      touched: new Set(),
      settled: new Map(),
      spoke: [],
      projects: new Map(),
    }
    const changes = changesOf(proposal)
    for (const change of changes.filter(isUndecided)) {
      const decision = decisions.find(({ changeId }) => changeId === change.changeId)
      if (!decision) continue
      const decided = { db, now, names, proposal, decision, result, change: withEdits(change, decision) }
      if (decision.action === 'reject') reject(decided)
      else ACCEPT[change.action](decided)
      change.decision =
        decision.action === 'reject' ? 'rejected' : decision.action === 'edit' ? 'edited' : 'accepted'
    }
    const status = statusOf(changes)
    db.run(
      'UPDATE proposals SET changes_json = ?, status = ?, decided_at = ? WHERE id = ?',
      JSON.stringify(changes),
      status,
      status === 'pending' ? null : now,
      proposalId,
    )
    // else a change that is accepted later would be stored under a placeholder that nothing resolves any more
    for (const [placeholder, entityId] of result.settled) {
      replaceIdInWaitingChanges(
        db,
        placeholder,
        entityId,
        proposal.source === 'identity' ? proposal.source_ref : null,
      )
    }
    for (const [projectId, evidence] of result.projects) fileUnderProject(db, projectId, evidence, now)
    if (proposal.source === 'note')
      db.run('UPDATE notes SET proposal_id = ? WHERE id = ?', proposalId, proposal.source_ref)
    return result
  })
}

function reject(decided: Decided): void {
  const { action } = decided.change
  if (action === 'link_meeting_project') rejectProjectLink(decided)
  else rejectItem(decided)
  auditDecision(decided, { op: `reject_${action}`, targetType: 'proposal', targetId: decided.proposal.id })
}

function statusOf(changes: ProposalChange[]): ProposalStatus {
  if (changes.every(isUndecided)) return 'pending'
  if (changes.every(({ decision }) => decision === 'rejected')) return 'rejected'
  return changes.every(({ decision }) => decision === 'accepted' || decision === 'edited')
    ? 'accepted'
    : 'partial'
}
