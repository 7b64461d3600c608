/** The memory as the contact, project and home screens show it. */
import type { EntityKind, MemoryProposal } from './proposals.ts'
import type {
  EntityNote,
  EvidenceRef,
  MemoryAuditEntry,
  MemoryItem,
  MemoryOrigin,
  MemoryRelation,
} from './records.ts'
import type { ResearchTask } from './research.ts'
import type { MemoryStatus } from './status.ts'

/**
 * Every field is optional, so an empty object is a valid filter, and the code that applies it
 * decides what a missing flag means.
 */
export interface EntityFilter {
  kind?: EntityKind
  includeArchived?: boolean
  includeSelf?: boolean
  query?: string
  limit?: number
}

/**
 * EntityDetail picks five of these fields and ProjectDetail three, so a change to id, name or
 * aliases reaches all three types.
 */
export interface EntityOverview {
  id: string
  /** Tools are shown as people. */
  kind: EntityKind
  name: string
  aliases: string[]
  subtitle: string | null
  relationSummary: string | null
  meetingCount: number
  lastMeetingAt: string | null
  openCommitments: number
  pendingProposals: number
  archived: boolean
}

/**
 * Used by the details of both contacts and projects; a field added for one is required of the
 * other too.
 */
export interface EntityMeeting {
  meetingId: string
  title: string
  date: string
  /** False: only mentioned. */
  attended: boolean
  gist: string | null
  projectIds: string[]
}

export interface RelatedEntity {
  id: string
  name: string
  kind: EntityKind
  reason: string
  sharedMeetings: number
  strength: number
}

export interface EntityProject {
  id: string
  name: string
  role: string | null
  status: string | null
  lastActivityAt: string | null
}

/**
 * "current" is a value of its own beside the two dates. The type doesn't keep them in step, so
 * whoever builds an entry must.
 */
export interface EmploymentEntry {
  relationId: string
  orgId: string
  orgName: string
  role: string | null
  validFrom: string | null
  validTo: string | null
  current: boolean
  origin: MemoryOrigin
}

/**
 * Only the other side carries a name and a role; the entity itself is given by its id alone.
 */
export interface DuplicatePair {
  entityId: string
  otherId: string
  otherName: string
  /** Tells namesakes apart: "CTO, NewCo". */
  otherRole: string | null
  confidence: number
  reasons: string[]
}

/**
 * pendingProposals is the list of proposals here, while in EntityOverview it is their number. That
 * field therefore can't be picked from the overview.
 */
export interface EntityDetail extends Pick<EntityOverview, 'id' | 'kind' | 'name' | 'aliases' | 'archived'> {
  summary: string | null
  summaryUpdatedAt: string | null
  /** One is about to be written. */
  isSummaryQueued: boolean
  relations: MemoryRelation[]
  employment: EmploymentEntry[]
  projects: EntityProject[]
  commitments: MemoryItem[]
  items: MemoryItem[]
  history: MemoryItem[]
  /** What the user can still take back. */
  changes: MemoryAuditEntry[]
  notes: EntityNote[]
  meetings: EntityMeeting[]
  related: RelatedEntity[]
  pendingProposals: MemoryProposal[]
  duplicateCandidates: DuplicatePair[]
}

/**
 * The optional ids aren't tied to "kind" by the type: an "item" event without an itemId still
 * compiles, so test an id before using it.
 */
export interface TimelineEvent {
  /** A date or a time. */
  at: string
  kind: 'meeting' | 'item' | 'commitment_due' | 'relation_start' | 'relation_end' | 'note' | 'user_edit'
  title: string
  detail: string | null
  meetingId?: string
  itemId?: string
  relationId?: string
  noteId?: string
  evidence?: EvidenceRef
  /** While it can be taken back. */
  undoToken?: string | null
}

export interface TimelineRequest {
  entityId: string
  cursor?: string | null
  limit?: number
}

/**
 * nextCursor has a type that the cursor of a TimelineRequest accepts, null included, so it can be
 * handed on without conversion.
 */
export interface TimelinePage {
  events: TimelineEvent[]
  nextCursor: string | null
}

/**
 * Ids and names of the organisations are two separate lists here; ProjectDetail keeps each pair in
 * one object.
 */
export interface ProjectOverview {
  id: string
  name: string
  status: string | null
  orgIds: string[]
  orgNames: string[]
  peopleCount: number
  meetingCount: number
  lastActivityAt: string | null
  openQuestions: number
  openCommitments: number
  pendingProposals: number
}

export interface ProjectPerson {
  entityId: string
  name: string
  role: string | null
  orgName: string | null
  active: boolean
}

/**
 * Two names change their type against ProjectOverview: "status" is a whole memory item instead of
 * a string, and pendingProposals a list instead of a number.
 */
export interface ProjectDetail extends Pick<EntityOverview, 'id' | 'name' | 'aliases'> {
  summary: string | null
  status: MemoryItem | null
  objectives: MemoryItem[]
  people: ProjectPerson[]
  /**
   * The role is null by type, which gives an organisation the same entityId, name and role fields
   * as a ProjectPerson, so one piece of code can read those of both.
   */
  orgs: Array<{ entityId: string; name: string; role: null }>
  decisions: MemoryItem[]
  openQuestions: MemoryItem[]
  commitments: MemoryItem[]
  deadlines: MemoryItem[]
  prices: MemoryItem[]
  recentChanges: MemoryAuditEntry[]
  meetings: EntityMeeting[]
  pendingProposals: MemoryProposal[]
}

export interface MeetingProjectLink {
  projectId: string
  name: string
  status: 'active' | 'pending'
  score: number
  origin: 'auto' | 'user'
}

interface HubCommitment extends MemoryItem {
  /** The project, contact or else the user's own page, which lists it. */
  pageId: string
}

/**
 * "total" is kept apart from "top", so that a short list can stand beside the full number. Take
 * counts from "total", not from the length of "top".
 */
export interface MemoryHub {
  awaitingConfirmation: { total: number; top: MemoryProposal[] }
  commitments: { total: number; top: HubCommitment[] }
  recentProjectChanges: MemoryAuditEntry[]
  recentPeople: EntityOverview[]
  activeProjects: ProjectOverview[]
  recentResearch: ResearchTask[]
  memoryStatus: MemoryStatus
}
