/*
 * Times the frames of the live meeting view while lines, interim text and audio levels stream into
 * its store. A function that runs inside the page fills the store, waits until the last line is
 * drawn and then notes the longest gap between animation frames. The app is launched once for
 * several rounds, some following the new lines and some scrolling up, and both measures read their
 * figure from that shared result.
 */
import type { Utterance } from '../../common/meeting.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import type { Measure } from './measure.ts'

declare const __meetingStore: typeof useMeetingStore

const LINES = 5000
/** From here on the eye sees a stop. */
const VISIBLE_STOP_MS = 50

/** The longest frame of three seconds in which people talk, with the given number of lines before. */
function longestFrame(app: App, lines: number, isScrolling: boolean): Promise<number> {
  // The function is sent to the page as source and sees nothing of this module, so the number of
  // lines and the scrolling flag go along as arguments.
  return app.page.evaluate(
    async ({ lines, isScrolling }) => {
      const says = (i: number, text: string, is_final = true): Utterance => ({
        id: `u${i}`,
        speaker_id: i % 5,
        channel: 1,
        text,
        start: i * 4,
        end: i * 4 + 3,
        language: 'en',
        confidence: 1,
        is_final,
        words: [],
      })
      const words = 'We keep the rate until Friday and ask for eighteen months. '
      const { resetMeeting, setState, addUtterance, updateInterimUtterance, setAudioLevel } =
        __meetingStore.getState()
      resetMeeting()
      __meetingStore.setState({ currentView: 'home' })
      // Lines of the round before carry the same ids. Unless they are gone first, the wait for the
      // last line could end at once on an old one.
      while (document.querySelector('[data-line]')) await new Promise(requestAnimationFrame)
      // One to four copies of the sentence give lines of different lengths, so their heights
      // differ too.
      const utterances = Array.from({ length: lines }, (_, i) => says(i, words.repeat(1 + (i % 4))))
      const speakers = [0, 1, 2, 3, 4].map(id => ({ id, label: `Person ${id}` }))
      __meetingStore.setState({ currentView: 'meeting', isSttConnected: true, utterances, speakers })
      setState('recording')
      const view = () => document.querySelector('section') as HTMLElement
      while (!document.querySelector(`[data-line=u${lines - 1}]`)) await new Promise(requestAnimationFrame)
      // what comes with the page, and happens once
      await new Promise(resolve => setTimeout(resolve, 1000))

      let longest = 0
      // Ids count from u0, so after 5,000 lines the next one is u5000.
      let next = lines
      let last = performance.now()
      const end = last + 3000
      for (let frame = 1; last < end; frame++) {
        await new Promise(requestAnimationFrame)
        const now = performance.now()
        longest = Math.max(longest, now - last)
        last = now
        setAudioLevel({ mic: Math.random(), system: Math.random() })
        // The interim text bears the id that the next final line will take, as when a sentence
        // grows and is then settled. The number moves on with the final line, every thirtieth
        // frame.
        if (frame % 8 === 0) updateInterimUtterance(says(next, words.slice(0, frame % 60), false))
        if (frame % 30 === 0) addUtterance(says(next++, words))
        if (isScrolling) view().scrollTop -= 300
      }
      return longest
    },
    { lines, isScrolling },
  )
}

/**
 * Holds the promise and not its result, so a second measure that asks during the run joins it
 * instead of launching another app. A failed run is kept as well and fails both.
 */
let figures: Promise<Record<'following' | 'scrolling', number>> | undefined
async function longestFrames() {
  const app = await launchApp()
  try {
    await app.page.setViewportSize({ width: 1200, height: 800 })
    const following: number[] = []
    const scrolling: number[] = []
    // The two kinds take turns on one app, so a slow spell of the machine falls on both.
    for (let i = 0; i < 5; i++) {
      following.push(await longestFrame(app, LINES, false))
      scrolling.push(await longestFrame(app, LINES, true))
    }
    // a frame that is long of itself is so every time; one that a busy machine held up is not
    return { following: Math.min(...following), scrolling: Math.min(...scrolling) }
  } finally {
    await app.discard()
  }
}

async function frame(which: 'following' | 'scrolling'): Promise<{ ratio: number; detail: string }> {
  figures ??= longestFrames()
  const longest = (await figures)[which]
  // A longest frame of 40 ms gives a ratio of 0.8.
  return { ratio: longest / VISIBLE_STOP_MS, detail: `${Math.round(longest)} ms` }
}

export const measures: Measure[] = [
  {
    name: `longest frame while ${LINES} live lines take new ones / a stop that can be seen`,
    limit: 1,
    run: () => frame('following'),
  },
  {
    name: 'longest frame while scrolling through them / a stop that can be seen',
    limit: 1,
    run: () => frame('scrolling'),
  },
]
