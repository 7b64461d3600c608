/** What the memory keeps: statements, relations between entities, and the quotes that they rest on. */
import type { ProposedItem, ProposedRelation } from './proposals.ts'

export const ITEM_KINDS = [
  'fact',
  'decision',
  'commitment',
  'preference',
  'open_question',
  'objection',
  'price',
  'event',
  'goal',
  'status',
] as const
export type ItemKind = (typeof ITEM_KINDS)[number]

export const EPISTEMICS = ['fact', 'assumption', 'prediction', 'suggestion', 'opinion'] as const
export type Epistemic = (typeof EPISTEMICS)[number]

export const RELATION_TYPES = [
  'works_at',
  'client_of',
  'partner_of',
  'investor_in',
  'friend_of',
  'colleague_of',
  'reports_to',
  'member_of',
  'owner_of',
  'introduced_by',
  'family_of',
  'knows',
] as const
export type RelationType = (typeof RELATION_TYPES)[number] | 'custom'

export type MemoryOrigin = 'user_stated' | 'ai_inferred' | 'imported'
export type ItemStatus = 'active' | 'pending' | 'completed' | 'cancelled' | 'retracted' | 'superseded'
export type RelationStatus = 'active' | 'ended' | 'pending' | 'superseded'
/** Derived whenever an item is read, never stored. */
export type CommitmentState = 'open' | 'overdue' | 'likely_done' | 'done' | 'cancelled'
export type MemoryLanguage = 'en' | 'ja'

export interface EvidenceRef {
  meetingId: string | null
  meetingTitle?: string
  meetingDate?: string
  utteranceId: string | null
  startSec: number | null
  endSec: number | null
  speakerId: number | null
  speakerLabel: string | null
  speakerEntityId: string | null
  quote: string
  noteId?: string | null
  /** The quote was found word for word in its source. */
  verified: boolean
  /** Copied from the identity store, which kept no quotes. */
  legacy?: boolean
}

export interface MemoryItem extends Required<Omit<ProposedItem, 'subjectKind'>> {
  id: string
  origin: MemoryOrigin
  status: ItemStatus
  subjectId: string
  observedAt: string
  supersededBy: string | null
  supersedes: string | null
  conflictGroup: string | null
  /** Stated or confirmed by the user: nothing automatic overrides or removes it. */
  sticky: boolean
  ownerName: string | null
  counterpartyName: string | null
  commitmentState: CommitmentState | null
  /** Oldest first. */
  evidence: EvidenceRef[]
  createdAt: string
  updatedAt: string
}

export interface MemoryRelation extends Required<Omit<ProposedRelation, 'toKind'>> {
  id: string
  fromName: string
  toId: string
  contextName: string | null
  status: RelationStatus
  origin: MemoryOrigin
  sticky: boolean
  confidence: number
  evidence: EvidenceRef[]
  updatedAt: string
}

export interface RelationLabel {
  id: string
  type: RelationType
  label: string
  builtIn: boolean
}

export interface EntityNote {
  id: string
  entityId: string | null
  text: string
  createdAt: string
  updatedAt: string
  proposalId: string | null
  proposalStatus: string | null
}

export interface MemoryAuditEntry {
  id: string
  at: string
  actor: string
  /** What was done: "create_item", "complete_item". */
  op: string
  summary: string
  targetType: string
  targetId: string
  /** Null once undone, and for a change that can't be undone. */
  undoToken: string | null
}
