/*
 * Measures the longest frame while somebody types at the end of a very long note in a library of
 * many others. Playwright signs up, fills the library, opens the long note and puts the cursor in
 * it. Then its connection is closed and a bare socket to the same page sends the keys and reads
 * the state, so after that step nothing may use the Playwright page any more.
 */
import { once } from 'node:events'
import { setTimeout } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, signUp } from '../support/seed.ts'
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

/** Playwright has the page copy every socket message for it, which costs more than the frames that are measured. */
async function takeOver(app: App) {
  const url = app.page.url()
  await app.browser.close()
  const response = await fetch(`http://127.0.0.1:${app.port}/json`)
  const targets = (await response.json()) as Array<{ url: string; webSocketDebuggerUrl: string }>
  const socket = new WebSocket(targets.find(target => target.url === url)?.webSocketDebuggerUrl ?? '')
  await once(socket, 'open')
  // The next message is taken for the answer, whatever its id. So calls must follow one another,
  // and no protocol domain that reports events may be enabled here.
  const send = async (method: string, params: object) => {
    socket.send(JSON.stringify({ id: 1, method, params }))
    const [{ data }] = await once(socket, 'message')
    return JSON.parse(data).result
  }
  // The function travels as source text and can't use variables from outside itself. Only plain
  // values such as a boolean come back, because objects aren't asked for by value.
  const evaluate = async (work: () => unknown) =>
    (await send('Runtime.evaluate', { expression: `(${work})()`, awaitPromise: true })).result.value
  await send('Emulation.setFocusEmulationEnabled', { enabled: true })
  return { send, evaluate }
}

async function typing() {
  const app = await launchApp()
  const { page } = app
  try {
    await signUp(page, 'ada@example.com')
    dataOf(await page.evaluate(() => pellwyn.memory.setSettings({ paused: true })))
    await page.evaluate(
      async ([count, text]) => {
        // Starting at 1 saves 1,999 short notes; the long one that follows makes it 2,000.
        for (let i = 1; i < count; i++) await pellwyn.memory.noteSave({ markdown: `Note ${i}\n\n${text}` })
      },
      [NOTES, SECTION] as const,
    )
    // Rounding up gives at least 100,000 characters, and the last words are a text that occurs
    // once, for the click to find.
    const markdown = `${SECTION.repeat(Math.ceil(CHARACTERS / SECTION.length))}The end`
    const { id } = dataOf(await page.evaluate(markdown => pellwyn.memory.noteSave({ markdown }), markdown))
    await page.evaluate(id => __meetingStore.getState().openNote(id), id)
    await page.locator('[contenteditable=true]').getByText('The end').click()
    const bare = await takeOver(app)
    const longest = await quietest(() =>
      longestFrame(bare as unknown as Page, async () => {
        // Twenty keys at 60 ms or more apart take at least 1.2 s.
        for (const text of ' and some more words') {
          await bare.send('Input.dispatchKeyEvent', { type: 'keyDown', key: text, text })
          await setTimeout(60)
        }
        while (!(await bare.evaluate(() => !!document.querySelector('[data-status=saved]'))))
          await setTimeout(100)
        // the reload of the list follows the save
        await setTimeout(500)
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
