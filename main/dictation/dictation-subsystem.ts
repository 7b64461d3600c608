import type { Desktop } from '../../platform/desktop.ts'
import type { SecureStorage } from '../../platform/secure-storage.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { VaultManager } from '../identity/vault-manager.ts'
import type { MemoryHost } from '../memory/memory-host.ts'
import { onLanguageChange } from '../texts/main-text.ts'
import type { ControllerPorts } from './controller/ports.ts'
import { DictationApp } from './dictation-app.ts'
import { registerDictationHandlers, registerPillHandlers } from './dictation-requests.ts'
import { DictationSettingsStore } from './dictation-settings-store.ts'
import { DictationTray } from './dictation-tray.ts'

const PURGE_EVERY_MS = 3_600_000
const MODEL_POLL_MS = 600_000

export interface DictationDeps extends Pick<ControllerPorts, 'isMeetingRecording' | 'onFinished'> {
  userData: string
  resources: string
  webBase: string
  sttLiveWs: string
  bearer: () => Promise<string>
  deviceHeaders: () => Promise<Record<string, string>>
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

export interface DictationSubsystem extends Subsystem {
  /** Started at login: the main window stays closed. */
  launchedInBackground: (args: string[]) => boolean
  keepRunningWithoutWindows: () => boolean
}

export async function createDictationSubsystem(deps: DictationDeps): Promise<DictationSubsystem> {
  const store = await DictationSettingsStore.open(deps.userData)
  const app: DictationApp = new DictationApp(deps, store, () => tray.update())
  const tray = new DictationTray(deps.resources, {
    isEnabled: () => app.settings().enabled,
    setEnabled: enabled => app.saveSettings({ enabled }),
    showMainWindow: deps.showMainWindow,
    openHistory: () => deps.showMainWindow().then(() => deps.sendToMainWindow('dictation:openHistory')),
    quit: () => deps.desktop.requestQuit(),
  })

  deps.memory.onOpen(() => app.account?.joinMemory())
  deps.memory.onRemoteApplied(kinds => app.account?.onRemoteApplied(kinds))

  // a failure leaves the stored model in force
  const askModel = () => {
    if (app.account)
      app.api
        .status()
        .then(() => store.rememberModel(app.api.remoteSttModel))
        .catch(() => {})
  }
  const purge = () => app.account?.purgeHistory()

  return {
    launchedInBackground: args =>
      args.includes('--background') && app.settings().enabled && app.settings().launchAtLogin,
    keepRunningWithoutWindows: () => app.settings().enabled,
    registerHandlers(handle) {
      registerDictationHandlers(handle, app, deps.hideMainWindow)
      registerPillHandlers(handle, app)
    },
    followAccount(scope) {
      app.openAccount(scope)
      askModel()
    },
    startDeferred() {
      app.applyEnabled()
      onLanguageChange(() => app.renewPill())
      setInterval(purge, PURGE_EVERY_MS).unref()
      setInterval(askModel, MODEL_POLL_MS).unref()
    },
    // the helper would go on reporting every key
    pageLost: () => app.helper.send({ cmd: 'record', on: false }),
    resume() {
      askModel()
      purge()
    },
    async quit() {
      app.controller.interrupt()
      app.helper.stop()
      tray.destroy()
      await app.account?.usage.flush()
    },
  }
}
