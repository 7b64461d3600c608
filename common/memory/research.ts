/*
 * Describes a research task from the request that starts it to its answer, with progress, cost and
 * sources. A start request borrows its main fields from the task, so a changed type there changes
 * the request too.
 */
import type { LookupCost } from './lookup.ts'
import type { Citation, SearchCoverage, SearchStatus, TimeRange } from './search.ts'

export type ResearchOrigin = 'home' | 'meeting_chat' | 'live_chat'
export type ResearchStatus =
  | 'queued'
  | 'planning'
  | 'searching'
  | 'reading'
  | 'writing'
  | 'done'
  | 'failed'
  | 'cancelled'
  | 'interrupted'

export interface ResearchProgress {
  /**
   * Has the same type as the task's `status`, but nothing in the types makes the two agree.
   */
  step: ResearchStatus
  meetingsSearched: number
  meetingsTotal: number
  meetingsRead: number
  passagesFound: number
}

export interface ResearchCost extends LookupCost {
  aiUses: number
}

export interface ResearchTask {
  id: string
  question: string
  title: string
  origin: ResearchOrigin
  originMeetingId: string | null
  originRequestId: string | null
  parentTaskId: string | null
  status: ResearchStatus
  progress: ResearchProgress
  createdAt: string
  startedAt: string | null
  finishedAt: string | null
  answer: string | null
  citations: Citation[]
  /**
   * Null is allowed here whatever `status` says, as for `answer` and `resultStatus`: check for it
   * even when the task is done.
   */
  coverage: SearchCoverage | null
  resultStatus: SearchStatus | null
  cost: ResearchCost
  error: string | null
  pinned: boolean
  /** It mentioned somebody who was later deleted for good. */
  redacted: boolean
}

/**
 * Only `question` and `origin` are required; the other fields taken from the task may be left out
 * or null.
 */
export interface ResearchStartRequest
  extends Pick<ResearchTask, 'question' | 'origin'>,
    Partial<Pick<ResearchTask, 'originMeetingId' | 'originRequestId' | 'parentTaskId'>> {
  originMeetingTitle?: string | null
  originMeetingDate?: string | null
  /** What was said so far in a meeting that is still being recorded: "[12:05] Anna: words". Never stored. */
  originLines?: string[]
  entityIds?: string[]
  projectIds?: string[]
  timeRange?: TimeRange | null
}
