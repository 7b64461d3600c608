/*
 * Hands the page's speech requests on to one LiveTranscription, which keeps the state; nothing is
 * stored here.
 */
import type { Push } from '../basics/push.ts'
import type { Handle } from '../basics/requests.ts'
import type { LiveTranscription } from './live-transcription.ts'

export function registerSttHandlers(handle: Handle, live: LiveTranscription, sendToMainWindow: Push): void {
  handle('stt', {
    isAvailable: () => live.isAvailable(),
    setInPerson: inPerson => live.setInPerson(inPerson),
    // The page sends no argument: the way back to the main window is added here, so the
    // transcription can push to it without being asked.
    start: () => live.start(sendToMainWindow),
    stop: () => live.stop(),
    sendAudio: batch => live.sendAudio(batch),
    isConnected: () => live.isConnected,
    // the engines count the speakers themselves
    setMaxSpeakers: () => {},
    prewarmSpeakers: () => live.prewarmSpeakers('new meeting screen'),
    getTranslationTarget: () => live.translationTarget,
    setTranslationTarget: code => live.setTranslationTarget(code),
  })
}
