import { formatClock } from './clock.ts'
import type { VaultAskRequest } from './home-chat.ts'
import type { MeetingSpeaker } from './meeting.ts'
import { speakerLabels } from './speakers/speaker-labels.ts'

export interface ContextLine {
  speaker_id: number
  text: string
  start: number
}

/** A question that was asked aloud in the meeting, and what somebody else said next. */
export interface EarlierQuestion {
  by: number
  q: string
  answer: { by: number; text: string } | null
}

/** What the model gets to see of a meeting. */
export interface MeetingChatContext {
  meetingId?: string
  title: string
  date: string
  /** In a live meeting, the seconds so far. */
  duration_seconds: number
  speakers: MeetingSpeaker[]
  /** Final, non-empty lines. The citation [n] means the n-th of them, counted from 1. */
  utterances: ContextLine[]
  livePartial?: ContextLine[]
  resolvedParticipants?: Array<{ speakerId: number; label: string; action: string; entityId?: string }>
  summary: string | null
  live: boolean
  /** Only for suggestions. */
  askedEarlier?: EarlierQuestion[]
  /** Background on the people; added by the main process. */
  participantContext?: string
}

export interface ChatAskRequest extends VaultAskRequest {
  /** One that starts with "notes-" marks a background request. */
  requestId: string
  context: MeetingChatContext
  purpose?: 'interactive' | 'background'
  activeProjectId?: string
  maxTokens?: number
}

export function contextLine({ speaker_id, text, start }: ContextLine): ContextLine {
  return { speaker_id, text, start }
}

const MAX_LINES = 4000

/** The newest lines as text: "[12:05] Anna: words". */
export function transcriptLines({
  speakers,
  utterances,
}: Pick<MeetingChatContext, 'speakers' | 'utterances'>): string[] {
  const labelOf = speakerLabels(speakers)
  return utterances
    .slice(-MAX_LINES)
    .map(
      ({ speaker_id, start, text }) => `[${formatClock(Math.max(0, start))}] ${labelOf(speaker_id)}: ${text}`,
    )
}

/** The people whom the live roster linked to a contact. */
export function linkedParticipantIds({ resolvedParticipants = [] }: MeetingChatContext): string[] {
  return resolvedParticipants.flatMap(({ action, entityId }) =>
    action === 'link' && entityId ? entityId : [],
  )
}
