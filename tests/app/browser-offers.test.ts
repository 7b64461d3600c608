/*
 * Signs up in a visible browser window with real key presses, then checks that no password offer
 * covers the page and that a crash leaves its dump in the app's profile. It needs a display of its
 * own, which both the app and xdotool are pointed at.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { launchApp, withDisplay } from '../support/launch.ts'

test('after a sign-up the browser does not offer to save the password; its crash dumps stay with us', async () => {
  const screen = await withDisplay()
  const app = await launchApp({ headless: false, env: { DISPLAY: screen.display } })
  onTestFinished(async () => {
    await app.discard()
    screen.close()
  })
  const { page } = app
  // the browser only offers to keep what came from a real keyboard
  const input = (...args: string[]) =>
    execFileSync('xdotool', args, { env: { ...process.env, DISPLAY: screen.display } })
  // The click moves the focus, and the keys then go to whatever has it on that display.
  const typeInto = async (name: string, text: string) => {
    await page.getByRole('textbox', { name }).click()
    input('type', '--delay', '20', text)
  }

  await page.getByText('English', { exact: true }).click()
  await page.getByRole('button', { name: "Don't have an account?" }).click()
  await typeInto('Email', 'ada.lindqvist@example.com')
  await typeInto('Password', 'a long password')
  input('key', 'Return')
  await page.getByRole('button', { name: 'Settings' }).first().waitFor()
  // it asks when the page next fetches something
  await page.evaluate(() => fetch('/').then(answer => answer.text()))
  await sleep(1500)
  // Not awaited yet, because the listener must be in place before the click. A bubble over the
  // page would swallow the click, and after 20 seconds the timer answers instead.
  const clicked = page.evaluate(() =>
    Promise.race([
      new Promise(resolve => addEventListener('mousedown', () => resolve('the page'), { once: true })),
      new Promise(resolve => setTimeout(resolve, 20_000, 'something above it')),
    ]),
  )
  // Gives the page time to install the listener.
  await sleep(200)
  input('mousemove', '1100', '370', 'click', '1')
  expect(await clicked).toBe('the page')

  // This address crashes the page, so the navigation fails as intended and its error is dropped.
  await page.goto('chrome://crash').catch(() => {})
  await expect
    .poll(() => readdirSync(join(app.profile, 'crashes'), { recursive: true }))
    .toEqual(expect.arrayContaining([expect.stringMatching(/\.dmp$/)]))
})
