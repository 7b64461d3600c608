import { asBytes, type ByteSource, listener, request, send, signal } from './contract.ts'

export const stt = {
  isAvailable: request<[], unknown>(),
  setInPerson: request<[unknown], unknown>(),
  setMaxSpeakers: request<[unknown], unknown>(),
  start: request<[], unknown>(),
  stop: request<[], unknown>(),
  sendAudio: send<[bytes: ByteSource], [Uint8Array]>('stt:audioData', bytes => [asBytes(bytes)]),
  isConnected: request<[], unknown>(),
  onTranscript: listener<unknown>(),
  onTranslation: listener<unknown>(),
  onTranslationTarget: listener<unknown>(),
  getTranslationTarget: request<[], unknown>(),
  setTranslationTarget: request<[unknown], unknown>(),
  prewarmSpeakers: request<[], unknown>(),
  onSpeakerEngine: listener<unknown>(),
  onStatus: listener<unknown>(),
  onError: listener<unknown>(),
  onFatal: listener<unknown>(),
  onResumed: signal(),
  onAudioDropped: signal('stt:audio_dropped'),
}
