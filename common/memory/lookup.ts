/** A question of a meeting's chat that has to be looked up in earlier meetings. */
export interface LookupRequest {
  /** The chat request that the lookup belongs to. */
  requestId: string
  meetingId: string
  question: string
  /** The quick answer that is already shown; may be empty. */
  instantAnswer: string
  recentLines: string[]
  /** The current meeting as lines "[clock] speaker: text"; may be empty. */
  currentLines: string[]
  participantEntityIds: string[]
  /** The passages of earlier meetings that the quick answer had. */
  hints: LookupPassage[]
}

export interface LookupPassage {
  meetingId: string
  title: string
  date: string
  startSec: number
  text: string
}

export interface LookupSource {
  /** "M3": the meeting's name within one lookup. */
  ref: string
  meetingId: string
  title: string
  date: string
  atSec: number | null
  /** The transcript lines around `atSec`. */
  quote?: string
}

export interface LookupCost {
  calls: number
  inputTokens: number
  outputTokens: number
  usd: number
}

/** The whole state of a lookup; each update replaces the one before. */
export interface LookupUpdate {
  lookupId: string
  requestId: string
  meetingId: string
  status: 'running' | 'done' | 'failed' | 'cancelled'
  /** "start", or "meetings:", "search:" or "read:" with what is looked at. */
  step: string | null
  /** Null also when the lookup is done and has nothing to add. */
  answer: string | null
  sources: LookupSource[]
  error: string | null
  cost: LookupCost
}
