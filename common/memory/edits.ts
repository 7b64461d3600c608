/** The user's corrections of the memory: requests and their results. */
import type { MemoryItem } from './records.ts'

export type ItemPatch = Partial<
  Omit<
    MemoryItem,
    | 'id'
    | 'origin'
    | 'sticky'
    | 'subjectName'
    | 'ownerName'
    | 'counterpartyName'
    | 'commitmentState'
    | 'evidence'
    | 'createdAt'
    | 'updatedAt'
  > & { proposalId: string | null }
>

/** "wrong": it was never true and isn't learned again. "outdated": it no longer holds. */
export type RetractReason = 'wrong' | 'outdated'

export interface Undoable {
  undoToken: string
}

export interface MergeRequest {
  intoId: string
  fromId: string
}

export interface MergeResult extends Undoable {
  intoId: string
  movedItems: number
  movedRelations: number
}

export const DELETION_SCOPES = [
  'remove_from_vault',
  'unlink_meetings',
  'delete_ai_memories',
  'permanent',
] as const
export type DeletionScope = (typeof DELETION_SCOPES)[number]

export interface DeletionPreview {
  entityId: string
  name: string
  meetings: number
  aiItems: number
  userItems: number
  relations: number
  notes: number
  researchTasksMentioning: number
  conversationsMentioning: number
  transcriptsKept: true
}

export interface DeletionRequest {
  entityId: string
  scope: DeletionScope
  /** The meetings to unlink; none means all. */
  meetingIds?: string[]
  /** The name as the user typed it, to delete permanently. */
  confirmName?: string
}

export interface DeletionResult {
  scope: DeletionScope
  removedItems: number
  removedRelations: number
  removedNotes: number
  unlinkedMeetings: number
  undoToken: string | null
}

export interface NewProject {
  name: string
  aliases?: string[]
  memberIds?: string[]
  orgIds?: string[]
  objective?: string
}

export interface MeetingProjectChange {
  meetingId: string
  projectId: string
  linked: boolean
}
