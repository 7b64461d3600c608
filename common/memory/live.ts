import type { MemoryItem } from './records.ts'
import type { NameVerdict, Passage, PersonCandidate } from './search.ts'

export interface SpeakerQuestion {
  name: string
  meetingId?: string | null
  speakerId?: number
  /** Who already sits in the meeting. */
  linkedEntityIds?: string[]
}

/** Whom a name that the user gave a speaker may mean. */
export interface SpeakerResolution {
  status: NameVerdict
  candidates: PersonCandidate[]
  /** The user deleted a contact of this name then. */
  deletedNameAt: string | null
}

export interface SpeakerLink {
  meetingId: string
  speakerId: number
  /** Null takes the link away. */
  entityId?: string | null
  label: string
  createIfMissing?: boolean
  /** The user said that this is none of those who have the name. */
  somebodyNew?: boolean
  live?: boolean
}

export interface SpeakerLinkResult {
  entityId: string | null
  label: string
  resolvedItems: number
}

export interface BriefingRequest {
  meetingId: string
  participants: Array<{ speakerId: number; entityId: string | null }>
  recentText: string
  depth?: 'brief' | 'more'
  pinnedProjectId?: string | null
}

export interface BriefingParticipant {
  speakerId: number
  entityId: string
  name: string
  identityLine: string | null
  howYouKnow: string | null
  changes: string[]
  sharedProjects: Array<{ id: string; name: string; relevant: boolean }>
  openCommitments: MemoryItem[]
  unresolved: MemoryItem[]
  relevantItems: MemoryItem[]
  lastDiscussions: Array<{ meetingId: string; title: string; date: string; gist: string | null }>
  connectedParticipants: Array<{ entityId: string; name: string; reason: string }>
}

export interface ProjectGuess {
  projectId: string
  name: string
  score: number
  reasons: string[]
}

export interface MeetingBriefing {
  meetingId: string
  participants: BriefingParticipant[]
  projectGuesses: ProjectGuess[]
  activeProjectId: string | null
  relatedHistory: Passage[]
  promptBlock: string
  promptTokens: number
  ambiguousNames: Array<{ name: string; candidates: PersonCandidate[] }>
  generatedAt: string
}
