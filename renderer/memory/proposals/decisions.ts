import type {
  DecisionRequest,
  MemoryProposal,
  ProposalChange,
  ProposalDecision,
} from '../../../common/memory/proposals.ts'
import type { Translate } from '../../texts/language.tsx'
import { relationLabelText } from '../display/texts.ts'

export interface ChangeChoice {
  action: ProposalDecision['action']
  edited?: string
  /** Null is somebody new. */
  chosenEntityId?: string | null
}

export function isPending({ decision }: ProposalChange): boolean {
  return decision === 'pending'
}

/** It asks which person a name means, so it is never accepted in bulk. */
export function isIdentityChange({ action }: ProposalChange): boolean {
  return action === 'resolve_identity'
}

/** `choices` are by change id; those for changes that are already decided are dropped. */
export function buildProposalDecisions(
  proposal: MemoryProposal,
  choices: Record<string, ChangeChoice>,
): DecisionRequest {
  const decisions = proposal.changes.filter(isPending).flatMap(change => {
    const choice = choices[change.changeId]
    return choice ? decisionFor(change, choice) : []
  })
  return { proposalId: proposal.id, decisions }
}

/** The sentence of an item, and the word for a relation. Null where the user's words would go nowhere. */
export function proposalEditText({ action, item, relation }: ProposalChange, t: Translate): string | null {
  if (item) return item.statement
  return relation && action === 'create_relation' ? relationLabelText({ label: null, ...relation }, t) : null
}

function decisionFor(
  change: ProposalChange,
  { action, edited = '', chosenEntityId }: ChangeChoice,
): ProposalDecision {
  const { changeId, item, relation } = change
  const decision = {
    changeId,
    action,
    ...(isIdentityChange(change) && chosenEntityId !== undefined && { chosenEntityId }),
  }
  if (action !== 'edit') return decision
  const text = edited.trim()
  if (item) return { ...decision, editedItem: { ...item, statement: text || item.statement } }
  if (relation) return { ...decision, editedRelation: { ...relation, label: text || relation.label || null } }
  return { ...decision, action: 'accept' }
}
