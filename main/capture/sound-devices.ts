import { execFile, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'

const run = promisify(execFile)
const env = () => ({ ...process.env, LC_ALL: 'C' })
const ANSWER_MS = 5000

/** A device that comes back has another id, though its name is the same. */
interface SoundDevice {
  id: string
  name: string
}

export interface SoundDevices {
  outputs: SoundDevice[]
  /** The default output and every other that programs play to. */
  played: SoundDevice[]
  /** What programs record unless they choose: without a microphone, the "monitor" of an output. */
  defaultInput: string | undefined
}

/** Linux: tells the devices now, and when they change or programs play to others. Returns how to end it. */
export function watchSoundDevices(
  changed: (devices: SoundDevices) => void,
  failed: (error: Error) => void,
): () => void {
  let isEnded = false
  let isLooking = false
  let isOutdated = false
  const look = async () => {
    isOutdated = true
    if (isLooking) return
    isLooking = true
    while (isOutdated) {
      isOutdated = false
      const found = await soundDevices().catch((error: Error) => error)
      if (isEnded) return
      if (found instanceof Error) failed(found)
      else changed(found)
    }
    isLooking = false
  }
  const pactl = spawn('pactl', ['subscribe'], { env: env(), stdio: ['ignore', 'pipe', 'ignore'] })
  // looking fails too then
  pactl.on('error', () => {})
  createInterface(pactl.stdout).on('line', line => {
    if (/ on (?:server|sink-input) |'remove' on sink /.test(line)) void look()
  })
  void look()
  return () => {
    isEnded = true
    pactl.kill()
  }
}

async function soundDevices(): Promise<SoundDevices> {
  const [info, sinks, sources, players, recorders] = await Promise.all([
    pactl('info'),
    list('sinks'),
    list('sources'),
    list('sink-inputs'),
    list('source-outputs'),
  ])
  const defaultName = (kind: string) => new RegExp(`^Default ${kind}: (.+)$`, 'm').exec(info)?.[1]
  const isProgram = ([, , client]: string[]) => client !== '-'
  // the server itself passes their sound on: to a virtual microphone, or to the output that is really heard
  const passedOn = recorders.filter(each => !isProgram(each)).map(([, source]) => source)
  const monitorOf = (output: string) => sources.find(([, name]) => name === `${output}.monitor`)?.[0]
  const isChosen = ({ id, name }: SoundDevice) =>
    players.some(player => player[1] === id && isProgram(player)) && !passedOn.includes(monitorOf(name))
  const outputs = sinks.map(([id = '', name = '']) => ({ id, name }))
  return {
    outputs,
    played: outputs.filter(each => each.name === defaultName('Sink') || isChosen(each)),
    defaultInput: defaultName('Source'),
  }
}

/** The columns of each line: the id, a name or the device's id, the driver or the client. */
async function list(kind: string): Promise<string[][]> {
  const lines = (await pactl('list', 'short', kind)).split('\n')
  return lines.filter(Boolean).map(line => line.split('\t'))
}

async function pactl(...args: string[]): Promise<string> {
  return (await run('pactl', args, { env: env(), timeout: ANSWER_MS })).stdout
}
