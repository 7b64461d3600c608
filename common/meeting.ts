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
  /** The user corrected the text or the speaker by hand. */
  textEdited?: boolean
  speakerEdited?: boolean
}

export interface MeetingSpeaker {
  /** 0 is the user, unless everybody sat in one room. */
  id: number
  label: string
  /** The linked person; "person:self" is the user. */
  entityId?: string
  /** Names that a known voice suggests; never applied by themselves. */
  voiceHint?: unknown
  embedding?: number[]
}

/** "transcript.json" of a meeting folder. */
export interface TranscriptFile {
  meeting_id: string
  date: string
  duration_seconds: number
  languages_detected: string[]
  speakers: MeetingSpeaker[]
  utterances: Array<Partial<Utterance> & Pick<Utterance, 'speaker_id' | 'text' | 'start' | 'end'>>
}

/** "metadata.json" of a meeting folder. */
export interface MeetingMetadata {
  meeting_id: string
  title: string
  title_source?: 'auto' | 'user'
  date: string
  duration_seconds: number
  languages_detected: string[]
  speakers: MeetingSpeaker[]
  expected_speakers?: number
  in_person?: boolean
  video_duration_seconds?: number
  origin?: 'uploaded'
  source?: 'desktop' | 'mobile'
  created_at?: string
  audio_url?: string
  /** The meeting's 32-byte content key in base64url. */
  content_key?: string
  synced_at?: string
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
}

export interface NoteBullet {
  id: string
  kind: 'point' | 'decision' | 'question' | 'action'
  text: string
  /** The transcript line it rests on. */
  cite?: number
  depth?: 1
  ownerId?: string
  owner?: string
  speakerId?: number
  emoji?: string
  at?: number
}

export interface NoteSection {
  id: string
  title: string
  bullets: NoteBullet[]
}

/** "notes.json" of a meeting folder. */
export interface MeetingNotes {
  version: 1
  meeting_id: string
  generated_at: string
  source: 'live' | 'consolidated' | 'backfill'
  primary_language: string
  headline: string
  sections: NoteSection[]
  language_mix?: unknown
  renderings?: Record<string, NoteSection[]>
}

/** What the review page loads for one meeting. */
export interface MeetingData {
  metadata: MeetingMetadata
  utterances: Utterance[]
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
