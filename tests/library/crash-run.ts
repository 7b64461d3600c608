/*
 * Starts the busy program on a profile, kills it after a random time, and reads from its output
 * which steps it began and finished. These steps are folded into one record per meeting, which is
 * kept across the kills, so that a later crash must not undo what an earlier run had saved. After
 * each kill the library is opened anew, recovered and compared with the records. Recovery has to
 * come before the comparison, which counts leftovers of a recording as a problem.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Library, openLibrary } from '../support/library.ts'
import type { Step } from './busy-day.ts'

const program = join(import.meta.dirname, 'busy-day.ts')
/** The application's own runtime, whatever runs the tests. */
const node = join(import.meta.dirname, '..', '..', 'node_modules', '.bin', 'node')

const NOT_A_MEETING = 'Slides'

/** What the killed programs said of a meeting. An unfinished step may have happened or not. */
interface Told {
  /**
   * The least number of slices that must be found; more may be there, since a slice is written
   * before it is told.
   */
  slices: number
  lines: number
  /**
   * Each of these may be the title now: two or more while a change is unfinished, one after it is
   * told as done.
   */
  titles: string[]
  texts: string[]
  isSaved: boolean
  /** While a meeting is in the trash, edits find nobody. */
  wasTrashed: boolean
  /**
   * Set when a deletion is announced, before it happens, so the meeting may be there or not.
   */
  mayBeGone: boolean
}

/**
 * Uses one library again and again, each time until the process is killed at a random moment, and looks at it
 * after every kill. Returns everything that was lost, damaged, left behind or there twice.
 */
export async function crashRun(profile: string, kills: number): Promise<string[]> {
  const meetings = new Map<string, Told>()
  const problems: string[] = []
  // in an empty save folder, the end of a deletion waits for a disk that may be away
  await mkdir(join(openLibrary(profile).saveFolder, NOT_A_MEETING), { recursive: true })
  for (let kill = 1; kill <= kills; kill++) {
    for (const step of await runAndKill(profile)) take(step, meetings)
    const library = openLibrary(profile)
    await library.recordings.unfinished.recoverOrphanedPartials()
    await library.trash.list()
    for (const problem of await inspect(library, meetings)) problems.push(`kill ${kill}: ${problem}`)
    // The next run would use the same damaged library and report the same damage again, so the
    // first kill with a problem is the last.
    if (problems.length) break
  }
  return problems
}

async function runAndKill(profile: string): Promise<Step[]> {
  const child = spawn(node, [program, profile], { stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  let errors = ''
  child.stdout.on('data', data => {
    output += data
  })
  // The pipe has to be read even if nothing goes wrong, since a full one would block the child.
  child.stderr.on('data', data => {
    errors += data
  })
  // Listened for before the kill, so that the event can't be missed. It comes after the streams
  // have ended too, so the output is complete when it arrives.
  const ended = once(child, 'close')
  // one in four dies while it still recovers from the kill before
  if (Math.random() < 0.75) while (!output && child.exitCode === null) await wait(2)
  await wait(Math.random() * 250)
  child.kill('SIGKILL')
  await ended
  // A process ended by a signal has no exit code. A number here means that the program stopped or
  // failed before the kill.
  if (child.exitCode !== null) throw new Error(`The program ended by itself: ${errors}`)
  return output
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line))
}

function take(step: Step, meetings: Map<string, Told>): void {
  if (step.step === 'ready') return
  // The first step told of a meeting is 'recording', which comes after slice 0 was written: one
  // slice, no line yet. Title and text are those that the busy program records with.
  const told = meetings.get(step.id) ?? {
    slices: 1,
    lines: 0,
    titles: ['Weekly'],
    texts: ['line 0'],
    isSaved: false,
    wasTrashed: false,
    mayBeGone: false,
  }
  meetings.set(step.id, told)
  if (step.step === 'slice') told.slices = step.n + 1
  if (step.step === 'line') told.lines = step.n + 1
  if (step.step === 'saved') told.isSaved = true
  if (step.step === 'trashing') told.wasTrashed = true
  if (step.step === 'deleting') told.mayBeGone = true
  // An announced title is added to the old one, a finished one replaces them: ['Weekly'] becomes
  // ['Weekly', 'text 5'] and then ['text 5']. Texts go the same way.
  if (step.step === 'retitling') told.titles.push(step.text)
  if (step.step === 'retitled') told.titles = [step.text]
  if (step.step === 'rewriting') told.texts.push(step.text)
  if (step.step === 'rewritten') told.texts = [step.text]
}

