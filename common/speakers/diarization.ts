import type { MeetingSpeaker, StoredLine } from '../meeting.ts'

/** In seconds from the start of the recording. */
export interface TimeSpan {
  start: number
  end: number
}

/** The loudness of both lanes, frame by frame. */
export interface ChannelTimeline {
  frameCount: number
  frameMs: number
  /** Where in the recording frame 0 lies. */
  startOffsetMs?: number
  micEnergy: number[]
  systemEnergy: number[]
  /** The system's sound leaks into the microphone. */
  micBleedDetected?: boolean
}

export interface Transcription<Line extends StoredLine = StoredLine> {
  utterances: Line[]
  speakers: MeetingSpeaker[]
}

type DiarizationMethod =
  /** Transcribed again by the speech service. */
  | 'stt-async'
  /** The user's live words, and the others' separated locally on the system's lane. */
  | 'sherpa+channel'
  /** The live words, separated locally. */
  | 'sherpa+live'
  /** The live speakers as they were. */
  | 'live-words'
  | 'unavailable'

export interface DiarizationResult extends Transcription {
  method: DiarizationMethod
}

/** The failure code of a recording that the backend's relay can't take. */
export const AUDIO_TOO_LARGE = 'audio_too_large'

export interface RosterEntry {
  name: string
  /** Role, language, anything that helps to tell who speaks. */
  hint?: string
}

export interface UltraOptions {
  language?: string
  inPerson?: boolean
  numSpeakers?: number
  roster?: RosterEntry[]
  meRanges?: TimeSpan[]
  /** The lines that the result is to replace. */
  earlier?: StoredLine[]
}

export interface UltraProgress {
  step: number
  total: number
  key: 'transcribe' | 'profile' | 'consensus' | 'attribute' | 'qa'
}

export interface UltraDiarizeResult extends Transcription {
  enginesUsed: number
  notes?: string
  overallConfidence?: string
}
