/*
 * Builds the services of the main process in order of dependence, and returns what the start needs
 * together with the list of subsystems. Settings are opened first, then come accounts, library and
 * windows, and `shared` hands the common ones to the factories. Where two services need each
 * other, one gets a function that looks up the other at the call, so such a function must not run
 * before the later one has been created. Following the account, starting and quitting go through
 * `subsystems`, whose order counts.
 */
import { join } from 'node:path'
import { pageSwitches } from '../../bridge/environment.ts'
import { APP_URL_SCHEME } from '../../common/auth.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { Dialogs } from '../../platform/dialogs.ts'
import type { Folders } from '../../platform/folders.ts'
import { preferredLanguages, systemLocale } from '../../platform/languages.ts'
import { openOutside, showInFolder } from '../../platform/outside.ts'
import { SecureStorage, systemKeyRing } from '../../platform/secure-storage.ts'
import { createAccountServices } from '../accounts/account-services.ts'
import { createAccountsSubsystem } from '../accounts/accounts-subsystem.ts'
import { createAiSubsystem } from '../ai/ai-subsystem.ts'
import { createMeetingNotesSubsystem } from '../ai/notes/notes-subsystem.ts'
import { AccountTracker } from '../basics/account-scope.ts'
import { jsonFilesWritten } from '../basics/atomic-file.ts'
import { root, version } from '../basics/build.ts'
import { inBackground } from '../basics/in-background.ts'
import { runHook, type Subsystem } from '../basics/subsystem.ts'
import { createCaptureSubsystem } from '../capture/capture-subsystem.ts'
import { createCompanySubsystem } from '../company/company-subsystem.ts'
import { createDictationSubsystem } from '../dictation/dictation-subsystem.ts'
import { createMinutesSubsystem } from '../export/minutes/minutes-subsystem.ts'
import { createNotesAppSubsystem } from '../export/notes-app/notes-app-subsystem.ts'
import { createIdentitySubsystem } from '../identity/identity-subsystem.ts'
import { createPeopleContext } from '../identity/people/people-context.ts'
import { VaultManager } from '../identity/vault-manager.ts'
import { createImportSubsystem } from '../import/import-subsystem.ts'
import { createLibrary, createLibrarySubsystem, recoverMeetings } from '../library/library-subsystem.ts'
import { createLogsSubsystem } from '../logs/logs-subsystem.ts'
import { MeetingChatClient } from '../meeting-chat/chat-client.ts'
import { createMeetingChatSubsystem } from '../meeting-chat/chat-subsystem.ts'
import { createMemorySubsystem, type MemorySubsystem } from '../memory/memory-subsystem.ts'
import { createResearchSubsystem } from '../memory/research-subsystem.ts'
import { createScreenSubsystem } from '../screen/screen-subsystem.ts'
import { readOwnKeys } from '../settings/own-keys.ts'
import { serviceEndpoints } from '../settings/service-endpoints.ts'
import { registerSettingsHandlers } from '../settings/settings-requests.ts'
import { defaultSaveFolder, SettingsStore } from '../settings/settings-store.ts'
import { createSharingSubsystem } from '../sharing/sharing-subsystem.ts'
import { BatchTranscriber } from '../speakers/batch/batch-transcriber.ts'
import { createLiveSpeakerEngine } from '../speakers/live/create-engine.ts'
import { labelerOf } from '../speakers/live/live-labels.ts'
import { createSpeakersSubsystem } from '../speakers/speakers-subsystem.ts'
import { createSpeechSubsystem } from '../speech/speech-subsystem.ts'
import { BlobClient } from '../sync/blobs/blob-client.ts'
import { recordSyncFactory } from '../sync/records/record-sync-factory.ts'
import { createSyncSubsystem } from '../sync/sync-subsystem.ts'
import { sttLanguageHints } from '../texts/interface-language.ts'
import { mainText } from '../texts/main-text.ts'
import { createUpdatesSubsystem } from '../updates/updates-subsystem.ts'
import type { Track } from '../usage/track.ts'
import { dictationUsageEvent, noteCreatedEvent } from '../usage/usage-events.ts'
import { createUsageSubsystem } from '../usage/usage-subsystem.ts'
import type { OutsideServices } from './local-services.ts'
import { startAtLogin } from './start-at-login.ts'
import { Windows } from './windows.ts'

