import type { TimeRange } from '../questions/time-phrases.ts'
import type { MemoryItem } from './records.ts'

export type QueryIntent =
  | 'first_time'
  | 'change_over_time'
  | 'commitments'
  | 'objections'
  | 'decisions'
  | 'price'
  | 'summary'
  | 'quote'
  | 'last_time'
  | 'who'
  | 'lookup'

export type NameVerdict = 'none' | 'unique' | 'ambiguous'

/** Somebody whom a name may mean. */
export interface PersonCandidate {
  entityId: string
  name: string
  disambiguator: string | null
  lastMetAt: string | null
  sharedMeetings: number
  /** How many of the other people in question they have been in a meeting with. */
  coAttendeeOverlap: number
  /** 0 to 1; null without a known voice. */
  voiceScore: number | null
  score: number
}

interface ResolvedName {
  name: string
  status: NameVerdict
  candidates: PersonCandidate[]
}

export interface QueryEntity extends ResolvedName {
  ids: string[]
  /** The candidates that a preference ruled out. */
  setAside?: PersonCandidate[]
}

export interface SearchRequest {
  query: string
  phrases?: string[]
  intent?: QueryIntent
  limit?: number
  /** Left out: the question's own date phrase. Null: no limit. */
  timeRange?: TimeRange | null
  entityIds?: string[]
  projectIds?: string[]
  preferEntityIds?: string[]
  meetingIds?: string[]
  excludeMeetingId?: string | null
  includeItems?: boolean
}

export type SearchSignal = 'phrase' | 'bm25' | 'semantic' | 'entity' | 'speaker' | 'project' | 'date' | 'item'

export interface Passage {
  key: string
  meetingId: string
  meetingTitle: string
  meetingDate: string
  utteranceId: string
  endUtteranceId: string
  startSec: number
  endSec: number
  speakerLabels: string[]
  speakerEntityIds: string[]
  text: string
  /** All lines of a meeting that was opened; its "text" may hold only parts. */
  transcript?: string
  score: number
  signals: SearchSignal[]
  projectIds: string[]
}

export interface SearchCoverage {
  totalMeetings: number
  meetingsInScope: number
  indexedInScope: number
  embeddedInScope: number
  excludedMeetings: number
  droppedForBudget: number
  semantic: 'off' | 'partial' | 'complete'
  /** What research found but couldn't read, and the code of the failure. */
  unread?: { passages: number; reason: string }
}

/** "incomplete": nothing was found, but the search couldn't look everywhere. */
export type SearchStatus = 'found' | 'nothing_found' | 'incomplete'

/** What pages get of a search. */
export interface SearchAnswer {
  status: SearchStatus
  passages: Passage[]
  items: MemoryItem[]
  coverage: SearchCoverage
  resolvedEntities: ResolvedName[]
  timeRange: TimeRange | null
  tookMs: number
}

export interface SearchResult extends SearchAnswer {
  passageRids: number[]
  queryEntities: QueryEntity[]
  intent: QueryIntent
  softRange: TimeRange | null
  evidenceHits: number
}

export type { Citation } from '../answers/citations.ts'
export type { TimeRange }

export interface NoteCitation {
  key: string
  noteId: string
  title: string
  quote: string
}
