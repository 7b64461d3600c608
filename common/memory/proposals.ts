import type { Epistemic, EvidenceRef, ItemKind, MemoryItem, MemoryRelation, RelationType } from './records.ts'
import type { PersonCandidate } from './search.ts'

export type ProposalSource = 'meeting' | 'note' | 'identity' | 'project_link' | 'note_suggestion'
export type ProposalStatus =
  'pending' | 'partial' | 'accepted' | 'rejected' | 'suggested' | 'expired' | 'decided'
export type ProposalAction =
  | 'create_item'
  | 'supersede_item'
  | 'complete_item'
  | 'create_relation'
  | 'end_relation'
  | 'create_entity'
  | 'resolve_identity'
  | 'link_meeting_project'
type ChangeDecision = 'pending' | 'accepted' | 'edited' | 'rejected'
export type EntityKind = 'person' | 'org' | 'project'

/** A statement that isn't stored yet. Its subject is an id, or the name of somebody new. */
export interface ProposedItem {
  kind: ItemKind
  epistemic: Epistemic
  subjectId?: string | null
  subjectName?: string
  /** What the name stands for, as far as its meeting told. Older versions didn't store it. */
  subjectKind?: EntityKind
  predicate?: string
  statement: string
  objectText?: string | null
  objectEntityId?: string | null
  contextProjectId?: string | null
  contextOrgId?: string | null
  validFrom?: string | null
  validTo?: string | null
  ownerId?: string | null
  counterpartyId?: string | null
  dueDate?: string | null
  confidence?: number
}

/** A relation that isn't stored yet. Its target is an id, or the name of something new. */
export interface ProposedRelation {
  contextId?: string | null
  fromId: string
  toId?: string | null
  toName?: string
  toKind?: EntityKind
  type: RelationType
  label?: string | null
  role?: string | null
  validFrom?: string | null
  validTo?: string | null
}

/** Stored as compact JSON that queries search by substring, so the key names are part of the format. */
export interface ProposalChange {
  changeId: string
  action: ProposalAction
  summary: string
  reason: string
  consequential: boolean
  ambiguous: boolean
  item?: ProposedItem
  relation?: ProposedRelation
  /** `formerName`: it exists already, and was renamed. */
  entity?: { kind: EntityKind; name: string; formerName?: string }
  targetItemId?: string
  /** What took the target's place, when it is stored already; `item` is only a copy then. */
  byItemId?: string
  targetRelationId?: string
  meetingId?: string
  projectId?: string
  candidateIds?: string[]
  candidates?: PersonCandidate[]
  evidence: EvidenceRef[]
  decision: ChangeDecision
}

export interface MemoryProposal {
  id: string
  source: ProposalSource
  sourceRef: string | null
  status: ProposalStatus
  title: string
  createdAt: string
  decidedAt: string | null
  originalText: string | null
  entityId: string | null
  changes: ProposalChange[]
}

export interface ProposalDecision {
  changeId: string
  action: 'accept' | 'edit' | 'reject'
  editedItem?: ProposedItem
  editedRelation?: ProposedRelation
  /** Null answers "which one?" with "somebody new". */
  chosenEntityId?: string | null
}

export interface ProposalFilter {
  status?: ProposalStatus
  entityId?: string
  limit?: number
}

export interface DecisionRequest {
  proposalId: string
  decisions: ProposalDecision[]
}

export interface DecisionResult {
  proposal: MemoryProposal
  appliedItems: MemoryItem[]
  appliedRelations: MemoryRelation[]
  createdEntityIds: string[]
  /** Takes back what was rejected. */
  undoToken: string | null
}
