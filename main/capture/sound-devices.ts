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
  /** Where everything is heard that programs play, or may play next. */
  outputs: Output[]
  /** The monitor, or microphone, that each program records, by its process id. */
  recorded: Map<string, string>
}

/** Linux: tells the devices now, when they change or programs play to others, and when it is told to `look`. */
export function watchSoundDevices(
  changed: (devices: SoundDevices) => void,
  failed: (error: Error) => void,
): { look: () => void; stop: () => void } {
  let isEnded = false
  let isLooking = false
  let isOutdated = false
  const look = async () => {
    isOutdated = true
    if (isLooking || isEnded) return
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
  const pactl = spawn('pactl', ['subscribe'], {
    env: env(),
    stdio: ['ignore', 'pipe', 'ignore'],
    // a terminal that closes would end it
    detached: true,
  })
  // looking fails too then
  pactl.on('error', () => {})
  createInterface(pactl.stdout).on('line', line => {
    if (/ on (?:server|sink-input) |'(?:new|remove)' on sink /.test(line)) void look()
  })
  void look()
  const stop = () => {
    isEnded = true
    pactl.kill()
  }
  return { look, stop }
}

async function soundDevices(): Promise<SoundDevices> {
  const [info, list] = await Promise.all([pactl('info'), pactl('list')])
  const listed = list.split(/^(?=\S)/m)
  const all = (kind: string) => listed.filter(entry => entry.startsWith(`${kind} #`))
  const [outputs, inputs, players, recorders] = ['Sink', 'Source', 'Sink Input', 'Source Output'].map(all)
  const output = outputs!.find(each => field(each, 'Name') === field(info, 'Default Sink'))

  /** The server passes the sound of some outputs on: to the output that is really heard, or to a virtual microphone. */
  const heardAt = (each: string, before: string[] = []): string[] => {
    if (before.includes(each)) return [each]
    const monitor = inputs!.find(input => field(input, 'Name') === field(each, 'Monitor Source')) ?? ''
    const copies = recorders!.filter(
      recorder => !isProgram(recorder) && field(recorder, 'Source') === idOf(monitor),
    )
    const makers = [each, ...copies].map(makerOf)
    const player = players!.find(other => !isProgram(other) && makers.includes(makerOf(other)))
    const next = outputs!.find(other => player && idOf(other) === field(player, 'Sink'))
    if (next) return heardAt(next, [...before, each])
    return copies.length === 0 || each === output ? [each] : []
  }
  /** Nothing yet, or programs. What only the server plays to may be a virtual microphone. */
  const isForPrograms = (each: string) => {
    const heard = players!.filter(player => field(player, 'Sink') === idOf(each))
    return heard.length === 0 || heard.some(isProgram)
  }
  const heard = outputs!.filter(each => each === output || isForPrograms(each)).flatMap(each => heardAt(each))
  const names = new Map(inputs!.map(input => [idOf(input), field(input, 'Name')]))
  return {
    outputs: Array.from(new Set(heard), each => ({ id: idOf(each), monitor: field(each, 'Monitor Source') })),
    recorded: new Map(recorders!.map(each => [processOf(each), names.get(field(each, 'Source')) ?? ''])),
  }
}

/** One of the unindented "Name: value" lines of `info`, or one of the indented ones of a listed entry. */
function field(text: string, name: string): string {
  return new RegExp(`^\\t?${name}: (.+)$`, 'm').exec(text)?.[1] ?? ''
}

const idOf = (entry: string) => /#(\d+)/.exec(entry)?.[1] ?? ''
const processOf = (stream: string) => /application\.process\.id = "(\d+)"/.exec(stream)?.[1] ?? ''
const isProgram = (stream: string) => field(stream, 'Client') !== 'n/a'

/** What made an output and the streams that belong to it: a module, or what PipeWire has in its place. */
function makerOf(entry: string): string {
  return (/node\.link-group = .+/.exec(entry) ?? /Owner Module: \d+/.exec(entry))?.[0] ?? entry
}

async function pactl(...args: string[]): Promise<string> {
  return (await run('pactl', args, { env: env(), timeout: ANSWER_MS })).stdout
}
