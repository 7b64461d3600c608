import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { CHUNK_MS, type OpenCapture } from './capture-program.ts'
import { watchDefaultDevices } from './default-devices.ts'

const START_MS = 300

/** Linux: PulseAudio's recording client listens to what the current output plays. */
export const openMonitorCapture: OpenCapture = ({ data, ended, devicesChanged }) => {
  const parec = spawn(
    'parec',
    [
      '--format=s16le',
      `--rate=${SAMPLE_RATE}`,
      '--channels=1',
      `--latency-msec=${CHUNK_MS}`,
      '--raw',
      '--device=@DEFAULT_MONITOR@',
    ],
    { stdio: ['ignore', 'pipe', 'pipe'] },
  )
  const failed = new Promise<never>((_, reject) => {
    parec.once('error', error =>
      reject('code' in error && error.code === 'ENOENT' ? parecIsMissing() : error),
    )
  })
  parec.stdout.on('data', data)
  createInterface(parec.stderr).on('line', line => console.log(`[SystemAudio] parec: ${line}`))
  parec.once('exit', (code, signal) => ended(`parec-exit (${signal ?? `code ${code}`})`))
  const stopWatching = watchDefaultDevices(devicesChanged)
  parec.once('close', stopWatching)
  return {
    started: Promise.race([sleep(START_MS), failed]),
    stop: () => {
      parec.kill('SIGKILL')
      stopWatching()
    },
  }
}

function parecIsMissing(): Error {
  return new Error(
    'The other people on a call can\'t be recorded, because the program "parec" is missing. ' +
      'Install the package "pulseaudio-utils" (on Arch Linux "libpulse") and start the meeting again.',
  )
}
