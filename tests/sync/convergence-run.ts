/*
 * Forks three device processes against one backend and has them carry out random acts. Each
 * reported act names the thing it touched, the value it made and, in `on`, the value it replaced.
 * Once syncing is quiet, the devices are compared with each other and with the acts, and the
 * backend's data is searched for readable text. Then older tables are put back, and everything is
 * checked again. Findings are gathered as texts and not thrown, so one run can report several.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Backend, startBackend } from './backend.ts'
import type { Act, commands } from './device-process.ts'
import { seededRandom } from './seeded-random.ts'

type Command = keyof typeof commands
type Contents = Awaited<ReturnType<typeof commands.contents>>

/** In every title, transcript, recording, name and note. */
const SECRET = 'quokka'
const MOST_QUIET_ROUNDS = 12
/** The clocks of any two devices are apart by so much. */
const CLOCK_GAP_MS = 10 * 60_000
/**
 * The numbers are relative weights with a sum of 102, so `editNote` comes up in about 8 of 102
 * steps and `kill` in 2.
 */
const ODDS: Array<[Command | 'kill', number]> = [
  ['newMeeting', 3],
  ['renameMeeting', 4],
  ['nameSpeaker', 4],
  ['correctLine', 4],
  ['askInChat', 3],
  ['openMeeting', 3],
  ['deleteMeeting', 2],
  ['restoreMeeting', 3],
  ['newNote', 2],
  ['editNote', 8],
  ['deleteNote', 1],
  ['pinNote', 3],
  ['learnItem', 3],
  ['hearItem', 6],
  ['correctItem', 3],
  ['tickItem', 3],
  ['moveItem', 3],
  ['deleteItem', 1],
  ['askHome', 4],
  ['newPerson', 3],
  ['editPerson', 6],
  ['mergePeople', 1],
  ['startSync', 12],
  ['sync', 12],
  ['setNetwork', 4],
  ['kill', 2],
]

/**
 * Answers carry no id, so the next message is taken as the answer to the last question. A device
 * must therefore be asked only one thing at a time.
 */
class DeviceProcess {
  readonly #args: string[]
  #child!: ChildProcess

  constructor(folder: string, port: number, clock: number) {
    // Kept for restarts: a device that was killed comes back with the same folder, port and clock,
    // and only its seed is new.
    this.#args = [folder, String(port), String(clock)]
  }

