import type { Handle } from '../shell/requests.ts'
import { lidClosed, type OutputDevice } from './audio-device.ts'
import { findSoundServerAgain } from './lost-sound-server.ts'
import type { SystemAudio } from './system-audio.ts'

export function registerSystemAudioHandlers(
  handle: Handle,
  systemAudio: SystemAudio,
  sendToMainWindow: (channel: string, payload?: unknown) => void,
): void {
  handle('systemAudio', {
    start: () =>
      systemAudio.startSystemAudio({
        data: chunk => sendToMainWindow('systemAudio:data', chunk),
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
    lidClosed: () => lidClosed(),
    findAgain: () => findSoundServerAgain(userData),
  })
}
