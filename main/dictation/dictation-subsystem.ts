/*
 * Gives the main process its handle on dictation while the larger part is still unloaded. Creation
 * reads the settings; the app itself is imported once, by startDeferred or by the first request
 * that needs it. Until then the state is built from the stored settings, and calls such as resume
 * or pageLost do nothing.
 */
import type { Desktop } from '../../platform/desktop.ts'
import type { SecureStorage } from '../../platform/secure-storage.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import { type AccountScope, throwIfAccountChanged } from '../basics/account-scope.ts'
import type { Push } from '../basics/push.ts'
import type { Handle } from '../basics/requests.ts'
import type { VaultManager } from '../identity/vault-manager.ts'
import type { MemoryHost } from '../memory/memory-host.ts'
import type { ControllerPorts } from './controller/ports.ts'
import type { DictationApp } from './dictation-app.ts'
import { registerDictationHandlers, registerPillHandlers } from './dictation-requests.ts'
import { DictationSettingsStore } from './dictation-settings-store.ts'
import { statusAtRest } from './dictation-status.ts'

export interface DictationDeps extends Pick<ControllerPorts, 'isMeetingRecording' | 'onFinished'> {
  userData: string
  resources: string
  webBase: string
  sttLiveWs: () => string
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>
  /**
   * Asked again for each load that a page requests, since the account can change during the run.
   */
  account: () => AccountScope
  secureStorage: SecureStorage
  memory: MemoryHost
  vault: VaultManager
  onNoteCreated: () => void
  desktop: Desktop
  sendToMainWindow: Push
  /** Resolves when its page can take events. */
  showMainWindow: () => Promise<void>
  hideMainWindow: () => Promise<void>
  setLoginItem: (on: boolean) => unknown
}

/** Only the settings are read at the start; the rest loads after the first window, or when a page needs it. */
export async function createDictationSubsystem(deps: DictationDeps) {
  const store = await DictationSettingsStore.open(deps.userData)
  let app: DictationApp | undefined
  let loading: Promise<DictationApp> | undefined

  async function load(): Promise<DictationApp> {
    // The promise is kept as well as the app, so calls that overlap share one import and one
    // start.
    loading ??= import('./dictation-app.ts').then(({ DictationApp }) => {
      app = new DictationApp(deps, store)
      app.start()
      return app
    })
    return loading
  }

  return {
    /** Temporary keys that were fetched before are of no use any more. */
    speechKeyChanged: () => app?.renewKeys(),
    /** Started at login: the main window stays closed. */
    launchedInBackground: (args: string[]) =>
      args.includes('--background') && store.settings.enabled && store.settings.launchAtLogin,
    keepRunningWithoutWindows: () => store.settings.enabled,
    registerHandlers(handle: Handle) {
      registerDictationHandlers(handle, {
        // Answers without loading anything.
        state: () => app?.state() ?? statusAtRest(store.settings, deps.resources),
        async load() {
          // Noted before the waits and compared after them, so a change of account in between
          // fails the request instead of answering it for the wrong one.
          const scope = deps.account()
          const loaded = await load()
          await loaded.account?.opened
          throwIfAccountChanged(scope)
          return loaded
        },
        hideMainWindow: deps.hideMainWindow,
      })
      // These handlers get the app as it is, perhaps undefined, and don't start a load.
      registerPillHandlers(handle, () => app)
    },
    followAccount: (scope: AccountScope) => app?.openAccount(scope),
    startDeferred: load,
    // the helper would go on reporting every key
    pageLost: () => app?.helper.send({ cmd: 'record', on: false }),
    resume: () => app?.resume(),
    // Waits for a load under way, so an app that is just being made is also told to quit. If no
    // load was begun, this does nothing.
    quit: async () => (await loading)?.quit(),
  }
}
