/*
 * Measures how much processor time the app uses while nobody touches it, with 1,000 indexed
 * meetings in its memory. A first start fills the profile and waits for the indexing to end; a
 * second start on the same profile is the one that is watched. The time comes from two readings of
 * `/proc`, summed over the app's process and its descendants, so this runs on Linux only.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { generatedMeeting, PEOPLE } from '../support/generated-meetings.ts'
import { launchApp } from '../support/launch.ts'
import { meetingDataOf } from '../support/memory.ts'
import { dataOf, editVault, signUp } from '../support/seed.ts'
import type { Measure } from './measure.ts'

declare const pellwyn: Pellwyn

const MEETINGS = 1_000
const MINUTES_EACH = 2
/** Until a start's garbage is collected and its first sync is over. */
const SETTLE_MS = 60_000
/** Two pulls of the meetings, and every other regular poll at least once. */
const WATCH_MS = 200_000
/**
 * `/proc` counts in clock ticks, and 10 ms each means 100 ticks a second, as is usual on Linux.
 */
const MS_PER_TICK = 10

async function fillMemory(page: Page): Promise<void> {
  await signUp(page, 'ada@example.com')
  await editVault(
    page,
    PEOPLE.map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  for (let i = 0; i < MEETINGS; i++) {
    // The fresh id replaces the generated one, before the data is built from it.
    const meeting = meetingDataOf({ ...generatedMeeting(i, MINUTES_EACH), id: crypto.randomUUID() })
    const saved = await page.evaluate(json => {
      const { metadata, utterances } = JSON.parse(json)
      return pellwyn.files.saveMeeting(metadata.meeting_id, metadata, utterances)
    }, JSON.stringify(meeting))
    dataOf(saved)
  }
  // Indexing goes on in the background after the saves, so this asks every five seconds until all
  // meetings are in and no job waits. An error in the status ends the wait by throwing; there is
  // no time limit of its own.
  for (;;) {
    const status = dataOf(await page.evaluate(() => pellwyn.memory.status()))
    if (status.lastError) throw new Error(status.lastError)
    if (status.indexedMeetings === MEETINGS && status.pendingJobs === 0) return
    await sleep(5_000)
  }
}

/** Processor time so far of a process and all below it, those that have ended included. */
function cpuMs(pid: number): number {
  const processes = readdirSync('/proc').flatMap(name => {
    try {
      // The command name stands in brackets and may hold spaces, so the fields are counted from
      // behind it. There, 1 is the parent's pid and 11 to 14 are user and system time, first the
      // process's own, then that of its ended children it has waited for.
      const fields = readFileSync(`/proc/${name}/stat`, 'utf8').split(') ').at(-1)!.split(' ').map(Number)
      const ticks = fields.slice(11, 15).reduce((sum, each) => sum + each)
      return [{ pid: Number(name), parent: fields[1], ticks }]
    } catch {
      // An entry without a readable stat file, or a process that ends between the listing and the
      // reading, counts for nothing.
      return []
    }
  })
  const ticksFrom = (top: (typeof processes)[number]): number =>
    processes.reduce((sum, each) => sum + (each.parent === top.pid ? ticksFrom(each) : 0), top.ticks)
  return ticksFrom(processes.find(each => each.pid === pid)!) * MS_PER_TICK
}

async function idleWithFullMemory(): Promise<{ ratio: number; detail: string }> {
  let app = await launchApp()
  try {
    await fillMemory(app.page)
    await app.quit()
    // A new start leaves behind whatever the first one built up in its processes while indexing.
    app = await launchApp({ profile: app.profile })
    await app.page.getByText('Meeting ').first().waitFor()
    // This ends the driver's connection, while the app's process lives on and is read by pid
    // below.
    await app.browser.close()
    await sleep(SETTLE_MS)
    const before = cpuMs(app.process.pid!)
    await sleep(WATCH_MS)
    const used = cpuMs(app.process.pid!) - before
    // The limit of 0.02 allows 4,000 ms of processor time in the 200 s.
    return { ratio: used / WATCH_MS, detail: `${used} ms in ${WATCH_MS / 1000} s` }
  } finally {
    await app.discard()
  }
}

export const measures: Measure[] = [
  {
    name: 'processor time of all processes, idle with 1,000 meetings in the memory / one core',
    limit: 0.02,
    run: idleWithFullMemory,
  },
]
