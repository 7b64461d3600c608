import { preferredLanguages } from '../../platform/languages.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { LlmClient } from '../ai/llm-client.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { sttLanguageHints } from '../texts/interface-language.ts'
import { LiveTranscription } from './live-transcription.ts'
import type { SpeakerLabeler } from './speaker-labeler.ts'

const PREWARM_DELAY_MS = 2000

interface SpeechDeps {
  endpoints: ServiceEndpoints
  settings: SettingsStore
  backend: BackendApi
  llm: LlmClient
  speakerLabeler: SpeakerLabeler
  sendToMainWindow: Push
}

export function createSpeechSubsystem({
  endpoints,
  settings,
  backend,
  llm,
  speakerLabeler,
  sendToMainWindow,
}: SpeechDeps): Subsystem {
  const live = new LiveTranscription({
    url: endpoints.sttLiveWs,
    model: endpoints.modelSttLive,
    ownKeyUrl: endpoints.sttOwnKeyLiveWs,
    languageHints: () => sttLanguageHints(settings, preferredLanguages),
    settings,
    backend,
    backupModel: endpoints.sttBackupModel,
    llm,
    speakerLabeler,
  })
  return {
    registerHandlers: handle =>
      handle('stt', {
        isAvailable: () => live.isAvailable(),
        setInPerson: inPerson => live.setInPerson(inPerson),
        start: () => live.start(sendToMainWindow),
        stop: () => live.stop(),
        sendAudio: batch => live.sendAudio(batch),
        isConnected: () => live.isConnected,
        // the engines count the speakers themselves
        setMaxSpeakers: () => {},
        prewarmSpeakers: () => live.prewarmSpeakers('new meeting screen'),
        getTranslationTarget: () => live.translationTarget,
        setTranslationTarget: code => live.setTranslationTarget(code),
      }),
    startDeferred: () => setTimeout(() => live.prewarmSpeakers('app open'), PREWARM_DELAY_MS).unref(),
    pageLost: () => live.abandon(),
    resume: () => live.resumeLiveTranscription(),
    quit: () => live.abandon(),
  }
}
