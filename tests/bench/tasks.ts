/*
 * Measures how long the main process is blocked when the Tasks view opens and when a task is
 * ticked, with thousands of commitments stored. It launches the app twice on one profile. The
 * first launch signs up and saves meetings with their notes; after it has quit, the commitments
 * are written straight into its database; the second launch carries the watcher and is measured.
 * Ids and sentences tie the stored rows to the meetings and notes from the first launch.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { MeetingNotes } from '../../common/meeting.ts'
import { openMemoryDb } from '../../main/memory/db/open.ts'
import { addDays, nowIso } from '../../main/memory/db/times.ts'
import { addEvidence } from '../../main/memory/rows/evidence.ts'
import { insertItem } from '../../main/memory/rows/items.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp, root } from '../support/launch.ts'
import { dataOf, saveMeeting, signUp } from '../support/seed.ts'
import type { Measure } from './measure.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const COMMITMENTS = 9000
const MEETINGS = 60
const ACTIONS = 20
const MAX_STALL_MS = 50
const TASK = 'Order the concrete'

/**
 * Transcript lines, note bullets and stored commitments all take their sentence from here, so the
 * same two numbers give the same text in all three. The wait for an opened Tasks view relies on it
 * too.
 */
const promise = (meeting: number, i: number) => `Send the harbour office plan ${meeting} of part ${i}`

async function addMeetings({ page }: App): Promise<string[]> {
  dataOf(await page.evaluate(() => pellwyn.memory.setSettings({ paused: true })))
  dataOf(await page.evaluate(task => pellwyn.memory.noteSave({ markdown: `Quay\n\n- [ ] ${task}` }), TASK))
  const ids: string[] = []
  for (let meeting = 0; meeting < MEETINGS; meeting++) {
    const lines = Array.from({ length: ACTIONS }, (_, i) => ['Me', promise(meeting, i)] as [string, string])
    const id = await saveMeeting(page, `Planning ${meeting}`, meeting, lines)
    const bullets = lines.map(([, text], i) => {
      const about = { speakerId: null, emoji: null, at: 0, ownerId: 0 }
      return { ...about, id: `${meeting}-${i}`, kind: 'action' as const, text, cite: i + 1 }
    })
    const notes: MeetingNotes = {
      version: 1,
      meeting_id: id,
      generated_at: nowIso(),
      source: 'consolidated',
      primary_language: 'en',
      sections: [{ id: 'ns', title: 'Plans', bullets }],
    }
    dataOf(await page.evaluate(([id, notes]) => pellwyn.notes.savePartial(id, notes), [id, notes] as const))
    ids.push(id)
  }
  return ids
}

/** Twenty from each meeting, and those of a year before them. */
function addCommitments(profile: string, meetingIds: string[]): void {
  // The middle of the file's name varies, so the database is found by its pattern in the profile.
  const name = readdirSync(profile).find(each => /^memory-.*\.sqlite$/.test(each))
  const db = openMemoryDb(join(profile, name ?? ''))
  db.tx(() => {
    for (let n = 0; n < COMMITMENTS; n++) {
      // Row 1234 falls to meeting 61 as part 14. There are 60 saved meetings, so rows 0 to 1199
      // get real ids, and the other 7,800 get made-up ones from "earlier-60" to "earlier-449".
      // Each meeting lies a day further back than the one before it.
      const meeting = Math.floor(n / ACTIONS)
      const meetingId = meetingIds[meeting] ?? `earlier-${meeting}`
      const { id, statement, dedupe_key } = insertItem(db, {
        kind: 'commitment',
        epistemic: 'fact',
        origin: 'ai_inferred',
        status: 'active',
        subjectId: 'person:self',
        ownerId: 'person:self',
        predicate: 'commitment',
        statement: promise(meeting, n % ACTIONS),
        observedAt: addDays(nowIso(), -meeting),
        sourceMeetingId: meetingId,
        sticky: false,
        confidence: 0.7,
        createdBy: 'extraction:',
      })
      // The quote is the statement itself, and the utterance number repeats within a meeting just
      // as the parts do.
      const said = { meetingId, utteranceId: `u${n % ACTIONS}`, quote: statement, verified: true }
      addEvidence(db, 'item', id, said, dedupe_key)
    }
    // a backend that takes in a year at once is no part of it
    db.exec('DELETE FROM sync_outbox')
  })
  db.close()
}

/** The longest time for which the main process answers nobody, while Tasks opens and while one is ticked. */
async function stalls(): Promise<{ ratio: number; detail: string }> {
  // Reassigned at the second launch, so that the clean-up at the end discards the app that is
  // running then.
  let app = await launchApp()
  try {
    const { profile } = app
    await signUp(app.page, 'ada@example.com')
    const ids = await addMeetings(app)
    // The database is written from this process next, so the app has to let go of it first.
    await app.quit()
    addCommitments(profile, ids)
    const watcher = join(root, 'tests', 'support', 'watch-main-loop.ts')
    app = await launchApp({ profile, env: { NODE_OPTIONS: `--import ${watcher}` } })
    // what a start puts off is not part of it
    await sleep(10_000)
    /** Since the last call. */
    const longestStall = async () => {
      // Remembers how much output there was before the signal, so that an older report is not read
      // as the answer to this one.
      const known = app.output.length
      app.process.kill('SIGUSR2')
      // a process that stands still answers later
      for (;;) {
        const stall = /longest stall (\d+)/.exec(app.output.slice(known))?.[1]
        // The match is still a string here, so a stall of "0" counts as an answer as well.
        if (stall) return Number(stall)
        await sleep(50)
      }
    }
    const stallDuring = async (work: () => Promise<unknown>) => {
      // Asked for its side effect: what happened before the work is reported now and stays out of
      // the next figure.
      await longestStall()
      await work()
      // what is reloaded follows
      await sleep(2000)
      return longestStall()
    }
    const { page } = app
    await page.evaluate(() => __meetingStore.getState().setCurrentView('notes'))
    await sleep(2000)
    // The view counts as open when a commitment of the first meeting is on the page.
    const opening = await stallDuring(async () => {
      await page.getByText('Tasks', { exact: true }).click()
      await page.getByText(promise(0, 3)).waitFor()
    })
    const ticking = await stallDuring(() => page.getByRole('checkbox', { name: TASK }).click())
    // The worse of the two decides: 30 ms for opening and 45 ms for ticking give 0.9.
    return {
      ratio: Math.max(opening, ticking) / MAX_STALL_MS,
      detail: `opening ${opening} ms, ticking ${ticking} ms`,
    }
  } finally {
    await app.discard()
  }
}

export const measures: Measure[] = [
  {
    name: `longest stall of the main loop while Tasks opens and one is ticked, with ${COMMITMENTS} commitments / ${MAX_STALL_MS} ms`,
    limit: 1,
    run: stalls,
  },
]
