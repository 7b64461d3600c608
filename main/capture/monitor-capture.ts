import { type ChildProcess, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { CHUNK_MS, type OpenCapture } from './capture-program.ts'
import { type SoundDevices, watchSoundDevices } from './sound-devices.ts'

const START_MS = 300

/**
 * Linux: PulseAudio's recording client listens to every output that programs play to. Outputs are named, because
 * PipeWire takes the microphone for "the default monitor".
 */
export const openMonitorCapture: OpenCapture = ({ data, ended }) => {
  const recorders = new Map<string, ChildProcess>()
  const { promise: missing, reject } = Promise.withResolvers<never>()
  const stopRecorder = (id: string) => {
    recorders.get(id)?.kill('SIGKILL')
    recorders.delete(id)
  }
  const stop = () => {
    stopWatching()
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
      if (recorders.get(id) === parec) end(`parec-exit (${signal ?? `code ${code}`})`)
    })
  }
  let input: string | undefined
  const follow = ({ outputs, played, defaultInput }: SoundDevices) => {
    const before = input
    input = defaultInput
    for (const id of recorders.keys()) {
      const output = outputs.find(each => each.id === id)
      // PulseAudio hands the recording of an output that goes away to the microphone, and to a first one that comes
      if (!output || (before !== input && before === output.monitor)) stopRecorder(id)
    }
    for (const { id, monitor } of played) if (!recorders.has(id)) record(id, monitor)
  }
  const stopWatching = watchSoundDevices(follow, failed)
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
    ],
    { stdio: ['ignore', 'pipe', 'pipe'] },
  )
}

function parecIsMissing(): Error {
  return new Error(
    'The other people on a call can\'t be recorded, because the program "parec" is missing. ' +
      'Install the package "pulseaudio-utils" (on Arch Linux "libpulse") and start the meeting again.',
  )
}
