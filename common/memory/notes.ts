import type { MemoryProposal } from './proposals.ts'
import type { EntityNote, MemoryItem } from './records.ts'

export type NoteSource = 'typed' | 'dictation' | 'voice' | 'meeting' | 'memory'

export interface NoteSummary {
  id: string
  title: string | null
  displayTitle: string
  preview: string
  projectId: string | null
  entityId: string | null
  pinned: boolean
  source: NoteSource
  createdAt: string
  updatedAt: string
  chars: number
  openTasks: number
}

export type NoteSuggestionChip = {
  id: string
  label: string
  status: 'pending' | 'accepted' | 'dismissed'
} & (
  | { kind: 'title'; value: { title: string } }
  | { kind: 'project'; value: { projectId: string; name: string } }
  | { kind: 'person'; value: { entityId: string; name: string; text: string | null } }
  | { kind: 'meeting'; value: { meetingId: string; title: string; date: string } }
  | {
      kind: 'task'
      value: { text: string; ownerId: string | null; ownerName: string | null; due: string | null }
    }
  | { kind: 'tag'; value: { tag: string } }
)

export interface NoteDetail extends NoteSummary {
  markdown: string
  deletedMeetingIds: string[]
  /** Mentioned contacts that were merged into another, each with the id of that one. */
  mergedEntityIds: Array<[id: string, into: string]>
  backlinks: NoteSummary[]
  proposalId: string | null
  proposalStatus: string | null
  suggestions: NoteSuggestionChip[]
}

export interface NoteTask {
  noteId: string
  noteTitle: string
  noteUpdatedAt: string
  /** Counted from 0. */
  line: number
  done: boolean
  text: string
  ownerId: string | null
  ownerLabel: string | null
  due: string | null
  meetingIds: string[]
}

export interface MeetingActionItem {
  meetingId: string
  meetingTitle: string
  meetingDate: string
  bulletId: string
  text: string
  owner: string | null
  /** The promise that the memory learned from the same line; it tells whether this is done. */
  item: MemoryItem | null
}

export interface NoteFilter {
  /** Null: the notes without a project. */
  projectId?: string | null
  pinnedOnly?: boolean
  entityId?: string
  limit?: number
}

/** Tells which of several texts from the same editor is the newest, whatever the clock says. */
export interface NoteEdit {
  session: string
  number: number
  /** Read from the page's storage at a start, where an older text may have outlasted a newer one. */
  restored?: boolean
}

export interface NoteSaveRequest
  extends Partial<Pick<NoteSummary, 'id' | 'title' | 'projectId' | 'pinned' | 'entityId' | 'source'>> {
  markdown: string
  baseUpdatedAt?: string | null
  edit?: NoteEdit
  /** Who wrote it: a save that arrives after a change of account is refused. */
  userId?: string
}

export interface SubmitNoteRequest {
  noteId?: string
  entityId?: string | null
  text: string
}

export interface SubmittedNote {
  note: EntityNote
  proposal: MemoryProposal | null
  /** The language model failed. It is asked again later, and what it proposes then waits for review. */
  unread: boolean
}
