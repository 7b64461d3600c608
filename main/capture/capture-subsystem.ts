/*
 * Builds the capture objects and offers them to the shell as one subsystem. Requests from the page
 * start, stop and restart the recording, and its sound goes back through `sendToMainWindow`. The
 * hooks act on the same `systemAudio` object, so they reach a recording that a request began.
 */
import { join } from 'node:path'
import { DisplaySleepBlocker } from '../../platform/display-sleep.ts'
import { root } from '../basics/build.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import { audioSwitch, lidClosed, OutputDevice } from './audio-device.ts'
import type { OpenCapture } from './capture-program.ts'
import { findSoundServerAgain } from './lost-sound-server.ts'
import { openMonitorCapture } from './monitor-capture.ts'
import { SystemAudio } from './system-audio.ts'
import { tapCapture } from './tap-capture.ts'

/**
 * Lies in the installed package under `root`, unlike the output switch, which is taken from
 * `resources`.
 */
export const TAP_PROGRAM = join(root, 'node_modules', 'audiotee', 'bin', 'audiotee')

interface CaptureDeps {
  /** The folder of the helper programs that come with the application. */
  resources: string
  /**
   * Tells this application's own sound process from others, by its `--user-data-dir` argument.
   */
  userData: string
  windows: { showCamera: (displayId?: string) => Promise<void>; hideCamera: () => Promise<void> }
  sendToMainWindow: Push
}

export function createCaptureSubsystem({
  resources,
  userData,
  windows,
  sendToMainWindow,
}: CaptureDeps): Subsystem {
  const openCapture: Partial<Record<NodeJS.Platform, OpenCapture>> = {
    darwin: tapCapture(TAP_PROGRAM),
    linux: openMonitorCapture,
  }
  const systemAudio = new SystemAudio({
    openCapture: openCapture[process.platform] ?? null,
    displaySleep: new DisplaySleepBlocker(),
  })
  const outputDevice = new OutputDevice(audioSwitch(join(resources, 'audio-switch')))
  return {
    registerHandlers: handle => {
      handle('systemAudio', {
        start: () =>
          systemAudio.startSystemAudio({
            // The id goes along with each chunk, because outputs that play at the same time are
            // told apart by it.
            data: (chunk, output) => sendToMainWindow('systemAudio:data', { chunk, output }),
            failed: () => sendToMainWindow('systemAudio:failed'),
          }),
        stop: () => systemAudio.stopSystemAudio(),
        restart: () => systemAudio.restartSystemAudioAfterResume(),
      })
      handle('audioDevice', {
        enableSystemAudio: () => outputDevice.switchToMultiOutput(),
        disableSystemAudio: () => outputDevice.restoreOutputDevice(),
        lidClosed: () => lidClosed(),
        findAgain: () => findSoundServerAgain(userData),
      })
      handle('camera', { show: displayId => windows.showCamera(displayId), hide: () => windows.hideCamera() })
    },
    // The page that would have sent `stop` is gone.
    pageLost: () => systemAudio.stopSystemAudio(),
    resume: () => systemAudio.restartSystemAudioAfterResume(),
    // What this returns is awaited by `quitAll`, for at most 10 seconds.
    quit: () => systemAudio.stopSystemAudio(),
  }
}
