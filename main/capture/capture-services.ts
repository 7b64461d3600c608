/*
 * Builds the two capture objects, one for recording what the computer plays and one for switching
 * its output, and picks the way of recording by platform.
 */
import { join } from 'node:path'
import { DisplaySleepBlocker } from '../../platform/display-sleep.ts'
import { audioSwitch, OutputDevice } from './audio-device.ts'
import type { OpenCapture } from './capture-program.ts'
import { openMonitorCapture } from './monitor-capture.ts'
import { SystemAudio } from './system-audio.ts'
import { tapCapture } from './tap-capture.ts'

/** `resources` holds the helper programs that come with the application. */
export function createCaptureServices(resources: string) {
  // A platform without an entry, such as `win32`, gives undefined here, which is passed on as
  // null.
  const openCapture: Partial<Record<NodeJS.Platform, OpenCapture>> = {
    darwin: tapCapture(join(resources, 'audiotee')),
    linux: openMonitorCapture,
  }
  return {
    systemAudio: new SystemAudio({
      openCapture: openCapture[process.platform] ?? null,
      displaySleep: new DisplaySleepBlocker(),
    }),
    outputDevice: new OutputDevice(audioSwitch(join(resources, 'audio-switch'))),
  }
}
