/*
 * Connects the `systemAudio` and `audioDevice` requests to the objects that do the work. Requests
 * come in through `handle`, while sound and failures go the other way, pushed to the main window
 * by the callbacks that `start` hands over.
 */
import type { Push } from '../basics/push.ts'
import type { Handle } from '../basics/requests.ts'
import { lidClosed, type OutputDevice } from './audio-device.ts'
import { findSoundServerAgain } from './lost-sound-server.ts'
import type { SystemAudio } from './system-audio.ts'

export function registerSystemAudioHandlers(
  handle: Handle,
  systemAudio: SystemAudio,
  sendToMainWindow: Push,
): void {
  handle('systemAudio', {
    start: () =>
      systemAudio.startSystemAudio({
        data: (chunk, output) => sendToMainWindow('systemAudio:data', { chunk, output }),
        failed: () => sendToMainWindow('systemAudio:failed'),
      }),
    stop: () => systemAudio.stopSystemAudio(),
    restart: () => systemAudio.restartSystemAudioAfterResume(),
  })
}

export function registerAudioDeviceHandlers(
  handle: Handle,
  outputDevice: OutputDevice,
  userData: string,
): void {
  handle('audioDevice', {
    enableSystemAudio: () => outputDevice.switchToMultiOutput(),
    disableSystemAudio: () => outputDevice.restoreOutputDevice(),
    // Wrapped, so that no argument of a request can end up as `platform`.
    lidClosed: () => lidClosed(),
    findAgain: () => findSoundServerAgain(userData),
  })
}
