/*
 * Runs the application and a visible Chromium page on one desktop, dictates two sentences into a
 * contenteditable box, then has a held-key command rewrite the whole selection. The browser is
 * started with the desktop's environment, so key presses, focus and typed text meet on the same
 * display. Each resource registers its clean-up as soon as it exists, so a failure halfway still
 * closes what was opened.
 */
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { DictatingApp, RIGHT_CTRL } from '../support/dictating-app.ts'
import { startTextModel } from '../support/text-model.ts'

declare const pellwyn: Pellwyn

const LEFT_CTRL = '37'

test('a rich text box takes dictations, and a voice command rewrites all selected paragraphs', async () => {
  const model = await startTextModel()
  onTestFinished(model.close)
  const user = await DictatingApp.start(model.env)
  onTestFinished(() => user.close())
  await user.app.page.evaluate(() => pellwyn.dictation.enable(true))
  await user.ready()

  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    headless: false,
    env: { ...process.env, ...user.desktop.env, ACCESSIBILITY_ENABLED: '1' },
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  await page.setContent('<div id="box" contenteditable><p>Dear Anna,</p><p>the report is late.</p></div>')
  const box = page.locator('#box')
  await box.click()
  // The click leaves the caret wherever it lands; only the end of the last paragraph gives the
  // expected order.
  await user.desktop.keys('key ctrl+End')
  for (const sentence of ['We can meet on Monday.', 'Are you free?']) {
    await user.script(sentence)
    await user.begin()
    await user.desktop.keys(`sleep 0.5 key ${RIGHT_CTRL}`)
    await expect.poll(() => box.innerText()).toContain(sentence)
  }
  const written = 'Dear Anna,\n\nthe report is late. We can meet on Monday. Are you free?'
  expect(await box.innerText()).toBe(written)

  await user.desktop.keys('key ctrl+a')
  await user.script('make it louder')
  await user.begin(`keydown ${RIGHT_CTRL} keydown ${LEFT_CTRL}`)
  await user.desktop.keys(`sleep 0.8 keyup ${LEFT_CTRL} keyup ${RIGHT_CTRL}`)
  // A rewrite may separate the paragraphs by a different number of breaks, so both sides are
  // brought down to one: "DEAR ANNA,\nTHE REPORT IS LATE. ...".
  await expect
    .poll(async () => (await box.innerText()).replace(/\n+/g, '\n'))
    .toBe(written.toUpperCase().replace('\n\n', '\n'))
})
