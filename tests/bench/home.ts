/*
 * Measures the home view with 5,000 meetings in the renderer's store: the longest time between two
 * frames while it opens, while a search is typed and while it scrolls. The app is launched and
 * signed up once, the generated list goes straight into the store, and the three figures are then
 * taken in turn on that one page. The worst of them decides the result.
 */
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { launchApp } from '../support/launch.ts'
import { longestFrame, type Measure, quietest } from './measure.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const MEETINGS = 5000
const MAX_FRAME_MS = 50

function meetings(): MeetingIndexEntry[] {
  // The meetings lie one hour apart, newest first, and the 40 numbered Joans each turn up in 125
  // of them.
  return Array.from({ length: MEETINGS }, (_, i) => ({
    id: `meeting-${i}`,
    title: `Weekly planning of the harbour project ${i}`,
    date: new Date(Date.now() - i * 3.6e6).toISOString(),
    duration_seconds: 1800 + i,
    languages_detected: ['en', 'ja'],
    speaker_count: 4,
    participants: ['Me', 'Anna Lindqvist', '田中 健', `Joan ${i % 40}`],
    folder_path: '',
  }))
}

async function homeWithThousands(): Promise<{ ratio: number; detail: string }> {
  const app = await launchApp()
  const { page } = app
  try {
    await page.evaluate(() => pellwyn.auth.signUp('ada@example.com', 'a long password'))
    const search = page.getByRole('searchbox')
    await search.waitFor()
    // the library's own list, which a sync brings at any time, stays out of this
    await page.evaluate(meetings => __meetingStore.setState({ meetings, setMeetings() {} }), meetings())
    const show = (view: 'home' | 'notes') =>
      page.evaluate(view => __meetingStore.getState().setCurrentView(view), view)

    // Leaving for the notes happens before the frame watch starts, so a try times the way back
    // home and nothing else.
    const opening = await quietest(async () => {
      await show('notes')
      return longestFrame(page, () => show('home'))
    })
    // The field is emptied outside the timed part, as every try has to type the same six
    // characters into an empty search.
    const typing = await quietest(async () => {
      await search.fill('')
      return longestFrame(page, () => search.pressSequentially('joan 3', { delay: 30 }))
    })
    await search.fill('')
    const scrolling = await quietest(() =>
      longestFrame(page, () =>
        page.evaluate(async () => {
          const main = document.querySelector('main') as HTMLElement
          // now row by row, now far, as with the wheel and with the bar
          for (let i = 0; i < 60; i++) {
            // Every tenth step jumps, the others move 120 px: with a height of 60,000, step 10
            // goes to 10,000 and step 11 to 10,120. Step 0 goes to the top, so each try starts
            // from the same place.
            main.scrollTop = i % 10 ? main.scrollTop + 120 : (main.scrollHeight * i) / 60
            await new Promise(requestAnimationFrame)
          }
        }),
      ),
    )
    const figures = { opening, typing, scrolling }
    // With 30, 40 and 20 ms the ratio is 40 / 50 = 0.8.
    return {
      ratio: Math.max(...Object.values(figures)) / MAX_FRAME_MS,
      detail: `longest frame ${Object.entries(figures)
        .map(([name, time]) => `${name} ${time.toFixed(0)} ms`)
        .join(', ')}`,
    }
  } finally {
    await app.discard()
  }
}

export const measures: Measure[] = [
  {
    name: `home with ${MEETINGS} meetings, longest frame / ${MAX_FRAME_MS} ms`,
    limit: 1,
    run: homeWithThousands,
  },
]
