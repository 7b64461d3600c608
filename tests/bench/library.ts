/*
 * Measures the meeting library on a real disk, without the app's window: the speed of listing and
 * saving against plain file work, the longest stop of the main loop, and what is lost when the
 * process is killed. The first three work in a temporary library that `inLibrary` makes and
 * removes, while the kills use profiles of their own. Listing and saving go through `alternating`,
 * which gives the middle time of the library and of the bare work. The large transcript and sound
 * are built once, when the module loads, and shared by the runs.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, open, readFile, rm } from 'node:fs/promises'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import type { MeetingIndexEntry, MeetingMetadata, Utterance } from '../../common/meeting.ts'
import { crashRun } from '../library/crash-run.ts'
import { type Library, openLibrary } from '../support/library.ts'
import { type Measure, median, milliseconds } from './measure.ts'

const MEETINGS = 10_000
const TWO_HOURS = 7200
const MAX_PAUSE_MS = 50
const KILLS = 400

/**
 * Every fiftieth entry is dated 1e10 ms, about 116 days, earlier than its place suggests, while
 * `created_at` keeps the even steps of an hour. The entries are therefore not in the order of
 * their dates.
 */
function index(saveFolder: string): MeetingIndexEntry[] {
  return Array.from({ length: MEETINGS }, (_, i) => ({
    id: `meeting-${i}`,
    title: `Weekly planning of the harbour project ${i}`,
    // as people record them, with now and then an older one imported
    date: new Date(1.75e12 - i * 3.6e6 - (i % 50 ? 0 : 1e10)).toISOString(),
    duration_seconds: 1800 + i,
    languages_detected: ['en', 'ja'],
    speaker_count: 4,
    participants: ['Me', 'Anna Lindqvist', '田中 健', 'Joan'],
    folder_path: join(saveFolder, `Tavrine_Meeting_${i}`),
    created_at: new Date(1.75e12 - i * 3.6e6).toISOString(),
  }))
}

/** 150 words a minute, each with its own times. */
function twoHours(): Utterance[] {
  return Array.from({ length: TWO_HOURS / 6 }, (_, n) => {
    const speaker = n % 4
    const words = Array.from({ length: 15 }, (_, i) => {
      const start = n * 6 + i * 0.4
      const times = { start, end: start + 0.36, confidence: 0.9731 }
      return { word: 'harbour', punctuated_word: 'harbour,', ...times, speaker, language: 'en', sp: true }
    })
    const text = words.map(word => word.punctuated_word).join(' ')
    // `speaker && 1` puts speaker 0 on channel 0 and speakers 1 to 3 on channel 1.
    const line = {
      id: `line-${n}`,
      speaker_id: speaker,
      channel: speaker && 1,
      text,
      start: n * 6,
      end: n * 6 + 6,
    }
    return { ...line, language: 'en', confidence: 0.97, is_final: true, words }
  })
}

const lines = twoHours()
/** MP3 at 128 kbit/s. */
const sound = Buffer.concat([Buffer.from('ID3'), Buffer.alloc(TWO_HOURS * 16_000, 7)])

function metadata(id: string): MeetingMetadata {
  return {
    meeting_id: id,
    title: 'Harbour',
    date: new Date().toISOString(),
    duration_seconds: TWO_HOURS,
    languages_detected: ['en'],
    speakers: [0, 1, 2, 3].map(speaker => ({ id: speaker, label: `Speaker ${speaker}` })),
  }
}

/** The middle times of two things that take turns, so that a busy moment of the machine meets both. */
async function alternating(times: number, ours: () => Promise<number>, bare: () => Promise<number>) {
  // The results of this first pair are dropped, so that one-time costs stay out. The order matters
  // as well: in `saving`, `ours` collects the files that `bare` then writes.
  await ours()
  await bare()
  const others: number[] = []
  const time = await median(times, async () => {
    others.push(await bare())
    return ours()
  })
  // Nothing is measured here. `median` calls its work exactly `times` times, which empties the
  // list of that many results collected above.
  return [time, await median(times, () => others.pop()!)] as const
}

/**
 * The folder goes even when the work throws. `userData` has to be made first, as `fillIndex`
 * writes straight into it.
 */
async function inLibrary<T>(work: (library: Library) => Promise<T>): Promise<T> {
  const profile = mkdtempSync(join(tmpdir(), 'tavrine-bench-'))
  const library = openLibrary(profile)
  mkdirSync(library.userData)
  try {
    return await work(library)
  } finally {
    rmSync(profile, { recursive: true })
  }
}

function fillIndex({ userData, saveFolder }: Library): string {
  const path = join(userData, 'meetings-index-anna.json')
  writeFileSync(path, JSON.stringify(index(saveFolder), null, 2))
  return path
}

function listing(): Promise<{ ratio: number; detail: string }> {
  return inLibrary(async library => {
    const path = fillIndex(library)
    // The yardstick reads and parses the very file that the library lists from, so the ratio shows
    // what the library adds.
    const bare = () => milliseconds(async () => JSON.parse((await readFile(path)).toString()))
    const ours = () => milliseconds(() => library.recordings.getMeetingsList())
    const [time, plain] = await alternating(31, ours, bare)
    return { ratio: time / plain, detail: `${time.toFixed(1)} ms, the file alone ${plain.toFixed(1)} ms` }
  })
}

