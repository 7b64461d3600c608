import type { Handle } from '../shell/requests.ts'
import type { LiveTranscription } from './live-transcription.ts'

export function registerSttHandlers(
  handle: Handle,
  live: LiveTranscription,
  sendToMainWindow: (channel: string, payload?: unknown) => void,
): void {
  handle('stt', {
    isAvailable: () => live.isAvailable(),
    setInPerson: inPerson => live.setInPerson(inPerson),
    start: () => live.start(sendToMainWindow),
    stop: () => live.stop(),
    sendAudio: batch => live.hear(batch),
    isConnected: () => live.isConnected,
    // speakers are told apart by the service alone, and nothing is translated
    setMaxSpeakers: () => {},
    prewarmSpeakers: () => {},
    getTranslationTarget: () => '',
    setTranslationTarget: () => '',
  })
}