async function inspect(library: Library, meetings: Map<string, Told>): Promise<string[]> {
  const { recordings, trash, saveFolder, userData } = library
  const problems: string[] = []
  const list = await recordings.getMeetingsList()
  const trashed = new Set((await trash.list()).map(({ id }) => id))
  const ids = list.map(({ id }) => id)
  if (new Set(ids).size < ids.length) problems.push('a meeting is listed twice')

  for (const { id, title } of list) {
    const told = meetings.get(id)
    const data = await recordings.getMeetingData(id)
    if (trashed.has(id)) problems.push(`${id} is listed and in the trash`)
    if (!data) problems.push(`${id} doesn't open`)
    // A meeting can be unknown here when the kill came after its first slice was written but
    // before that was told. There is nothing to compare it with.
    if (!data || !told) continue
    if (data.metadata.title !== title)
      problems.push(`${id} is listed as "${title}", not "${data.metadata.title}"`)
    const text = data.utterances[0]?.text ?? ''
    // what is deleted while it is saved may come back as it was recorded
    const isAsTold = !told.wasTrashed && !told.mayBeGone
    if (told.isSaved && isAsTold && !told.titles.includes(title))
      problems.push(`${id} lost a title for "${title}"`)
    if (told.lines > 0 && isAsTold && !told.texts.includes(text))
      problems.push(`${id} lost a transcript for "${text}"`)
    // Only a transcript as it was recorded is counted; a rewritten one has another text and its
    // own 20 lines.
    if (text === 'line 0' && data.utterances.length < told.lines) {
      problems.push(`${id} has ${data.utterances.length} of ${told.lines} lines`)
    }
    const starts = data.utterances.map(line => line.start)
    if (new Set(starts).size < starts.length) problems.push(`${id} has a line twice`)
    const audio = data.audio_path ? await readFile(data.audio_path) : Buffer.alloc(0)
    // A slice has 4096 bytes and its number at byte 4, so slice 2 has its number at 8196. An
    // incomplete slice at the end is rounded away and not counted.
    const slices = Math.floor(audio.length / 4096)
    if (slices < told.slices) problems.push(`${id} has ${slices} of ${told.slices} slices of sound`)
    for (let n = 0; n < slices; n++) {
      if (audio.readUInt32LE(n * 4096 + 4) !== n) problems.push(`${id} has a wrong slice ${n}`)
    }
  }
  for (const [id, told] of meetings) {
    // Being in the trash is as good as being listed; only an announced deletion excuses a meeting
    // that is in neither.
    if (!told.mayBeGone && !ids.includes(id) && !trashed.has(id)) problems.push(`${id} is lost`)
  }

  const folders = (await readdir(saveFolder).catch(() => [])).filter(
    name => ![NOT_A_MEETING, 'Tavrine Trash'].includes(name),
  )
  const listed = new Set(list.map(({ folder_path }) => basename(folder_path)))
  // Catches what a save or deletion that was cut off leaves: a folder on disk that no listed
  // meeting points to.
  for (const name of folders) if (!listed.has(name)) problems.push(`the folder ${name} belongs to nobody`)
  const inTrash = await readdir(join(saveFolder, 'Tavrine Trash')).catch(() => [])
  if (inTrash.length !== trashed.size)
    problems.push(`${inTrash.length} folders for ${trashed.size} in the trash`)

  for (const root of [saveFolder, userData]) {
    for (const file of await readdir(root, { recursive: true, withFileTypes: true }).catch(() => [])) {
      const path = join(file.parentPath, file.name)
      if (/\.(tmp|part)$|\.corrupt-/.test(path)) problems.push(`left behind: ${relative(root, path)}`)
      // Matched from the start of the path below the root, so only files at the top, or in a
      // folder so named there, count. The folder itself may stay when it is empty.
      if (file.isFile() && /^(partial-|recording-temp|meeting-changes)/.test(relative(root, path))) {
        problems.push(`left behind: ${relative(root, path)}`)
      }
      if (path.endsWith('.json')) {
        try {
          JSON.parse(await readFile(path, 'utf8'))
        } catch {
          problems.push(`half written: ${relative(root, path)}`)
        }
      }
    }
  }
  return problems
}
