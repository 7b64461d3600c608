import { type ChildProcess, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { CHUNK_MS, type OpenCapture } from './capture-program.ts'
import { type SoundDevices, watchSoundDevices } from './sound-devices.ts'

const START_MS = 300
const AGAIN_MS = 1000
const SILENCE_MS = 1000

/**
 * Linux: PulseAudio's recording client listens to every output, also while nothing plays there: when a call moves to
 * it, its first words would be lost. Outputs are named, because PipeWire takes the microphone for "the default monitor".
 */
export const openMonitorCapture: OpenCapture = ({ data, ended }) => {
  const recorders = new Map<string, ChildProcess>()
  const { promise: missing, reject } = Promise.withResolvers<never>()
  const stopRecorder = (id: string) => {
    recorders.get(id)?.kill('SIGKILL')
    recorders.delete(id)
  }
  // an output that sleeps sends nothing, which must not look like one that was lost
  const silence = setInterval(() => recorders.size > 0 && data(new Uint8Array()), SILENCE_MS)
  const stop = () => {
    clearInterval(silence)
    devices.stop()
    for (const id of recorders.keys()) stopRecorder(id)
  }
  const end = (reason: string) => {
    stop()
    ended(reason)
  }
  const failed = (error: Error) => {
    if ('code' in error && error.code === 'ENOENT') reject(parecIsMissing())
    else if (recorders.size === 0) end(error.message)
  }
  const record = (id: string, monitor: string) => {
    const parec = spawnRecorder(monitor)
    recorders.set(id, parec)
    parec.stdout.on('data', chunk => data(chunk, id))
    createInterface(parec.stderr).on('line', line => console.log(`[SystemAudio] parec: ${line}`))
    parec.once('error', failed)
    parec.once('exit', (code, signal) => {
      if (recorders.get(id) !== parec) return
      recorders.delete(id)
      if (recorders.size === 0) end(`parec-exit (${signal ?? `code ${code}`})`)
      else setTimeout(devices.look, AGAIN_MS)
    })
  }
  const follow = ({ outputs, recorded }: SoundDevices) => {
    const monitors = new Map(outputs.map(({ id, monitor }) => [id, monitor]))
    for (const [id, { pid }] of recorders) {
      const monitor = monitors.get(id)
      // PulseAudio hands the recording of an output that goes away to the microphone, and to a first one that comes
      if (!monitor || (recorded.get(String(pid)) ?? monitor) !== monitor) stopRecorder(id)
    }
    for (const [id, monitor] of monitors) if (!recorders.has(id)) record(id, monitor)
  }
  const devices = watchSoundDevices(follow, failed)
  return { started: Promise.race([sleep(START_MS), missing]), stop }
}

function spawnRecorder(device: string) {
  return spawn(
    'parec',
    [
      '--format=s16le',
      `--rate=${SAMPLE_RATE}`,
      '--channels=1',
      `--latency-msec=${CHUNK_MS}`,
      '--raw',
      `--device=${device}`,
      // PipeWire would move it along to a new default output
      '--property=node.dont-reconnect=true',
      // and keep outputs awake that nobody uses: headphones wouldn't play what the user's phone does
      '--property=node.passive=true',
    ],
    // a terminal that closes would end it
    { stdio: ['ignore', 'pipe', 'pipe'], detached: true },
  )
}

function parecIsMissing(): Error {
  return new Error(
    'The other people on a call can\'t be recorded, because the program "parec" is missing. ' +
      'Install the package "pulseaudio-utils" (on Arch Linux "libpulse") and start the meeting again.',
  )
}