  async start(seed: number): Promise<void> {
    // The empty `execArgv` keeps the Node flags of the test runner from being passed on to the
    // child.
    this.#child = fork(join(import.meta.dirname, 'device-process.ts'), [...this.#args, String(seed)], {
      execArgv: [],
      silent: true,
    })
    // `silent` turns the output into pipes. Unless they are drained, a child that prints a lot
    // would block on a full pipe.
    this.#child.stdout?.resume()
    this.#child.stderr?.resume()
    // The child's first message says that it is ready. Without this wait it would be taken as the
    // answer to the first question.
    await this.#answer()
  }

  async ask<T = Act | undefined>(command: Command, ...given: string[]): Promise<T> {
    this.#child.send([command, ...given])
    return (await this.#answer()) as T
  }

  async kill(): Promise<void> {
    // `kill` returns false for a process that is already gone, and no further 'exit' would come
    // from it.
    if (this.#child.kill('SIGKILL')) await once(this.#child, 'exit')
  }

  async #answer(): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<{ result?: unknown }>()
    const ended = () => reject(new Error('A device ended by itself.'))
    // A device that dies while it is being asked rejects the question instead of leaving it open.
    // The exit listener is taken off after each answer, so a later deliberate kill does not
    // trigger it.
    this.#child.once('message', resolve).once('exit', ended)
    return (await promise.finally(() => this.#child.off('exit', ended))).result
  }
}

/**
 * Three devices with different clocks edit, delete, restore and merge at random, over a network that drops, delays
 * and repeats, and are killed in the middle of syncing. Twice the backend's data is put back to an older copy. The
 * seed fixes the steps, not the timing. Returns what is wrong once it is quiet.
 */
export async function convergenceRun(
  seed: number,
  steps: number,
): Promise<{ problems: string[]; kills: number }> {
  const random = seededRandom(seed)
  const backend = await startBackend()
  const devices = ['a', 'b', 'c'].map(
    (name, i) => new DeviceProcess(join(backend.folder, name), backend.port, i * CLOCK_GAP_MS),
  )
  // A weight of 3 becomes three equal entries, so an even pick from the list follows the weights.
  const choices = ODDS.flatMap(([command, weight]) => Array<Command | 'kill'>(weight).fill(command))
  // Each pick draws one number from the seeded sequence. Adding, removing or reordering draws
  // changes all later steps of a seed.
  const pick = <T>(list: T[]) => list[Math.floor(random() * list.length)] as T
  const acts: Act[] = []
  let kills = 0
  try {
    await Promise.all(devices.map((device, i) => device.start(seed + i)))
    for (let step = 0; step < steps; step++) {
      // With 300 steps the copy is made at step 100 and put back at step 150, so the backend
      // forgets what those two tables gained in 50 steps.
      if (step === Math.floor(steps / 3)) copyTables(backend)
      if (step === Math.floor(steps / 2)) putTablesBack(backend)
      // The step number makes each word unique, so a value that is found later can be traced to
      // the one act that made it.
      const [device, command, word] = [pick(devices), pick(choices), `${SECRET}-${step}`]
      if (command === 'kill') {
        await device.ask('startSync')
        // A pause of up to 40 ms lets the kill fall at different points of the sync that has just
        // been started.
        await sleep(random() * 40)
        await device.kill()
        // The seeds after kills are 10, 20 and so on above the first, so they do not repeat the
        // starting seeds, which are 0 to 2 above it.
        await device.start(seed + ++kills * 10)
        continue
      }
      const argument = command === 'setNetwork' ? pick(['flaky', 'flaky', 'offline']) : word
      const act = await device.ask(command, argument)
      if (act?.thing) acts.push(act)
      // edits are ordered by their millisecond
      await sleep(2)
    }

    // Searched before the devices settle as well, because settling can still replace rows and join
    // parts of uploads.
    const problems = leaks(backend)
    const check = async () => {
      if (!(await becomesQuiet(devices, backend))) problems.push('the devices keep pushing')
      const all = await Promise.all(devices.map(device => device.ask<Contents>('contents')))
      problems.push(...differences(all), ...losses(acts, all), ...leaks(backend))
      if (all.some(each => each.pending > 0)) problems.push('an outbox is not empty')
    }
    await becomesQuiet(devices, backend)
    acts.push(...(await directedActs(devices, backend, steps)))
    await check()
    // This is the copy from `directedActs`, made before its deletions and edits. The devices have
    // to bring the backend up to date again, and the second check expects no loss from it.
    putTablesBack(backend)
    await check()
    return { problems, kills }
  } finally {
    await Promise.all(devices.map(device => device.kill()))
    backend.close()
  }
}

/** What chance alone seldom brings about. Everybody is up to date before and in between. */
async function directedActs(devices: DeviceProcess[], backend: Backend, from: number): Promise<Act[]> {
  const [a, b, c] = devices as [DeviceProcess, DeviceProcess, DeviceProcess]
  const acts: Act[] = []
  // Counting goes on from the number of random steps. With 300 steps those used 0 to 299, and the
  // first word here ends in 301, so no word occurs twice.
  let n = from
  const act = async (device: DeviceProcess, command: Command, on?: string) => {
    const done = await device.ask(command, `${SECRET}-${++n}`, ...(on ? [on] : []))
    if (done) acts.push(done)
    return `id-${n}`
  }
  const [busy, deleted, restored, edited] = [
    await act(a, 'newMeeting'),
    await act(a, 'newMeeting'),
    await act(b, 'newMeeting'),
    await act(c, 'newMeeting'),
  ]
  const [note, deletedNote] = [await act(a, 'newNote'), await act(b, 'newNote')]
  const [pinned, ticked, corrected, moved] = [
    await act(b, 'newNote'),
    await act(a, 'learnItem'),
    await act(c, 'learnItem'),
    await act(a, 'learnItem'),
  ]
  await act(a, 'askHome')
  // For example, "id-312" becomes "person:quokka-312".
  const person = (await act(b, 'newPerson')).replace('id', `person:${SECRET}`)
  await becomesQuiet(devices, backend)
  // Replaces the copy from the random steps with a state that everybody shares.
  copyTables(backend)

  await act(a, 'deleteMeeting', deleted)
  await act(a, 'deleteMeeting', restored)
  await act(a, 'deleteNote', deletedNote)
  // Both devices change the same note and the same person with no sync asked for in between, so
  // two versions have to be merged.
  for (const device of [a, c]) {
    await act(device, 'editNote', note)
    await act(device, 'editPerson', person)
  }
  // the later of two acts is about another field, or comes from a meeting
  await act(b, 'editNote', pinned)
  // Adds an expectation that no device reports: the note must end up pinned and still contain the
  // text just written. It has to follow that edit directly, because `n` is still the edit's number
  // here.
  acts.push({ thing: `pinned ${pinned}`, made: `${SECRET}-${n}` })
  await act(c, 'pinNote', pinned)
  await act(b, 'tickItem', ticked)
  await act(a, 'moveItem', moved)
  await act(b, 'correctItem', corrected)
  for (const item of [ticked, corrected]) await act(a, 'hearItem', item)
  await act(c, 'hearItem', moved)
  for (const device of [b, b, a]) await act(device, 'askHome')
  // One device adds to the chat while offline. Meanwhile another adds to the same chat 31 times,
  // as the loop runs from 0 to 30, and syncs after each.
  await a.ask('setNetwork', 'offline')
  await act(a, 'askInChat', busy)
  // more versions than a device remembers, and from a clock that is ahead
  for (let i = 0; i <= 30; i++) {
    await act(b, 'askInChat', busy)
    await b.ask('sync')
  }
  await a.ask('setNetwork', 'good')
  await act(a, 'correctLine', edited)
  await a.ask('sync')
  await act(b, 'renameMeeting', edited)
  // Killed straight after renaming, with no sync asked for, so the new title has to survive on the
  // device itself.
  await b.kill()
  await b.start(from)
  await becomesQuiet(devices, backend)
  // Everybody is up to date at this point, so the device restores a meeting whose deletion has
  // already reached it.
  await act(b, 'restoreMeeting', restored)
  return acts
}

const PUT_BACK = ['meetings', 'memory_records']

/**
 * Temporary tables belong to the connection and are not listed in the main `sqlite_master`, so
 * `leaks` does not search the copies. The old copy is dropped first because this runs more than
 * once.
 */
function copyTables({ database }: Backend): void {
  for (const table of PUT_BACK)
    database.exec(
      `DROP TABLE IF EXISTS older_${table}; CREATE TEMP TABLE older_${table} AS SELECT * FROM ${table}`,
    )
}

/**
 * Only these two tables go back. The rest of the database and the blobs keep their present state,
 * so the backend's parts no longer match in age.
 */
function putTablesBack({ database }: Backend): void {
  for (const table of PUT_BACK)
    database.exec(`DELETE FROM main.${table}; INSERT INTO main.${table} SELECT * FROM older_${table}`)
}

/** Two rounds in a row in which nobody writes anything. */
async function becomesQuiet(devices: DeviceProcess[], { router }: Backend): Promise<boolean> {
  for (const device of devices) await device.ask('setNetwork', 'good')
  for (let round = 0, quiet = 0; round < MOST_QUIET_ROUNDS; round++) {
    // The last request serves as a bookmark. If it is no longer in the list, `lastIndexOf` gives
    // -1, the slice starts at 0, and all requests count as new.
    const before = router.requests.at(-1)
    for (const device of devices) await device.ask('sync')
    const requests = router.requests.slice(before ? router.requests.lastIndexOf(before) + 1 : 0)
    // Any request but a GET counts as writing, except the two memory calls that only ask. Rounds
    // that write, rest and rest give 0, 1 and 2, so the third one ends the wait.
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
      // latin1 turns each byte into one character, so the word can be found in binary data without
      // decoding errors.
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
  return ['meetings', 'notes', 'items', 'chats', 'contacts'].flatMap(kind => {
    // The ids of all devices are joined, so a thing that only one device has is compared too. It
    // counts as 'none' on the others and is reported as a difference.
    const ids = new Set(stores.flatMap(store => Object.keys(store[kind] ?? {})))
    return [...ids].flatMap(id => {
      const versions = stores.map(store => JSON.stringify(store[kind]?.[id]) ?? 'none')
      return new Set(versions).size > 1 ? [`${kind} ${id} differs: ${versions.join(' / ')}`] : []
    })
  })
}

/**
 * Compares the outcome with what the users did. Which of two acts came later is told by what the user saw, not by a
 * clock: a value may be gone only if somebody replaced it, or gave the same thing another value without seeing it.
 */
function losses(acts: Act[], all: Contents[]): string[] {
  // One device's contents are enough here, because `differences` reports separately when the
  // others hold something else. What was set aside is gathered from all of them.
  const { meetings, notes, items, chats, contacts } = JSON.parse(all[0]?.shared ?? '{}')
  const setAside = all.map(each => each.setAside).join()
  const problems: string[] = []
  const expectThat = (isKept: boolean, { thing, made }: Act, found: unknown) => {
    if (!isKept) problems.push(`${thing} lost ${made}: ${JSON.stringify(found)}`)
  }
  const actsOn = (...things: string[]) => acts.filter(({ thing }) => things.includes(thing))
  // whoever deleted a meeting saw it, and it may have come back without it
  const wentWithMeeting = ({ thing, made }: Act) =>
    actsOn(`deleted ${thing.split(' ')[1]}`).some(deletion => deletion.made.includes(`"${made}"`))
  // An act is replaced when another act on the same thing names its value in `on`. If two acts
  // both name quokka-5, neither replaces the other, both stay in `latest`, and either may win.
  const replacementsOf = ({ thing, made }: Act) => acts.filter(act => act.thing === thing && act.on === made)
  const isReplaced = (act: Act) => replacementsOf(act).length > 0
  const latest = acts.filter(act => !isReplaced(act))

  for (const act of latest) {
    // A thing reads as kind, id and sometimes a part: "title id-7" gives 'title' and 'id-7' with
    // an empty part.
    const [kind, id = '', part = ''] = act.thing.split(' ')
    const { made } = act
    if (wentWithMeeting(act)) continue
    const meeting = meetings[id]
    if (kind === 'title') {
      // a recording may have been deleted before it was uploaded
      const isWhole = meeting && meeting.sound !== 'none'
      expectThat(isWhole || actsOn(`deleted ${id}`).length > 0, act, meeting)
    }
    if (kind === 'chat') expectThat(!meeting || meeting.chat.includes(made), act, meeting?.chat)
    if (kind === 'line')
      expectThat(!meeting || meeting.lines[0] === made || setAside.includes(`"${made}"`), act, meeting?.lines)
    // For kinds other than title and speaker this gives undefined, and the check below is skipped.
    const shown = { title: meeting?.title, speaker: meeting?.speakers[part] }[kind ?? '']
    if (meeting && shown !== undefined) {
      // The value shown must come from some act, and whatever replaced it must have gone with a
      // deleted meeting. A value that was never replaced passes, since `every` is true for an
      // empty list.
      const isOneOfThem = acts.some(
        other =>
          other.thing === act.thing && other.made === shown && replacementsOf(other).every(wentWithMeeting),
      )
      expectThat(isOneOfThem, act, shown)
    }
    if (kind === 'home') {
      // The entry after a question should be its answer. If that entry starts with the secret
      // word, it is the next question, and this one was left unanswered.
      const answer = chats.home[chats.home.indexOf(made) + 1]
      expectThat(answer && !answer.startsWith(SECRET), act, chats.home)
    }
    if (kind === 'contact') expectThat(JSON.stringify(contacts).includes(`"${made}"`), act, contacts)
  }

  const deletedNotes = acts.filter(({ thing }) => thing.startsWith('deletedNote'))
  // Text that was in a note when a user deleted it counts as found, because the user saw it go.
  const noteTexts = JSON.stringify(notes) + deletedNotes.map(({ made }) => made).join()
  // All edits are checked here, not just the latest, because the texts of a note are merged and do
  // not replace each other. The full stop after the word keeps quokka-1 from matching quokka-12.
  for (const act of acts.filter(({ thing }) => thing.startsWith('note '))) {
    const isDeleted = actsOn(act.thing.replace('note', 'deletedNote')).length > 0
    expectThat(isDeleted || noteTexts.includes(`${act.made}.`), act, notes)
  }
  for (const act of deletedNotes) {
    const id = act.thing.split(' ')[1] ?? ''
    // A deletion has to hold only if the user had seen every edit of the note. An unseen edit may
    // bring the note back.
    const isAllSeen = actsOn(`note ${id}`).every(({ made }) => act.made.includes(`${made}.`))
    // a later pin keeps it, too
    expectThat(!isAllSeen || actsOn(`pin ${id}`).length > 0 || !(id in notes), act, notes[id])
  }

  const itemFields = ['statement', 'valid_to', 'due_date']
  for (const act of latest) {
    const [field = '', id = ''] = act.thing.split(' ')
    // Fields of deleted items are left to the check of deletions below.
    if (!itemFields.includes(field) || actsOn(`deletedItem ${id}`).length > 0) continue
    // no meeting takes back what the user wrote
    const isOneOfThem = latest.some(({ thing, made }) => thing === act.thing && made === items[id]?.[field])
    expectThat(isOneOfThem, act, items[id])
  }
  for (const act of acts.filter(({ thing }) => thing.startsWith('deletedItem'))) {
    const id = act.thing.split(' ')[1] ?? ''
    const edits = actsOn(...itemFields.map(field => `${field} ${id}`))
    // An edit that was replaced need not have been seen, as its value was no longer there to see.
    const isAllSeen = edits.every(edit => isReplaced(edit) || act.made.includes(`"${edit.made}"`))
    expectThat(!isAllSeen || !(id in items), act, items[id])
  }
  for (const act of acts.filter(({ thing }) => thing.startsWith('pinned'))) {
    const note = notes[act.thing.split(' ')[1] ?? '']
    expectThat(note?.pinned === 1 && note.text.includes(`${act.made}.`), act, note)
  }

  const about = (id: string) => acts.filter(({ thing }) => thing.split(' ')[1] === id)
  const isLatest = (act: Act) => !isReplaced(act)
  for (const id of new Set(acts.map(({ thing }) => thing.split(' ')[1] ?? ''))) {
    const history = about(id)
    // Acts are stored in the order in which the devices were asked, so the last one is the user's
    // final word on this id.
    const last = history.at(-1)
    const before = history.slice(0, -1)
    const wasEver = (kind: string) => before.filter(({ thing }) => thing.startsWith(kind)).length
    // what the user deleted had everything that others had done to it by then
    if (last?.thing === `deleted ${id}` && !wasEver('restored') && !wasEver('triedToRestore')) {
      // As with notes, one latest value that the deleting user had not seen is enough to allow the
      // meeting to come back.
      const isAllSeen = before.filter(isLatest).every(({ made }) => last.made.includes(`"${made}"`))
      expectThat(!isAllSeen || !(id in meetings), last, meetings[id])
    }
    // A final restore is held to its promise only after exactly one deletion. After several, the
    // meeting may be there or not.
    if (last?.thing === `restored ${id}` && wasEver('deleted') === 1)
      expectThat(id in meetings, last, 'nothing')
  }
  return problems
}
