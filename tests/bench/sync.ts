/*
 * Measures how long syncing holds up the event loop of this process, and counts the problems that
 * seeded convergence runs report. The two pause measures share a helper that forks this same file
 * as the backend, opens two devices against it and clears everything away afterwards. Started that
 * way, the file sends its port to the parent and serves until the parent disconnects. Imported, it
 * just offers its measures.
 */
import { fork } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { appendFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { answerOf } from '../../main/accounts/hosted-tables.ts'
import { indexEntry } from '../../main/library/meeting-folder.ts'
import { startBackend } from '../sync/backend.ts'
import { convergenceRun } from '../sync/convergence-run.ts'
import { type Device, openDevice } from '../sync/device.ts'
import { type Measure, median, milliseconds } from './measure.ts'

const LONGEST_PAUSE_MS = 50
const MEETINGS = 10_000
const MB = 2 ** 20

/** The backend is a process of its own, or its work would count as the device's pauses. */
async function withDevices<T>(work: (a: Device, b: Device) => Promise<T>): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-bench-'))
  const backend = fork(import.meta.filename, [folder])
  // The first message of the child is its port, so the devices are opened when the backend can
  // already be reached.
  const [port] = await once(backend, 'message')
  const [a, b] = [openDevice(join(folder, 'a'), port), openDevice(join(folder, 'b'), port)]
  try {
    return await work(a, b)
  } finally {
    // The devices close while the backend still runs, and the folder goes last because both sides
    // keep their files in it.
    await Promise.all([a.close(), b.close()])
    backend.kill()
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}

async function longestPause(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  // The monitor compares timer ticks with the time they were due, so it gets a few milliseconds to
  // start ticking before the work can block it.
  await sleep(5)
  await work()
  delays.disable()
  // The histogram counts in nanoseconds: 50,000,000 becomes 50 ms.
  return delays.max / 1e6
}

/**
 * Gives the device's folders and the backend's rows the same ids and the same date, so that a pull
 * has 10,000 meetings to compare and nothing to fetch.
 */
function pullWithoutChanges() {
  return withDevices(async a => {
    const date = new Date().toISOString()
    const entries = Array.from({ length: MEETINGS }, (_, i) => {
      const speakers = [
        { id: 0, label: 'Me' },
        { id: 1, label: `Person ${i % 300}` },
      ]
      const metadata = {
        meeting_id: crypto.randomUUID(),
        title: `Weekly meeting ${i}`,
        date,
        duration_seconds: 1800,
        languages_detected: ['en'],
        speakers,
        synced_at: date,
      }
      const folder = join(a.userData, 'meetings', `Tavrine_Meeting_${i}`)
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'metadata.json'), JSON.stringify(metadata))
      writeFileSync(join(folder, 'transcript.json'), '[]')
      return indexEntry(metadata, folder)
    })
    writeFileSync(join(a.userData, 'meetings-index-user-ann.json'), JSON.stringify(entries, null, 2))
    await answerOf(
      a.client.from('meetings').insert(entries.map(({ id }) => ({ id, date, updated_at: date, v: 2 }))),
    )
    // The first pull after a start is told in the detail alone. The ratio rests on the median of
    // five later ones, so one disturbed run does not decide it.
    const first = await longestPause(a.syncMeetings)
    const later = await median(5, () => longestPause(a.syncMeetings))
    const whole = await milliseconds(a.syncMeetings)
    const detail = `${later.toFixed(0)} ms in a pull of ${whole.toFixed(0)} ms; ${first.toFixed(0)} ms in the first after a start`
    return { ratio: later / LONGEST_PAUSE_MS, detail }
  })
}

function longRecording() {
  return withDevices(async (a, b) => {
    // the blob store's client loads with the first upload
    await a.saveMeeting('short', 'Short', randomBytes(5000))
    await a.syncMeetings()
    const file = join(await a.saveMeeting('long', 'Long'), 'audio.mp3')
    const piece = randomBytes(10 * MB)
    // Fifty pieces of 10 MB make the 500 MB that are checked for below. Appending them keeps no
    // more than one piece in memory.
    for (let i = 0; i < 50; i++) await appendFile(file, piece)
    const up = await longestPause(a.syncMeetings)
    const down = await longestPause(b.syncMeetings)
    // A transfer that broke off would show short pauses and pass for a good result, so the size on
    // the second device is checked. Without a path, statSync throws on the empty string.
    if (statSync((await b.recordings.getMeetingData('long'))?.audio_path ?? '').size !== 500 * MB)
      throw new Error('The recording did not arrive.')
    return {
      ratio: Math.max(up, down) / LONGEST_PAUSE_MS,
      detail: `${up.toFixed(0)} ms up, ${down.toFixed(0)} ms down`,
    }
  })
}

/**
 * Three seeds with 1,000 steps apiece make the 3,000 of the detail. The ratio is the plain number
 * of problems, hence the limit of 0 below.
 */
async function longConvergence() {
  const runs = await Promise.all([11, 12, 13].map(seed => convergenceRun(seed, 1000)))
  const problems = runs.flatMap(run => run.problems)
  const kills = runs.reduce((sum, run) => sum + run.kills, 0)
  return { ratio: problems.length, detail: [`3,000 steps with ${kills} kills`, ...problems].join('\n') }
}

// True in the forked child and false when the file is imported, so loading the measures starts no
// backend.
if (import.meta.main) {
  process.send?.((await startBackend({ logged: false, folder: process.argv[2] })).port)
  // The channel also closes when the parent dies without calling kill, and the backend then ends
  // instead of staying behind.
  process.on('disconnect', () => process.exit())
}

export const measures: Measure[] = [
  { name: 'longest pause of a pull of 10,000 unchanged meetings / 50 ms', limit: 1, run: pullWithoutChanges },
  { name: 'longest pause while 500 MB go up and down / 50 ms', limit: 1, run: longRecording },
  { name: 'problems after three devices worked at random', limit: 0, run: longConvergence },
]
