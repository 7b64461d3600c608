import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { launchApp } from '../app/launch.ts'
import { dataOf, signUp } from '../contacts/seed.ts'
import { longestFrame, type Measure, quietest } from './measure.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const NOTES = 2000
const CHARACTERS = 100_000
const MAX_FRAME_MS = 50

const SECTION = `## Harbour

${'The **crane** arrives in May, and the quay must be ready by then. '.repeat(6)}Ask @[person:anna|Anna].

- [ ] Order the concrete due:2026-04-01
- [x] Measure the quay

`

async function typing() {
  const app = await launchApp()
  const { page } = app
  try {
    await signUp(page, 'ada@example.com')
    dataOf(await page.evaluate(() => pellwyn.memory.setSettings({ paused: true })))
    await page.evaluate(
      async ([count, text]) => {
        for (let i = 1; i < count; i++) await pellwyn.memory.noteSave({ markdown: `Note ${i}\n\n${text}` })
      },
      [NOTES, SECTION] as const,
    )
    const markdown = `${SECTION.repeat(Math.ceil(CHARACTERS / SECTION.length))}The end`
    const { id } = dataOf(await page.evaluate(markdown => pellwyn.memory.noteSave({ markdown }), markdown))
    await page.evaluate(id => __meetingStore.getState().openNote(id), id)
    await page.locator('[contenteditable=true]').getByText('The end').click()
    const longest = await quietest(() =>
      longestFrame(page, async () => {
        await page.keyboard.type(' and some more words', { delay: 60 })
        await page.locator('[data-status=saved]').waitFor()
        // the reload of the list follows the save
        await page.waitForTimeout(500)
      }),
    )
    return { ratio: longest / MAX_FRAME_MS, detail: `${longest.toFixed(0)} ms` }
  } finally {
    await app.discard()
  }
}

export const measures: Measure[] = [
  {
    name: `typing in ${CHARACTERS} characters among ${NOTES} notes, longest frame / ${MAX_FRAME_MS} ms`,
    limit: 1,
    run: typing,
  },
]
