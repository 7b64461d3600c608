import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { DictatingApp, RIGHT_CTRL } from '../support/dictating-app.ts'

declare const pellwyn: Pellwyn

const LEFT_CTRL = '37'

/** Rewrites the selection that it is given, in capitals. */
async function startModel(): Promise<string> {
  const server = createServer(async (request, response) => {
    const { messages } = JSON.parse(await text(request))
    const asked = JSON.parse(messages.at(-1).content)
    const content = asked.selection?.toUpperCase() ?? asked.text
    response.end(JSON.stringify({ choices: [{ message: { content }, finish_reason: 'stop' }] }))
  })
  onTestFinished(() => void server.close())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('a rich text box takes dictations, and a voice command rewrites all selected paragraphs', async () => {
  const user = await DictatingApp.start({ TAVRINE_MODEL_API: await startModel(), TAVRINE_MODEL_KEY: 'key' })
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
  await expect
    .poll(async () => (await box.innerText()).replace(/\n+/g, '\n'))
    .toBe(written.toUpperCase().replace('\n\n', '\n'))
})