function saving(): Promise<{ ratio: number; detail: string }> {
  return inLibrary(async ({ recordings, saveFolder }) => {
    const files: Array<[name: string, content: Buffer]> = []
    const ours = async () => {
      const id = recordings.generateMeetingId()
      let folder = ''
      const time = await milliseconds(async () => {
        folder = await recordings.saveMeeting(id, metadata(id), lines, { audioBytes: sound })
      })
      // The first save's files are kept in memory with their contents, so the bare writing
      // produces the same names and bytes. Reading them falls outside the timed part.
      if (!files.length)
        for (const name of readdirSync(folder)) files.push([name, await readFile(join(folder, name))])
      // Deleting is not timed either; it keeps the library from growing by a meeting with each
      // run.
      await recordings.deleteMeeting(id)
      return time
    }
    // a save that says "done" is on the disk, so the bare writing gets there too
    const bare = async () => {
      const folder = join(saveFolder, 'bare')
      const time = await milliseconds(async () => {
        await mkdir(folder)
        for (const [name, content] of files) {
          const file = await open(join(folder, name), 'w')
          await file.writeFile(content)
          await file.sync()
          await file.close()
        }
      })
      // `mkdir` fails on a folder that exists, so each run has to clear its own away.
      await rm(folder, { recursive: true })
      return time
    }
    const [time, plain] = await alternating(15, ours, bare)
    return { ratio: time / plain, detail: `${time.toFixed()} ms, its files alone ${plain.toFixed()} ms` }
  })
}

/** How long the main loop stands still at most while a full library is used. */
function pauses(): Promise<{ ratio: number; detail: string }> {
  return inLibrary(async library => {
    fillIndex(library)
    const { recordings } = library
    const longest = new Map<string, number>()
    // `look` runs once per turn of the event loop and notes the time since its last run. Work that
    // holds the loop for 40 ms delays the next `look` by as much, and that gap becomes the pause.
    // Waiting for the disk without blocking adds nothing.
    const watch = async (name: string, work: () => Promise<unknown>) => {
      let last = performance.now()
      let pause = 0
      let isOver = false
      const look = () => {
        pause = Math.max(pause, performance.now() - last)
        last = performance.now()
        if (!isOver) setImmediate(look)
      }
      setImmediate(look)
      await work()
      isOver = true
      // The work may have held the loop right up to its end, with no `look` since; the time from
      // the last one covers that stretch. The `look` still queued runs once more and then stops,
      // without touching this result.
      longest.set(name, Math.max(pause, performance.now() - last))
    }
    // The steps depend on their order, since all those after the save use its meeting and the
    // delete takes it away again. Every run thus meets the same full library.
    const run = async () => {
      const id = recordings.generateMeetingId()
      await watch('list', () => recordings.getMeetingsList())
      await watch('save', () => recordings.saveMeeting(id, metadata(id), lines, { audioBytes: sound }))
      await watch('open', () => recordings.getMeetingData(id))
      await watch('rename a speaker', () => recordings.updateSpeakerLabel(id, 1, 'Anna'))
      await watch('replace the transcript', () =>
        recordings.updateTranscript(id, lines, metadata(id).speakers),
      )
      await watch('rename', () => recordings.updateMeetingTitle(id, 'Pier'))
      await watch('delete', () => recordings.deleteMeeting(id))
      return Math.max(...longest.values())
    }
    // This run's result is dropped, so first-use costs don't count.
    await run()
    const pause = await median(7, run)
    // The map holds one figure per step and each run overwrites it, so the detail comes from the
    // last run, not from the one in the middle.
    const detail = [...longest].map(([name, ms]) => `${name} ${ms.toFixed()}`).join(', ')
    return { ratio: pause / MAX_PAUSE_MS, detail: `${pause.toFixed(1)} ms; last run: ${detail}` }
  })
}

/** Every kill is followed by a look at the whole library. */
async function kills(): Promise<{ ratio: number; detail: string }> {
  // With eight or more processors, eight runs make 50 kills each. A number that doesn't divide 400
  // is rounded up: six runs make 67 each.
  const runs = Math.min(8, availableParallelism())
  const { log, warn } = console
  // The console is shared by all the runs, so it is silenced before the first starts and restored
  // only after the last has ended.
  console.log = console.warn = () => {}
  const problems = await Promise.all(
    Array.from({ length: runs }, async () => {
      const profile = mkdtempSync(join(tmpdir(), 'tavrine-crash-'))
      const found = await crashRun(profile, Math.ceil(KILLS / runs))
      // A profile in which something was found stays on the disk, and its path leads the message,
      // so that the damage can be looked at.
      if (!found.length) rmSync(profile, { recursive: true })
      return found.map(problem => `${profile} ${problem}`)
    }),
  )
  Object.assign(console, { log, warn })
  const found = problems.flat()
  // With a limit of 0, a single problem, 1 / 400 = 0.0025, already exceeds it.
  return { ratio: found.length / KILLS, detail: found.slice(0, 5).join('; ') || `${KILLS} kills` }
}

export const measures: Measure[] = [
  { name: 'listing 10,000 meetings / reading and parsing their index', limit: 3, run: listing },
  { name: 'saving a two-hour meeting / writing its files', limit: 1.5, run: saving },
  { name: 'longest pause of the main loop with 10,000 meetings / 50 ms', limit: 1, run: pauses },
  { name: 'meetings lost, damaged or doubled / kills in the middle of work', limit: 0, run: kills },
]
