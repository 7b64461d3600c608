/*
 * Measures how fluently the company directory works with thousands of people. The application gets
 * a made-up answer for its people request, then the longest frame is taken while a search is typed
 * and while the list scrolls. The slower of the two, divided by the allowed frame time, is the
 * ratio.
 */
import { launchAsMember, setFault } from '../support/member.ts'
import { longestFrame, type Measure, quietest } from './measure.ts'

const PEOPLE = 5000
const MAX_FRAME_MS = 50

/**
 * 7919 shares no factor with 5000, so the English names carry each number once, in scattered
 * order: 0, 2919, 838 and so on.
 */
const people = () =>
  Array.from({ length: PEOPLE }, (_, i) => ({
    id: `person-${i}`,
    nameJa: `田中 健${i}`,
    nameEn: `Joan ${(i * 7919) % PEOPLE} Lindqvist`,
    kana: 'たなか けん',
    titleEn: `Engineer ${i % 200}`,
    teamName: `Team ${i % 60}`,
    email: `joan${i}@example.com`,
    onTavrine: i % 3 > 0,
    readableMeetings: i % 12,
    lastActive: new Date(Date.now() - i * 3.6e6).toISOString(),
  }))

async function directoryWithThousands(): Promise<{ ratio: number; detail: string }> {
  const app = await launchAsMember('member')
  const { page } = app
  try {
    // Has to be in place before the click that opens the directory.
    await setFault(app, {
      path: '/api/enterprise/people',
      status: 200,
      body: JSON.stringify({ people: people() }),
    })
    await page.getByTestId('sidebar-employees').click()
    await page.getByText(`${PEOPLE} people`).waitFor()
    const search = page.getByRole('searchbox')
    const filtering = await quietest(() =>
      longestFrame(page, async () => {
        await search.pressSequentially('joan 31', { delay: 30 })
        // Clearing brings back the full list, which is measured too and leaves the box ready for
        // another run.
        await search.fill('')
      }),
    )
    const scrolling = await quietest(() =>
      longestFrame(page, () =>
        page.getByRole('main').evaluate(async main => {
          for (let frame = 0; frame < 60; frame++) {
            // Every tenth frame jumps, frame 30 to half the height; the others move on by 150
            // pixels.
            main.scrollTop = frame % 10 ? main.scrollTop + 150 : (main.scrollHeight * frame) / 60
            await new Promise(requestAnimationFrame)
          }
        }),
      ),
    )
    return {
      ratio: Math.max(filtering, scrolling) / MAX_FRAME_MS,
      detail: `longest frame filtering ${filtering.toFixed(0)} ms, scrolling ${scrolling.toFixed(0)} ms`,
    }
  } finally {
    await app.discard()
  }
}

export const measures: Measure[] = [
  {
    name: `company directory with ${PEOPLE} people, longest frame / ${MAX_FRAME_MS} ms`,
    limit: 1,
    run: directoryWithThousands,
  },
]
