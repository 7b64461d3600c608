import type { FailureCode } from '../common/failure-codes.ts'
import type { Utterance } from '../common/meeting.ts'
import type { AudioBatch } from '../common/sound/pcm.ts'
import { asBytes, type ByteSource, listener, request, send, signal } from './contract.ts'

export interface TranscriptEvent {
  type: 'transcript'
  utterance: Utterance
}

export interface TranslationUpdate {
  /** The line's id. */
  id: string
  lang: string
  /** The text the translation was made from. */
  source: string
  text: string
}

type SttStatus = { connected: true } | { connected: false; code?: number; reason?: string }

export interface SttFatal {
  code: number
  reason: string
  /** What the user has to put right, in their language. */
  problem?: string
}

/** The live transcript of the running meeting. */
export const stt = {
  isAvailable: request<[], boolean>(),
  setInPerson: request<[inPerson: boolean]>(),
  setMaxSpeakers: request<[expectedSpeakers: number]>(),
  start: request<[]>(),
  /** Returns how many seconds at the meeting's end nobody wrote down. */
  stop: request<[], number>(),
  /** Microphone and system sound sample by sample, 16 bits each, 16,000 of both a second. */
  sendAudio: send<[bytes: ByteSource], [AudioBatch]>('stt:audioData', bytes => [asBytes(bytes)]),
  isConnected: request<[], boolean>(),
  onTranscript: listener<TranscriptEvent>(),
  onTranslation: listener<TranslationUpdate>(),
  onTranslationTarget: listener<{ target: string }>(),
  /** Nothing is translated until the user has put this right and chosen a language again. */
  onTranslationFailed: listener<{ code: FailureCode }>(),
  /** Empty while nothing is translated. */
  getTranslationTarget: request<[], string>(),
  /** Returns the language now in force. */
  setTranslationTarget: request<[language: string], string>(),
  prewarmSpeakers: request<[]>(),
  onSpeakerEngine: listener<{ state: 'off' | 'starting' | 'on' | 'failed' }>(),
  onStatus: listener<SttStatus>(),
  onError: listener<{ message: string }>(),
  onFatal: listener<SttFatal>(),
  onResumed: signal(),
  onAudioDropped: signal('stt:audio_dropped'),
}
