import type { MeetingSpeaker, StoredLine } from '../common/meeting.ts'
import { request } from './contract.ts'

export interface VoiceprintSummary {
  name: string
  entityId?: string
  sampleCount: number
  isMe: boolean
  updatedAt?: string
}

export interface VoiceprintMatch {
  speakerId: number
  name: string
  entityId?: string
  similarity: number
}

export interface IdentifiedVoices {
  /** With their embeddings, and the matched names as labels. */
  speakers: MeetingSpeaker[]
  /** The most similar first. */
  matches: VoiceprintMatch[]
  /** The best candidate of each speaker without a match. */
  belowThreshold: VoiceprintMatch[]
}

export interface RecordedCorrection {
  enrolled: number
  thresholdAdjustment: number
  corrections: number
}

type NamedSpeaker = [name: string, samples: Float32Array, lines: StoredLine[], speakerId: number]

/** Voices remembered under names. Sound is 16,000 samples a second of one channel. */
export const voiceprint = {
  /** Whether new voices can be remembered: the speaker models may be missing. */
  isAvailable: request<[], boolean>(),
  list: request<[], VoiceprintSummary[]>(),
  enroll: request<[...NamedSpeaker, entityId?: string | null], { enrolled: number }>(),
  enrollSample: request<
    [name: string, samples: Float32Array, entityId?: string | null],
    { enrolled: number }
  >(),
  identify: request<
    [samples: Float32Array, lines: StoredLine[], speakers: MeetingSpeaker[]],
    IdentifiedVoices
  >(),
  /** By name or by person; returns the voices that are left. */
  remove: request<[key: string], VoiceprintSummary[]>(),
  recordCorrection: request<[...NamedSpeaker, previousLabel?: string | null], RecordedCorrection>(),
}