/** Every long-lived object of the main process, created once. Nothing runs until the hooks are called. */
export async function createServices(
  folders: Folders,
  { hosts, backendId, shareKeys }: OutsideServices,
  desktop: Desktop,
  args: string[],
) {
  const { userData } = folders
  const resources = join(root, 'resources')
  const endpoints = serviceEndpoints(hosts)
  const defaultSave = defaultSaveFolder(folders.documents)
  const secureStorage = new SecureStorage(() => systemKeyRing('Tavrine', userData))
  const settings = await SettingsStore.open(userData, defaultSave, secureStorage, {}, endpoints)
  const dialogs = new Dialogs(folders.downloads, () => mainText('dialog.missing'), desktop.host)
  const account = new AccountTracker()
  // `usage` is made further down, from the device and the backend of `accounts`, while `accounts`
  // needs `track`. The function breaks that circle: it reads `usage` when called, and a call
  // before `usage` exists would throw.
  const track: Track = (metric, options) => usage.analytics.track(metric, options)

  const accounts = createAccountServices({
    userData,
    secureStorage,
    hosts,
    backendId,
    endpoints,
    version,
    locale: systemLocale,
    scheme: APP_URL_SCHEME,
    openOutside,
    analytics: { track },
    reportAuthFailure: (email, reason): void => usage.analytics.reportAuthFailure(email, reason),
  })
  const { backend } = accounts
  const usage = createUsageSubsystem({
    folders,
    device: accounts.device,
    account: account.current,
    backend,
  })

  const library = createLibrary(userData, settings, defaultSave)
  const { recordings, active } = library

  // These callbacks name `subsystems` and `sendToMainWindow`, which are declared later. So
  // constructing the windows must not call them; they all work once `createServices` has got to
  // its end.
  const windows: Windows = new Windows(desktop, pageSwitches(args), {
    activeRecordingId: () => active.activeRecordingId(),
    clearActiveRecordingId: () => active.clearActiveRecordingId(),
    stopCaptures: () => runHook(subsystems, 'pageLost'),
    recoverOrphanedPartials: () => recoverMeetings(recordings, sendToMainWindow),
  })
  const { sendToMainWindow } = windows

  const vault = new VaultManager({ userData, account: account.current })
  /** Most subsystems need several of these, and take what they need. */
  const shared = {
    userData,
    webBase: hosts.webBase,
    settings,
    dialogs,
    backend,
    track,
    recordings,
    vault,
    account: account.current,
    sendToMainWindow,
    // nobody else changes what our own local services have; after 120 s a sync would count as a return after absence
    syncIntervalMs: backendId === 'local' ? 100_000 : undefined,
  }
  const selfName = () => vault.selfName()
  // The first name that isn't empty wins: memory's, then the one in the vault's profile, then the
  // account's. `||` matters here: a profile name of two spaces is trimmed to '' and the account's
  // name is taken, which `??` would not do. When `get()` gives nothing, the vault is asked.
  const ownerDisplayName = async (): Promise<string | null> =>
    memory.host.get()?.ownerDisplayName() ||
    (await vault.getStore()).profile?.name?.trim() ||
    accounts.auth.accountName()

  const ai = createAiSubsystem({ ...shared, endpoints, hosts, selfName })
  const meetingChat = new MeetingChatClient({ gateway: ai.gateway, settings })

  const transcriber = new BatchTranscriber({
    ...shared,
    endpoints,
    languageHints: () => sttLanguageHints(settings, preferredLanguages),
  })

  const speech = createSpeechSubsystem({
    ...shared,
    speakerLabeler: labelerOf(createLiveSpeakerEngine({ ...shared, resources })),
    endpoints,
    llm: ai.llm,
  })

  // Just two languages come out: 'ja' for 'ja', and 'en' for anything else, also when nothing is
  // set.
  const uiLanguage = () => (settings.get('uiLanguage') === 'ja' ? 'ja' : 'en')
  // Memory, sync, sharing and identity refer to one another. The written type here, like the
  // return types on some callbacks below, spares TypeScript inferring a type from itself, which it
  // would refuse.
  const memory: MemorySubsystem = createMemorySubsystem({
    ...shared,
    llm: ai.llm,
    addUsageEvent: usage.addUsageEvent,
    subscribeLlmUsage: ai.gateway.used.add,
    push: sendToMainWindow,
    isRecording: () => active.activeRecordingId() !== null,
    uiLanguage,
    createSync: recordSyncFactory({
      ...shared,
      // `identity` comes into being after this call, so the chats may be asked for later but not
      // while the factory is set up.
      chats: () => identity.chats,
      keys: accounts.keys,
      getClient: () => accounts.auth.getClient(),
      lang: uiLanguage,
    }),
  })

  const blobs = new BlobClient(hosts)
  const sync = createSyncSubsystem({
    ...shared,
    ...library,
    blobs,
    keys: accounts.keys,
    getClient: () => accounts.auth.getClient(),
    transcribeBytes: audio => transcriber.transcribeBytes(audio),
    // Without a memory at hand, or without a tombstone, the answer is null and not undefined.
    tombstonedAt: meetingId => memory.host.get()?.meetingTombstonedAt(meetingId) ?? null,
    // Both memory and the share links are told of a meeting that sync has changed, memory first.
    // `sharing` is created below, so this must not be called before then.
    onOverwritten: (change, meetingId): void => {
      memory.host.onMeetingEvent(change, meetingId)
      sharing.links.meetingChanged(meetingId)
    },
    revokeShare: (shareId, userId): Promise<void> => sharing.revocations.revokeSoon(shareId, userId),
    // Waits for memory to open; when there is none, or it has no sync, this ends quietly with
    // nothing done.
    syncMemory: async () => (await memory.host.whenOpen())?.sync?.syncNow(),
    notify: sendToMainWindow,
  })
  const { pullAll } = sync

  const sharing = createSharingSubsystem({
    ...shared,
    auth: accounts.auth,
    blobs,
    ai,
    ownerDisplayName,
    queuePush: meetingId => sync.meetings.queuePush(meetingId),
    onPulled: listener => sync.meetings.onPulled(listener),
  })

  const identity = createIdentitySubsystem({
    ...shared,
    gateway: ai.gateway,
    keys: accounts.keys,
    onCaughtUp: sync.onAllCaughtUp,
    // The transcriber may give no result at all; identity then gets an empty list and needn't tell
    // that from silence.
    transcribe: async (samples, language) =>
      (await transcriber.transcribe(samples, { language, inPerson: true }))?.utterances ?? [],
  })

  // This is the one await between opening the settings and the return, so other work of the
  // process may run here. `speechSocket` and `subsystems` aren't set yet at this point, and
  // callbacks that read them have to wait until dictation is created.
  const dictation = await createDictationSubsystem({
    ...shared,
    desktop,
    secureStorage,
    memory: memory.host,
    resources,
    // Read at each call, because `useOwnKeys` may change the address while the application runs.
    sttLiveWs: () => speechSocket,
    isMeetingRecording: () => active.activeRecordingId() !== null,
    showMainWindow: () => windows.showLoadedMainWindow(),
    hideMainWindow: () => windows.hideMainWindow(),
    setLoginItem: startAtLogin,
    // `at` stands after the spread, so the event bears the moment of this call, even if `about`
    // has a time of its own.
    onFinished: (record, about) =>
      usage.addUsageEvent(dictationUsageEvent(record, { ...about, at: new Date() })),
    onNoteCreated: () => usage.addUsageEvent(noteCreatedEvent('dictation', new Date())),
  })

  /** Where the backend's speech keys are good: with a key from Settings it gets them from the real provider. */
  let speechSocket = endpoints.sttLiveWs
  // Runs once in the background and again at each change of a key. The address and the shared keys
  // are set before dictation is told, so that what it then asks through `sttLiveWs` is already
  // new. Until the first run ends, the usual endpoint is in force.
  const useOwnKeys = async () => {
    const keys = await readOwnKeys(settings, endpoints)
    speechSocket = keys.speech ? endpoints.sttOwnKeyLiveWs : endpoints.sttLiveWs
    shareKeys(keys)
    dictation.speechKeyChanged()
  }
  // Subscribed before the first reading, so that a key changed meanwhile leads to another one.
  settings.onApiKeyChange(useOwnKeys)
  // the key ring may take a while, and the window needn't wait for it
  inBackground('settings', 'the service keys could not be read', useOwnKeys)

  const fileImport = createImportSubsystem({
    ...shared,
    blobs,
    summaries: ai.summaries,
    extractFromMeeting: (meetingId, scope) => identity.extraction.extractFromMeeting(meetingId, scope),
  })

  /** In the order in which they follow the account and start; they quit in the reverse order. */
  const subsystems: Subsystem[] = [
    { quit: jsonFilesWritten },
    usage,
    {
      // The settings store is no subsystem itself, so this object gives it a place in the list. On
      // a change of account, just the user's id is handed on to it.
      registerHandlers: handle =>
        registerSettingsHandlers(handle, settings, dialogs, () => recordings.takeFoundIn()),
      followAccount: ({ userId }) => settings.followAccount(userId),
    },
    createLogsSubsystem({ folders, dialogs }),
    createLibrarySubsystem({
      ...shared,
      ...library,
      recoveryReminder: accounts.reminder,
      cloud: sync,
      shares: sharing.revocations,
      liveRelay: sharing.liveRelay,
    }),
    createCaptureSubsystem({ ...shared, resources, windows }),
    createScreenSubsystem({ ...library, desktop, mainWindow: () => windows.mainWindow }),
    speech,
    createSpeakersSubsystem({ ...shared, resources, transcriber }),
    ai,
    createMeetingChatSubsystem({
      ...shared,
      ...library,
      client: meetingChat,
      memoryHost: memory.host,
      people: createPeopleContext({ vault, library: recordings }),
    }),
    createMeetingNotesSubsystem({ ...shared, gateway: ai.gateway, selfName, onCaughtUp: sync.onCaughtUp }),
    sync,
    createCompanySubsystem({
      ...shared,
      folders,
      account,
      auth: accounts.auth,
      keys: accounts.keys,
      meetingChat,
      onMeetingPushed: listener => sync.meetings.onMeetingPushed(listener),
      openOutside,
    }),
    sharing,
    fileImport,
    createMinutesSubsystem({
      ...shared,
      documents: folders.documents,
      ownerDisplayName,
      reveal: showInFolder,
    }),
    createNotesAppSubsystem({
      ...shared,
      contacts: () => vault.getStore(),
      onCaughtUp: sync.onCaughtUp,
    }),
    identity,
    memory,
    createResearchSubsystem({ host: memory.host }),

    dictation,
    createAccountsSubsystem({ ...shared, ...accounts, funnel: usage.funnel, pullAll }),
    createUpdatesSubsystem({ ...shared, active, args, quitApp: () => desktop.requestQuit() }),
  ]

  // What the start works with directly. Other services stay alive through `subsystems` and the
  // callbacks that hold them.
  return {
    usage,
    hosts,
    endpoints,
    settings,
    accounts,
    account,
    windows,
    subsystems,
    dictation,
    mediaFolders: (file: string) => recordings.mediaFolders(file),
    fileImport,
    pullAll,
  }
}

/**
 * Derived from the factory, so a property added to or taken from its result changes this type by
 * itself.
 */
export type Services = Awaited<ReturnType<typeof createServices>>
