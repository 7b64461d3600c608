/*
 * Wires one live transcription into the app: requests from the page and the app's lifecycle hooks
 * all act on the same instance, created once per call. Endpoints and models are read at creation,
 * while language hints are worked out whenever they are asked for. Text goes back through the push
 * function handed over at each start.
 */
import { preferredLanguages } from '../../platform/languages.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import { sttLanguageHints } from '../texts/interface-language.ts'
import { LiveTranscription, type LiveTranscriptionOptions } from './live-transcription.ts'

const PREWARM_DELAY_MS = 2000

interface SpeechDeps
  extends Pick<LiveTranscriptionOptions, 'settings' | 'backend' | 'llm' | 'speakerLabeler'> {
  endpoints: ServiceEndpoints
  sendToMainWindow: Push
}

export function createSpeechSubsystem(deps: SpeechDeps): Subsystem {
  const { endpoints } = deps
  const live = new LiveTranscription({
    ...deps,
    url: endpoints.sttLiveWs,
    model: endpoints.modelSttLive,
    ownKeyUrl: endpoints.sttOwnKeyLiveWs,
    languageHints: () => sttLanguageHints(deps.settings, preferredLanguages),
    backupModel: endpoints.sttBackupModel,
  })
  return {
    registerHandlers: handle =>
      handle('stt', {
        isAvailable: () => live.isAvailable(),
        setInPerson: inPerson => live.setInPerson(inPerson),
        start: () => live.start(deps.sendToMainWindow),
        stop: () => live.stop(),
        sendAudio: batch => live.sendAudio(batch),
        // Read inside the function, so the page gets the state at the time of its call, not the
        // one at registration.
        isConnected: () => live.isConnected,
        // the engines count the speakers themselves
        setMaxSpeakers: () => {},
        prewarmSpeakers: () => live.prewarmSpeakers('new meeting screen'),
        getTranslationTarget: () => live.translationTarget,
        setTranslationTarget: code => live.setTranslationTarget(code),
      }),
    // `unref` keeps this timer from holding the process open if the app ends within the two
    // seconds.
    startDeferred: () => setTimeout(() => live.prewarmSpeakers('app open'), PREWARM_DELAY_MS).unref(),
    pageLost: () => live.abandon(),
    resume: () => live.resumeLiveTranscription(),
    quit: () => live.abandon(),
  }
}
