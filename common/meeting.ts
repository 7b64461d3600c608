import type { AnswerExtras } from './memory/answer-extras.ts'
import type { LookupSource } from './memory/lookup.ts'
import type { ResearchStatus } from './memory/research.ts'
import type { Citation, SearchCoverage, SearchStatus } from './memory/search.ts'

/** The records of a meeting that files, pages and services exchange. Times inside a transcript are seconds
 * from the start of the recording, fractional; dates are ISO 8601 in UTC. */

export interface TranscriptWord {
  word: string
  punctuated_word: string
  start: number
  end: number
  confidence: number
  speaker: number
  language: string
  /** A space goes before the word; false joins it to the previous one, as in Japanese. */
  sp: boolean
}

/** One transcript line. A final line replaces the interim one of the same id. */
export interface Utterance {
  id: string
  speaker_id: number
  /** 0 is the user's microphone, 1 everything else. */
  channel: number
  text: string
  start: number
  end: number
  language: string
  confidence: number
  is_final: boolean
  words: TranscriptWord[]
  translation?: string
  /** So many seconds before this line nobody wrote down, because live text was interrupted. */
  gapBefore?: number
  /** The same between the meeting's last line and its end. */
  gapAfter?: number
  /** The user corrected the text or the speaker by hand. */
  textEdited?: boolean
  speakerEdited?: boolean
  /** A rough recogniser wrote the text, because there was no key for a real speech service. */
  isStandIn?: boolean
}

export interface MeetingSpeaker {
  /** 0 is the user, unless everybody sat in one room. */
  id: number
  label: string
  /** The linked person; "person:self" is the user. */
  entityId?: string
  /** Names that a known voice suggests; never applied by themselves. */
  voiceHint?: string[]
  embedding?: number[]
}

/** A line as files keep it: without the id and marks of a running meeting; from elsewhere it may have more. */
export type StoredLine = Partial<Utterance> & Pick<Utterance, 'speaker_id' | 'text' | 'start' | 'end'>

/** "transcript.json" of a meeting folder. */
export interface TranscriptFile {
  meeting_id: string
  date: string
  duration_seconds: number
  languages_detected: string[]
  speakers: MeetingSpeaker[]
  utterances: StoredLine[]
}

/**
 * When each part of a meeting was changed last, newest first, in milliseconds: "title", "details", "lines",
 * "speaker:0", "summary", "notes", "chat". "*" stands for every part that isn't named.
 */
export type PartVersions = Record<string, number[]>

/** The account in whose list a meeting is. Its address still finds it once the account had to be made anew. */
export interface MeetingOwner {
  /** Null for whoever wasn't signed in. */
  user_id: string | null
  email?: string
}

/** "metadata.json" of a meeting folder. */
export interface MeetingMetadata {
  meeting_id: string
  owner?: MeetingOwner
  title: string
  title_source?: 'auto' | 'user'
  date: string
  duration_seconds: number
  languages_detected: string[]
  speakers: MeetingSpeaker[]
  expected_speakers?: number
  in_person?: boolean
  video_duration_seconds?: number
  /** "uploaded" for an imported file. */
  origin?: string
  source?: 'desktop' | 'mobile'
  created_at?: string
  audio_url?: string
  /** The meeting's 32-byte content key in base64url. */
  content_key?: string
  synced_at?: string
  part_versions?: PartVersions
  ghost_checked_at?: string
  rediarized?: boolean
  rediarize_attempts?: number
  reprocessed_at?: string
  ultra_diarized_at?: string
  merged_from?: string[]
  imported_from_share?: string
}

/** One row of an account's meeting index, and of the meeting list. */
export interface MeetingIndexEntry {
  id: string
  title: string
  date: string
  duration_seconds: number
  languages_detected: string[]
  speaker_count: number
  /** The distinct names of its named speakers. */
  participants: string[]
  folder_path: string
  origin?: string
  created_at?: string
  /** As in its metadata, unless another program has brought newer files since. */
  synced_at?: string
  /** The list was lost, and with it what had changed since the last push. */
  found?: true
}

export interface NotesBullet {
  /** Only the highlights that stand in for live notes name a speaker. */
  speakerId: number | null
  /** "number", like the emoji, only occurs in notes from other clients. */
  kind: 'point' | 'decision' | 'question' | 'action' | 'number'
  emoji: string | null
  text: string
  /** The transcript line it rests on, counted from 1. */
  cite: number | null
  depth?: 1
  /** Who has to do it: one of the speakers, or a name that matched none. */
  ownerId?: number
  owner?: string
  id: string
  /** Milliseconds since 1970. */
  at: number
}

export interface NotesSection {
  id: string
  title: string
  bullets: NotesBullet[]
}

/** "notes.json" of a meeting folder. */
export interface MeetingNotes {
  version: 1
  meeting_id: string
  generated_at: string
  source: 'live' | 'consolidated' | 'backfill'
  primary_language: string
  headline?: string | null
  sections: NotesSection[]
  /** Each language's share of the talking time. */
  language_mix?: Record<string, number>
  renderings?: Record<string, NotesSection[]>
}

export interface ChatMessage {
  role: 'user' | 'assistant'
  content: string
  /** Seconds into a running meeting. */
  at?: number
  /** The research that stands in for an answer. */
  research?: ResearchChatMarker
  /** What an answer of the home chat brought besides its text. Older versions didn't store it. */
  extras?: AnswerExtras
  /** The answer of a lookup in earlier meetings. */
  lookup?: { sources: LookupSource[] }
}

/** All but `taskId` are absent while the task runs. */
export interface ResearchChatMarker {
  taskId: string
  status?: ResearchStatus | 'missing'
  citations?: Citation[]
  coverage?: SearchCoverage | null
  resultStatus?: SearchStatus | null
  /** The code of its failure. */
  error?: string | null
}

/** "chat.json" of a meeting folder. */
export interface MeetingChatFile {
  meeting_id: string
  updated_at: string
  messages: ChatMessage[]
}

/** What the review page loads for one meeting. */
export interface MeetingData {
  metadata: MeetingMetadata
  utterances: StoredLine[]
  audio_path: string | null
  video_path: string | null
  summary: string | null
  notes: MeetingNotes | null
}

export type MeetingEventKind =
  | 'saved'
  | 'speakersChanged'
  | 'transcriptChanged'
  | 'materialized'
  | 'deleted'
  | 'restored'
  | 'summaryChanged'
  | 'titleChanged'
  | 'notesChanged'

/** Emitted by the library once a change of a meeting is on disk. */
export type MeetingEvent = [kind: MeetingEventKind, meetingId: string]
