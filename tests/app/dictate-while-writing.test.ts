/*
 * Checks what becomes of a dictated text when the user carries on before it is written. Both tests
 * share one application and one text model, so the history rows of the first are still there when
 * the second runs. The helper scripts the words, starts a dictation, and sends the finishing key
 * together with whatever the user does next.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { DictatingApp, RIGHT_CTRL } from '../support/dictating-app.ts'
import { startTextModel } from '../support/text-model.ts'

declare const pellwyn: Pellwyn

const TEXT = 'The parcel has arrived this morning and it is waiting for you at the front desk.'
const patient = { timeout: 60_000 }

let user: DictatingApp
let model: Awaited<ReturnType<typeof startTextModel>>
beforeAll(async () => {
  model = await startTextModel(1000)
  user = await DictatingApp.start(model.env)
  await user.app.page.evaluate(() => pellwyn.dictation.enable(true))
  await user.ready()
})
afterAll(async () => {
  await user.close()
  model.close()
})

/**
 * The keys in "then" go out in the same command as the finishing press, so they arrive while the
 * text is still in the making.
 */
async function speak(words: string, ...then: string[]): Promise<void> {
  await user.script(words)
  await user.begin()
  await user.desktop.keys(`sleep 0.4 key ${RIGHT_CTRL}`, ...then)
}

test('what the user does while a text is being written decides whether it is typed', patient, async () => {
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    headless: false,
    env: { ...process.env, ...user.desktop.env, ACCESSIBILITY_ENABLED: '1' },
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  await page.setContent('<textarea></textarea><textarea></textarea>')
  const [here, there] = await page.locator('textarea').all()
  // Typing "iday" completes "Friday" and Tab leaves the field, so both texts go to the notes. A
  // second press of the key, Shift and a wheel click change nothing, so the third text is
  // inserted, with a small "the" because it continues a sentence.
  const cases = [
    ['key i key d key a key y', 'See you on Friday'],
    ['sleep 0.5 key Tab', 'See you on Fr'],
    // neither moves the caret, and the second press was meant as one with the first
    [
      `sleep 0.1 key ${RIGHT_CTRL} sleep 0.3 key shift click 5`,
      `See you on Fr ${TEXT.replace('The', 'the')}`,
    ],
  ] as const
  for (const [index, [keys, expected]] of cases.entries()) {
    await here!.fill('See you on Fr')
    await here!.click()
    await user.desktop.keys('key End')
    await speak(TEXT, keys)
    // Each case adds one row, so the count tells that this dictation has ended before the fields
    // are read.
    await expect.poll(async () => (await user.history()).length).toBe(index + 1)
    expect([await here!.inputValue(), await there!.inputValue()]).toEqual([expected, ''])
  }
  // The newest row comes first, so the inserted third case leads the list.
  const outcomes = (await user.history()).map(({ outcome, noteId }) => [outcome, Boolean(noteId)])
  const saved = ['savedToNotes', true]
  expect(outcomes).toEqual([['inserted', false], saved, saved])
})

test('paragraphs that are spoken without waiting for the last all arrive, in order', patient, async () => {
  const file = join(user.desktop.folder, 'letter.txt')
  writeFileSync(file, '')
  await user.desktop.open('mousepad', '--disable-server', file)
  const spoken = ['One', 'Two', 'Three'].map(word => `${word}. ${TEXT}`)
  for (const paragraph of spoken) await speak(paragraph, 'sleep 0.4')
  // Only the three newest rows belong to this test; older ones come from the test before.
  const written = async () => (await user.history()).slice(0, 3).map(row => row.text)
  await expect.poll(written).toEqual(spoken.toReversed())
  await user.desktop.keys('sleep 0.5 key ctrl+s')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe(spoken.join(' '))
})
