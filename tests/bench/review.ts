/*
 * Measures how smoothly the page shows a transcript of five hours. The meeting is saved through
 * the application's own bridge, then a function is started in the page that opens, searches,
 * scrolls and corrects it eight times and notes the longest gap between frames for each step. The
 * driver disconnects meanwhile and comes back for the figures, which wait in global variables of
 * the page. The slowest step decides the ratio.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { StoredLine } from '../../common/meeting.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { launchApp } from '../support/launch.ts'
import { type Measure, middle } from './measure.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const LINES = 5000
const MAX_FRAME_MS = 50

/** Five hours at 150 words a minute, each word with its times as the recogniser gives them. */
function longTranscript(): StoredLine[] {
  const words = 'The harbour office wants the contract before Friday noon.'.split(' ')
  return Array.from({ length: LINES }, (_, i) => {
    const speaker = i % 4
    const start = i * 3.6
    const timed = words.map((word, n) => {
      const times = { start: start + n * 0.4, end: start + n * 0.4 + 0.36, confidence: 0.9731 }
      return { word, punctuated_word: word, ...times, speaker, language: 'en', sp: true }
    })
    // The number in front makes each text different, so that a search for 4999 has one line to
    // find; the timed words don't contain it.
    const text = `${i}: ${words.join(' ')}`
    return { speaker_id: speaker, channel: 1, text, start, end: start + 3.6, words: timed }
  })
}

/** What the page does by itself: a test's driver copies every message, which takes longer than showing it. */
async function readThrough(): Promise<Record<string, number[]>> {
  // This function reaches the page as source text, so it needs its own helpers and can't use the
  // imports or constants of the module.
  const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
  const results: Record<string, number[]> = {}
  let longest = 0
  let last = performance.now()
  // Runs once a frame for as long as the page lives. A gap counts only when the next frame comes,
  // which is why the steps below end with a pause.
  const look = (now: number) => {
    longest = Math.max(longest, now - last)
    last = now
    requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
  const watch = async (name: string, work: () => Promise<unknown>) => {
    // Lets the frames of the step before run out, so that they don't count for this one.
    await pause(100)
    longest = 0
    await work()
    results[name] = [...(results[name] ?? []), longest]
  }
  const review = () => document.querySelector('article') as HTMLElement
  for (let run = 0; run < 8; run++) {
    await watch('open', async () => {
      __meetingStore.getState().openMeetingReview('long', 'home')
      while (!review()) await pause(10)
      review().querySelector<HTMLElement>('nav button:nth-child(2)')?.click()
      await pause(300)
    })
    await watch('search', async () => {
      const field = review().querySelector('input') as HTMLInputElement
      // The prototype's own setter is called, past any `value` property that a framework may have
      // put on the element to track changes; otherwise it could take the input event for no
      // change.
      const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value') ?? {}
      for (const typed of ['4', '49', '499', '4999', '499', '49', '4', '']) {
        set?.call(field, typed)
        field.dispatchEvent(new Event('input', { bubbles: true }))
        await pause(60)
      }
    })
    await watch('scroll', async () => {
      for (let i = 0; i < 60; i++) {
        // Forty small steps cover 28,000 pixels as in reading, then twenty jumps of 9,000 land on
        // lines far away.
        document.querySelector('article')?.scrollBy(0, i < 40 ? 700 : 9000)
        await pause(16)
      }
    })
    await watch('correct', async () => {
      review().querySelector<HTMLElement>('[id^=rev-utt-] [role=button]')?.click()
      await pause(100)
      const field = review().querySelector('textarea') as HTMLTextAreaElement
      // The number of the run makes the text differ from the one before, so each run has something
      // to save.
      field.value = `Corrected ${run}`
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
      await pause(600)
    })
    __meetingStore.getState().setCurrentView('home')
  }
  return results
}

/** The longest time without a new frame while somebody opens, searches, scrolls and corrects a long transcript. */
async function longestFrame(): Promise<{ ratio: number; detail: string }> {
  const app = await launchApp()
  try {
    await app.page.evaluate(async lines => {
      const signedUp = await pellwyn.auth.signUp('ada@example.com', 'a long password')
      if (!signedUp.success) throw new Error(signedUp.error)
      const saved = await pellwyn.files.saveMeeting(
        'long',
        {
          meeting_id: 'long',
          title: 'Harbour',
          title_source: 'user',
          date: new Date().toISOString(),
          duration_seconds: 18_000,
          languages_detected: ['en'],
          speakers: [0, 1, 2, 3].map(id => ({ id, label: `Speaker ${id + 1}` })),
        },
        lines,
      )
      if (!saved.success) throw new Error(saved.error)
      await pellwyn.summary.generate('long')
    }, longTranscript())
    // The closing 0 lets the call return at once instead of waiting for the whole run.
    await app.page.evaluate(
      `globalThis.reading = (${readThrough})().then(found => { globalThis.found = found }); 0`,
    )
    await app.browser.close()
    // The pauses in the page add up to 2.84 s a run, or about 23 s for eight, and the rest is for
    // the work itself. Coming back too early would bring the driver's copying into the measured
    // frames.
    await sleep(36_000)
    await app.reconnect()
    const found = (await app.page.evaluate('reading.then(() => found)')) as Record<string, number[]>
    // the first time also loads the page's code
    const frames = Object.entries(found).map(([name, times]) => [name, middle(times.slice(1))] as const)
    return {
      ratio: Math.max(...frames.map(([, time]) => time)) / MAX_FRAME_MS,
      detail: frames.map(([name, time]) => `${name} ${time.toFixed()} ms`).join(', '),
    }
  } finally {
    await app.discard()
  }
}

export const measures: Measure[] = [
  {
    name: 'longest frame while a transcript of 5,000 lines is opened, searched, scrolled and corrected / 50 ms',
    limit: 1,
    run: longestFrame,
  },
]
