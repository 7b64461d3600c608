import type { MeetingSpeaker, StoredLine } from '../common/meeting.ts'
import { request } from './contract.ts'

export interface VoiceprintSummary {
  name: string
  entityId?: string
}

export interface VoiceprintMatch {
  name: string
  speakerId: number
  similarity: number
}

/** Voices remembered under names. Sound is 16,000 samples a second of one channel. */
export const voiceprint = {
  list: request<[], VoiceprintSummary[]>(),
  enroll: request<
    [name: string, samples: Float32Array, lines: StoredLine[], speakerId: number, entityId: string | null],
    { enrolled: number }
  >(),
  enrollSample: request<[unknown, unknown, unknown], unknown>(),
  identify: request<
    [samples: Float32Array, lines: StoredLine[], speakers: MeetingSpeaker[]],
    { matches?: VoiceprintMatch[] }
  >(),
  remove: request<[unknown], unknown>(),
  recordCorrection: request<[unknown, unknown, unknown, unknown, unknown], unknown>(),
}
