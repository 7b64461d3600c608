import type { MeetingSpeaker, Utterance } from '../common/meeting.ts'
import { listener, plainRequest, request } from './contract.ts'

export type ImportStage = 'decoding' | 'transcribing' | 'diarizing' | 'saving' | 'summarizing' | 'complete'

export interface ImportProgress {
  stage: ImportStage
  percent: number
}

export interface ImportTranscript {
  utterances: Utterance[]
  speakers: MeetingSpeaker[]
  /** Where the last line ends. */
  durationSec: number
}

export interface ImportInput extends Omit<ImportTranscript, 'durationSec'> {
  filePath: string
  /** 32-bit floats, mono, 16,000 a second. Without them the file itself becomes the recording. */
  samples?: Uint8Array
  durationSec?: number
  expectedSpeakers?: number
}

/** Only the file that the user picked last can be read. */
export const importFile = {
  /** Null when the user cancelled. */
  pickFile: request<[], string | null>(),
  releaseFile: plainRequest<[path: string]>(),
  transcribe: request<[path: string], ImportTranscript>(),
  run: request<[ImportInput], { meetingId: string }>(),
  onProgress: listener<ImportProgress>(),
}
