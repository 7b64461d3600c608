import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Backend, startBackend } from './backend.ts'
import type { commands } from './device-process.ts'
import { seededRandom } from './seeded-random.ts'

type Command = keyof typeof commands
type Contents = Awaited<ReturnType<typeof commands.contents>>

/** In every title, transcript, recording, name and note. */
const SECRET = 'quokka'
const MOST_QUIET_ROUNDS = 12
const ODDS: Array<[Command | 'kill', number]> = [
  ['newMeeting', 3],
  ['renameMeeting', 8],
  ['deleteMeeting', 2],
  ['restoreMeeting', 3],
  ['newNote', 2],
  ['editNote', 8],
  ['deleteNote', 1],
  ['newPerson', 3],
  ['editPerson', 6],
  ['mergePeople', 1],
  ['startSync', 12],
  ['sync', 12],
  ['setNetwork', 4],
  ['kill', 2],
]

class DeviceProcess {
  readonly #args: string[]
  #child!: ChildProcess

  constructor(folder: string, port: number) {
    this.#args = [folder, String(port)]
  }

  async start(seed: number): Promise<void> {
    this.#child = fork(join(import.meta.dirname, 'device-process.ts'), [...this.#args, String(seed)], {
      execArgv: [],
      silent: true,
    })
    this.#child.stdout?.resume()
    this.#child.stderr?.resume()
    await this.#answer()
  }

  async ask<T = string | undefined>(command: Command, word = ''): Promise<T> {
    this.#child.send([command, word])
    return (await this.#answer()) as T
  }

  async kill(): Promise<void> {
    if (this.#child.kill('SIGKILL')) await once(this.#child, 'exit')
  }

  async #answer(): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<{ result?: unknown }>()
    const ended = () => reject(new Error('A device ended by itself.'))
    this.#child.once('message', resolve).once('exit', ended)
    return (await promise.finally(() => this.#child.off('exit', ended))).result
  }
}

/**
 * Three devices edit, delete, restore and merge at random, over a network that drops, delays and repeats, and are
 * killed in the middle of syncing. The seed fixes the steps, not the timing. Returns what is wrong once it is quiet.
 */
export async function convergenceRun(
  seed: number,
  steps: number,
): Promise<{ problems: string[]; kills: number }> {
  const random = seededRandom(seed)
  const backend = await startBackend()
  const devices = ['a', 'b', 'c'].map(name => new DeviceProcess(join(backend.folder, name), backend.port))
  const choices = ODDS.flatMap(([command, weight]) => Array<Command | 'kill'>(weight).fill(command))
  const pick = <T>(list: T[]) => list[Math.floor(random() * list.length)] as T
  /** The word of the last edit of each meeting and note; null once it was deleted anywhere. */
  const last = { Meeting: new Map<string, string | null>(), Note: new Map<string, string | null>() }
  let deletedText = ''
  let kills = 0
  try {
    await Promise.all(devices.map((device, i) => device.start(seed + i)))
    for (let step = 0; step < steps; step++) {
      const [device, command, word] = [pick(devices), pick(choices), `${SECRET}-${step}`]
      if (command === 'kill') {
        await device.ask('startSync')
        await sleep(random() * 40)
        await device.kill()
        await device.start(seed + ++kills * 10)
        continue
      }
      const answer = await device.ask(
        command,
        command === 'setNetwork' ? pick(['flaky', 'flaky', 'offline']) : word,
      )
      const edits = last[command.endsWith('Note') ? 'Note' : 'Meeting']
      const id = answer?.split(' ')[0]
      if (command === 'deleteNote') deletedText += answer
      if (id) edits.set(id, /^(delete|restore)/.test(command) || edits.get(id) === null ? null : word)
      // edits are ordered by their millisecond
      await sleep(2)
    }

    const problems = leaks(backend)
    if (!(await becomesQuiet(devices, backend))) problems.push('the devices keep pushing')
    const all = await Promise.all(devices.map(device => device.ask<Contents>('contents')))
    const [{ shared } = { shared: '' }] = all
    problems.push(...differences(all))
    if (all.some(each => each.pending > 0)) problems.push('an outbox is not empty')
    const { meetings } = JSON.parse(shared)
    for (const [id, word] of last.Meeting) {
      if (word && (meetings[id]?.title !== word || meetings[id].sound === 'none'))
        problems.push(`meeting ${id} lost ${word}: ${JSON.stringify(meetings[id])}`)
    }
    for (const [id, word] of last.Note) {
      if (word && !(shared + deletedText).includes(`${word}.`)) problems.push(`note ${id} lost ${word}`)
    }
    return { problems: [...problems, ...leaks(backend)], kills }
  } finally {
    await Promise.all(devices.map(device => device.kill()))
    backend.close()
  }
}

/** Two rounds in a row in which nobody writes anything. */
async function becomesQuiet(devices: DeviceProcess[], { router }: Backend): Promise<boolean> {
  for (const device of devices) await device.ask('setNetwork', 'good')
  for (let round = 0, quiet = 0; round < MOST_QUIET_ROUNDS; round++) {
    const before = router.requests.at(-1)
    for (const device of devices) await device.ask('sync')
    const requests = router.requests.slice(before ? router.requests.lastIndexOf(before) + 1 : 0)
    quiet = requests.some(({ method, path }) => method !== 'GET' && !/memory_(pull|sync_status)/.test(path))
      ? 0
      : quiet + 1
    if (quiet === 2) return true
  }
  return false
}

function leaks({ router, database, folder }: Backend): string[] {
  const tables = database.prepare(`SELECT name FROM sqlite_master WHERE type = 'table'`).all()
  const readBlob = (file: string) => {
    try {
      return readFileSync(join(folder, 'blobs', file), 'latin1')
    } catch {
      // a part that was joined into its object meanwhile
      return ''
    }
  }
  const places = {
    requests: JSON.stringify(router.requests),
    tables: JSON.stringify(tables.map(({ name }) => database.prepare(`SELECT * FROM ${name}`).all())),
    blobs: readdirSync(join(folder, 'blobs')).map(readBlob).join(),
  }
  return Object.entries(places).flatMap(([place, text]) =>
    text.includes(SECRET) ? [`readable text in the backend's ${place}`] : [],
  )
}

function differences(all: Contents[]): string[] {
  const stores = all.map(({ shared }): Record<string, Record<string, unknown>> => JSON.parse(shared))
  return ['meetings', 'notes', 'contacts'].flatMap(kind => {
    const ids = new Set(stores.flatMap(store => Object.keys(store[kind] ?? {})))
    return [...ids].flatMap(id => {
      const versions = stores.map(store => JSON.stringify(store[kind]?.[id]) ?? 'none')
      return new Set(versions).size > 1 ? [`${kind} ${id} differs: ${versions.join(' / ')}`] : []
    })
  })
}
