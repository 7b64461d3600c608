import type {
  DeletionPreview,
  DeletionRequest,
  DeletionResult,
  ItemPatch,
  MeetingProjectChange,
  MergeRequest,
  MergeResult,
  NewProject,
  RetractReason,
  Undoable,
} from '../common/memory/edits.ts'
import type {
  BriefingRequest,
  MeetingBriefing,
  SpeakerLink,
  SpeakerLinkResult,
  SpeakerQuestion,
  SpeakerResolution,
} from '../common/memory/live.ts'
import type {
  MeetingActionItem,
  NoteDetail,
  NoteFilter,
  NoteSaveRequest,
  NoteSummary,
  NoteTask,
  SubmitNoteRequest,
  SubmittedNote,
} from '../common/memory/notes.ts'
import type {
  DecisionRequest,
  DecisionResult,
  MemoryProposal,
  ProposalFilter,
  ProposedItem,
  ProposedRelation,
} from '../common/memory/proposals.ts'
import type { MemoryItem, MemoryRelation, RelationLabel, RelationType } from '../common/memory/records.ts'
import type { SearchAnswer, SearchRequest } from '../common/memory/search.ts'
import type {
  MemoryChangedEvent,
  MemoryExportResult,
  MemoryServiceSettings,
  MemoryStatus,
  MemorySyncStatus,
  MemoryUsageReport,
  RebuildEstimate,
  RebuildRequest,
} from '../common/memory/status.ts'
import type {
  DuplicatePair,
  EntityDetail,
  EntityFilter,
  EntityOverview,
  MeetingProjectLink,
  MemoryHub,
  ProjectDetail,
  ProjectOverview,
  TimelinePage,
  TimelineRequest,
} from '../common/memory/views.ts'
import type { NoteListUpdate } from '../common/notes/note-list-update.ts'
import { listener, request } from './contract.ts'

/**
 * A failure's `error` is a code, never a text for the user: "signed-out", "not-ready", "account-changed" or the
 * operation's own, such as "item-not-found".
 */
export const memory = {
  status: request<[], MemoryStatus>(),
  hub: request<[], MemoryHub>(),
  search: request<[SearchRequest], SearchAnswer>(),
  listEntities: request<[filter?: EntityFilter], EntityOverview[]>(),
  entity: request<[entityId: string], EntityDetail | null>(),
  timeline: request<[TimelineRequest], TimelinePage>(),
  createItem: request<[{ item: ProposedItem }], MemoryItem>(),
  updateItem: request<[{ id: string; patch: ItemPatch }], MemoryItem & Undoable>(),
  retractItem: request<[{ id: string; reason: RetractReason }], MemoryItem & Undoable>(),
  deleteItem: request<[itemId: string], Undoable>(),
  setRelation: request<[{ id?: string; relation: ProposedRelation }], MemoryRelation>(),
  endRelation: request<[{ id: string; validTo?: string | null }], MemoryRelation & Undoable>(),
  deleteRelation: request<[relationId: string], Undoable>(),
  listLabels: request<[], RelationLabel[]>(),
  saveLabel: request<[{ type: RelationType; label: string }], RelationLabel>(),
  submitNote: request<[SubmitNoteRequest], SubmittedNote>(),
  deleteNote: request<[noteId: string], Undoable>(),
  listProposals: request<[filter?: ProposalFilter], MemoryProposal[]>(),
  decideProposal: request<[DecisionRequest], DecisionResult>(),
  duplicates: request<[entityId?: string], DuplicatePair[]>(),
  merge: request<[MergeRequest], MergeResult>(),
  unmerge: request<[Undoable], boolean>(),
  resolveSpeaker: request<[SpeakerQuestion], SpeakerResolution>(),
  linkSpeaker: request<[SpeakerLink], SpeakerLinkResult>(),
  liveContext: request<[BriefingRequest], MeetingBriefing>(),
  deletionPreview: request<[entityId: string], DeletionPreview>(),
  deleteEntity: request<[DeletionRequest], DeletionResult>(),
  restoreEntity: request<[entityId: string], boolean>(),
  undo: request<[Undoable], boolean>(),
  listProjects: request<[], ProjectOverview[]>(),
  project: request<[projectId: string], ProjectDetail | null>(),
  meetingProjects: request<[meetingId: string], MeetingProjectLink[]>(),
  createProject: request<[NewProject], ProjectOverview>(),
  setMeetingProject: request<[MeetingProjectChange], boolean>(),
  rebuild: request<[request?: RebuildRequest], RebuildEstimate>(),
  getSettings: request<[], MemoryServiceSettings>(),
  setSettings: request<[patch?: Partial<MemoryServiceSettings>], MemoryServiceSettings>(),
  exportAll: request<[], MemoryExportResult>('memory:export'),
  usage: request<[sinceIso?: string], MemoryUsageReport>(),
  syncStatus: request<[], MemorySyncStatus | null>(),
  syncNow: request<[], MemorySyncStatus | null>(),
  notesList: request<[filter?: NoteFilter], NoteSummary[]>(),
  notesListUpdate: request<[request: { filter: NoteFilter; knownVersions: string[] }], NoteListUpdate>(),
  noteGet: request<[noteId: string], NoteDetail>(),
  noteSave: request<[NoteSaveRequest], NoteDetail>(),
  notesSearch: request<[{ query: string; limit?: number }], NoteSummary[]>(),
  notesBacklinks: request<[target?: { meetingId?: string; entityId?: string }], NoteSummary[]>(),
  notesTasks: request<[], NoteTask[]>(),
  noteSetTask: request<[{ noteId: string; line: number; done: boolean }], NoteDetail>(),
  noteSuggestionDecide: request<[{ noteId: string; chipId: string; accept: boolean }], NoteDetail>(),
  /** Of the newest meetings, or of one. */
  meetingActions: request<[meetingId?: string], MeetingActionItem[]>(),
  /** Which of these tasks from the meeting's summary are settled by now. */
  settledTasks: request<[{ meetingId: string; tasks: string[] }], string[]>(),
  onStatus: listener<MemoryStatus, 'memory:statusChanged'>('memory:statusChanged'),
  onChanged: listener<MemoryChangedEvent>(),
}
