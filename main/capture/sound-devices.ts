import { execFile, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'

const run = promisify(execFile)
const env = () => ({ ...process.env, LC_ALL: 'C' })
const ANSWER_MS = 5000

interface Output {
  /** Another one when it comes back, though its name is the same. */
  id: string
  /** What a recorder listens to. */
  monitor: string
}

export interface SoundDevices {
  outputs: Output[]
  /** Where the default output and every other that programs play to are heard. */
  played: Output[]
  /** What programs record unless they choose: without a microphone, the monitor of an output. */
  defaultInput: string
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
  const [info, list] = await Promise.all([pactl('info'), pactl('list')])
  const listed = list.split(/^(?=\S)/m)
  const all = (kind: string) => listed.filter(entry => entry.startsWith(`${kind} #`))
  const [outputs, inputs, players, recorders] = ['Sink', 'Source', 'Sink Input', 'Source Output'].map(all)
  const output = outputs!.find(each => field(each, 'Name') === field(info, 'Default Sink'))

  /** The server passes the sound of some outputs on: to the output that is really heard, or to a virtual microphone. */
  const heardAt = (each: string) => {
    const monitor = inputs!.find(input => field(input, 'Name') === field(each, 'Monitor Source')) ?? ''
    const copies = recorders!.filter(
      recorder => !isProgram(recorder) && field(recorder, 'Source') === idOf(monitor),
    )
    const makers = [each, ...copies].map(makerOf)
    const player = players!.find(other => !isProgram(other) && makers.includes(makerOf(other)))
    if (player) return outputs!.filter(other => idOf(other) === field(player, 'Sink'))
    return copies.length === 0 || each === output ? [each] : []
  }
  const isChosen = (each: string) =>
    players!.some(player => isProgram(player) && field(player, 'Sink') === idOf(each))
  const played = outputs!.filter(each => each === output || isChosen(each)).flatMap(heardAt)
  const asOutput = (each: string) => ({ id: idOf(each), monitor: field(each, 'Monitor Source') })
  return {
    outputs: outputs!.map(asOutput),
    played: [...new Set(played)].map(asOutput),
    defaultInput: field(info, 'Default Source'),
  }
}

/** One of the unindented "Name: value" lines of `info`, or one of the indented ones of a listed entry. */
function field(text: string, name: string): string {
  return new RegExp(`^\\t?${name}: (.+)$`, 'm').exec(text)?.[1] ?? ''
}

const idOf = (entry: string) => /#(\d+)/.exec(entry)?.[1] ?? ''
const isProgram = (stream: string) => field(stream, 'Client') !== 'n/a'

/** What made an output and the streams that belong to it: a module, or what PipeWire has in its place. */
function makerOf(entry: string): string {
  return (/node\.link-group = .+/.exec(entry) ?? /Owner Module: \d+/.exec(entry))?.[0] ?? entry
}

async function pactl(...args: string[]): Promise<string> {
  return (await run('pactl', args, { env: env(), timeout: ANSWER_MS })).stdout
}
