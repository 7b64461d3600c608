import { openOutside } from '../../platform/outside.ts'
import { AutoUpdater } from '../../platform/updates/auto-updater.ts'
import { startUpdateWatchdog } from '../../platform/updates/watchdog.ts'
import { root, version } from '../basics/build.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { ActiveRecording } from '../library/recording/active-recording.ts'
import { AppUpdater } from './app-updater.ts'

/** On top of the second after which deferred work starts. */
const CHECK_AFTER_MS = 2000

interface UpdatesDeps {
  webBase: string
  active: ActiveRecording
  /** The arguments of this start, which a restart repeats. */
  args: string[]
  quitApp: () => void
  sendToMainWindow: Push
}

export function createUpdatesSubsystem({
  webBase,
  active,
  args,
  quitApp,
  sendToMainWindow,
}: UpdatesDeps): Subsystem {
  const source = new AutoUpdater(root, version)
  const isRecording = () => active.activeRecordingId() !== null
  const updater = new AppUpdater({ source, notify: sendToMainWindow, isRecording })
  let restart = false

  // as the very last thing: until then, modules are still loaded from the folder
  function install(): void {
    try {
      if (updater.updateDownloaded) source.install()
      else source.discard()
    } catch (error) {
      console.error('[Updater] the update could not be installed:', error)
    }
    if (!restart) return
    if (process.platform === 'darwin') startUpdateWatchdog()
    source.relaunch(args.filter(arg => arg.startsWith('--') && arg !== '--background'))
  }

  return {
    registerHandlers: handle =>
      handle('updater', {
        current: () => updater.current(),
        check: () => updater.checkForUpdates(),
        download: () => updater.downloadUpdate(),
        openDownloadPage: () => void openOutside(`${webBase}/download`),
        quitAndInstall: () => {
          if (!updater.updateDownloaded) return
          if (isRecording()) return console.log('[Updater] quitAndInstall deferred — recording active')
          restart = true
          quitApp()
        },
      }),
    startDeferred: () => {
      active.onActiveRecordingCleared(() => updater.onRecordingStopped())
      setTimeout(() => void updater.checkForUpdates(), CHECK_AFTER_MS)
    },
    // on every system: the pages promise that a downloaded update installs at the next quit
    quit: () => void process.once('exit', install),
  }
}
