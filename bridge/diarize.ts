import type { StoredLine } from '../common/meeting.ts'
import type {
  ChannelTimeline,
  DiarizationResult,
  TimeSpan,
  Transcription,
  UltraDiarizeResult,
  UltraOptions,
  UltraProgress,
} from '../common/speakers/diarization.ts'
import { listener, request } from './contract.ts'

type ReprocessArgs = [
  samples: Float32Array,
  /** 0 when unknown. */
  numSpeakers: number,
  language: string,
  /** Where the user's microphone carried their speech; without any, everybody sat in one room. */
  meRanges?: TimeSpan[] | null,
  liveUtterances?: StoredLine[] | null,
  systemSamples?: Float32Array | null,
  ignored?: boolean | null,
  channelTimeline?: ChannelTimeline | null,
  /** The audio is an imported file. */
  imported?: { locale: string } | null,
  /** The lines that the result is to replace: they tell which voices of a long recording are one person's. */
  earlier?: StoredLine[] | null,
]

export interface SplitRemotesRequest {
  utterances: StoredLine[]
  /** The user included. */
  numSpeakers?: number
  systemSamples?: Float32Array
}

/** Separates the speakers of a recording (mono, 16 kHz) again. Nothing is stored: the page writes the result. */
export const diarize = {
  reprocess: request<ReprocessArgs, DiarizationResult>(),
  /** Null when the lines should stay as they are. */
  splitRemotes: request<[SplitRemotesRequest], Transcription | null>(),
  ultra: request<[samples: Float32Array, options?: UltraOptions], UltraDiarizeResult>(),
  onUltraProgress: listener<UltraProgress, 'diarize:ultra-progress'>('diarize:ultra-progress'),
}
