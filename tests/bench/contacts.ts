/*
 * Measures the contacts views and the graph with a large made-up vault. The frame and idle figures
 * come from a signed-in application whose store and vault reply are replaced, while the graph
 * model is timed in this process without a page. Each result is a ratio against a frame time, the
 * parsing time or the elapsed time.
 */
import type { Page } from 'playwright-core'
import { buildVaultGraph } from '../../renderer/contacts/model/build-graph.ts'
import type { AppView, useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { largeVault } from '../support/large-vault.ts'
import { launchApp } from '../support/launch.ts'
import { signUp, withReplies } from '../support/seed.ts'
import { longestFrame, type Measure, middle, milliseconds, quietest } from './measure.ts'

declare const __meetingStore: typeof useMeetingStore

const CONTACTS = 2000
const MEETINGS = 1000
const MAX_FRAME_MS = 50

async function withLargeVault<Result>(work: (page: Page) => Promise<Result>): Promise<Result> {
  const { store, meetings } = largeVault(CONTACTS, MEETINGS)
  const app = await launchApp()
  try {
    await signUp(app.page, 'ada@example.com')
    // The empty setMeetings keeps a later load from replacing the planted meetings through it.
    await app.page.evaluate(meetings => __meetingStore.setState({ meetings, setMeetings() {} }), meetings)
    // The await matters: without it the application would be discarded while the work still runs.
    return await withReplies(app.page, { 'vault:get': { success: true, data: store } }, () => work(app.page))
  } finally {
    await app.discard()
  }
}

const show = (page: Page, view: AppView) =>
  page.evaluate(view => __meetingStore.getState().setCurrentView(view), view)

async function listFrames(page: Page) {
  const type = async (field: string) => {
    // Emptied outside the measured stretch, so that each run types into a blank field.
    await page.locator(field).fill('')
    return longestFrame(page, () => page.keyboard.type('anna be', { delay: 60 }))
  }
  const opening = await quietest(async () => {
    // Leaving for another view first makes the switch below a real opening, even if the browser
    // view was already shown.
    await show(page, 'projects')
    return longestFrame(page, async () => {
      await show(page, 'vault-browser')
      // the reload of the store and the count of duplicates follow the first frame
      await page.waitForTimeout(700)
    })
  })
  const searching = await quietest(() => type('search input[type=search]'))
  // The palette is opened once and stays open for the runs that type into it.
  await page.keyboard.press('Control+k')
  const palette = await quietest(() => type('[role=dialog] input'))
  const figures = Object.entries({ opening, searching, palette })
  return {
    ratio: Math.max(opening, searching, palette) / MAX_FRAME_MS,
    detail: figures.map(([name, time]) => `${name} ${time.toFixed(0)} ms`).join(', '),
  }
}

async function graphModel() {
  const { store, meetings } = largeVault(CONTACTS, MEETINGS)
  const text = JSON.stringify(store)
  const parsed = JSON.parse(text)
  // both run warm
  for (let i = 0; i < 10; i++) buildVaultGraph(JSON.parse(text), meetings)
  // Parsing the same data serves as the yardstick for the machine's speed: 40 ms of building
  // against 10 ms of parsing gives 4, within the limit of 5.
  const parsing = await quietest(() => milliseconds(() => JSON.parse(text)))
  const building = await quietest(() => milliseconds(() => buildVaultGraph(parsed, meetings)))
  return { ratio: building / parsing, detail: `${building.toFixed(1)} ms / ${parsing.toFixed(1)} ms` }
}

async function restingGraph(page: Page) {
  await show(page, 'vault-browser')
  await page.getByRole('button', { name: 'Graph view' }).click()
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  // TaskDuration is a running total in seconds, so only the difference of two readings tells
  // anything. If the metric is missing, the result is NaN and not a false zero.
  const taskMs = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN) * 1000
  }
  const busyDuring = async (ms: number) => {
    const before = await taskMs()
    await new Promise(resolve => setTimeout(resolve, ms))
    return (await taskMs()) - before
  }
  // The layout gets 15 seconds to come to rest; this time is reported but doesn't enter the ratio.
  const settling = await busyDuring(15_000)
  // the browser collects the settling's garbage once, some seconds later, so the median counts
  const periods: number[] = []
  // The periods run one after another, since overlapping ones would count the same work twice. The
  // limit of 0.002 allows 6 ms in 3000.
  for (let i = 0; i < 7; i++) periods.push(await busyDuring(3000))
  const resting = middle(periods)
  return {
    ratio: resting / 3000,
    detail: `${resting.toFixed(0)} ms of 3 s, after ${settling.toFixed(0)} ms to settle`,
  }
}

export const measures: Measure[] = [
  {
    name: `${CONTACTS} contacts and the palette, longest frame / ${MAX_FRAME_MS} ms`,
    limit: 1,
    run: () => withLargeVault(listFrames),
  },
  { name: 'graph model / parsing the identity store', limit: 5, run: graphModel },
  {
    name: 'graph at rest, busy time of the page / elapsed time',
    limit: 0.002,
    run: () => withLargeVault(restingGraph),
  },
]
