import { join } from 'node:path'
import { APP_URL_SCHEME } from '../../common/auth.ts'
import { Dialogs } from '../../platform/dialogs.ts'
import type { Folders } from '../../platform/folders.ts'
import { preferredLanguages, systemLocale } from '../../platform/languages.ts'
import { openOutside } from '../../platform/outside.ts'
import { SecureStorage, systemKeyRing } from '../../platform/secure-storage.ts'
import { createAccountServices } from '../accounts/account-services.ts'
import { LlmGateway } from '../ai/llm-gateway.ts'
import { SummaryGenerator } from '../ai/summary-generator.ts'
import { createCaptureServices } from '../capture/capture-services.ts'
import { ActiveRecording } from '../library/active-recording.ts'
import type { LibraryNeighbours } from '../library/library-requests.ts'
import { MeetingTrash } from '../library/meeting-trash.ts'
import { RecordingService } from '../library/recording-service.ts'
import { RecordingTemp } from '../library/recording-temp.ts'
import { serviceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { defaultSaveFolder, SettingsStore } from '../settings/settings-store.ts'
import { LiveTranscription } from '../speech/live-transcription.ts'
import { sttLanguageHints } from '../texts/interface-language.ts'
import { root, version } from './build.ts'

/** Every long-lived object of the main process, created once and in this order. */
export async function createServices(folders: Folders, hosts: ServiceHosts) {
  const { userData } = folders
  const endpoints = serviceEndpoints(hosts)
  const defaultSave = defaultSaveFolder(folders.documents)
  const secureStorage = new SecureStorage(() => systemKeyRing('Tavrine', userData))
  const settings = await SettingsStore.open(userData, defaultSave, secureStorage)

  const accounts = createAccountServices({
    userData,
    secureStorage,
    hosts,
    endpoints,
    version,
    locale: systemLocale,
    scheme: APP_URL_SCHEME,
    openOutside,
  })

  const active = new ActiveRecording()
  const temp = new RecordingTemp(userData, active)
  const recordings = new RecordingService({
    userData,
    settings,
    defaultSaveFolder: defaultSave,
    active,
    temp,
  })
  const trash = new MeetingTrash(userData, recordings)
  /** What the library calls of services that live beside it; each joins when it is there. */
  const neighbours: LibraryNeighbours = { recoveryReminder: accounts.reminder }

  const liveTranscription = new LiveTranscription({
    url: endpoints.sttLiveWs,
    languageHints: () => sttLanguageHints(settings, preferredLanguages),
    settings,
    backend: accounts.backend,
  })

  const gateway = new LlmGateway({
    endpoints,
    webBase: hosts.webBase,
    settings,
    proxyAvailable: () => accounts.backend.proxyAvailable(),
    getSupabaseBearer: () => accounts.backend.getSupabaseBearer(),
  })
  const summaries = new SummaryGenerator({
    gateway,
    settings,
    library: recordings,
    selfNameProvider: () => null,
  })

  return {
    folders: { ...folders, defaultSave, errorLogs: join(userData, 'error-logs') },
    hosts,
    endpoints,
    settings,
    dialogs: new Dialogs(),
    accounts,
    /** Recordings below these may be played and copied elsewhere. */
    mediaFolders: () => [settings.get('defaultSavePath'), defaultSave, userData],
    library: { active, temp, recordings, trash, neighbours },
    liveTranscription,
    summaries,
    capture: createCaptureServices(join(root, 'resources')),
    /** Meetings live on this computer only until they can be synchronised. */
    pullAll: async () => ({ pulled: 0, total: 0 }),
  }
}

export type Services = Awaited<ReturnType<typeof createServices>>
