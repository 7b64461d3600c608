/*
 * A recording is shared, the app quits, and a foreign server takes the port its local services
 * had. The restarted app must move to another port and still hand out a link whose page shows the
 * recording.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { launchApp } from '../support/launch.ts'
import { dataOf, signUp } from '../support/seed.ts'

declare const pellwyn: Pellwyn

test('a shared recording still plays when another program has taken the port of the last start', async () => {
  let app = await launchApp()
  // The closure reads `app` when the test ends, so it discards the restarted app.
  onTestFinished(() => app.discard())
  await signUp(app.page, 'ann@example.com')
  const shared = await app.page.evaluate(async () => {
    const about = { title: 'Plan', date: '2026-03-01T09:30:00.000Z', duration_seconds: 1 }
    const speakers = [{ id: 0, label: 'Ann' }]
    await pellwyn.files.saveMeeting(
      'm1',
      { meeting_id: 'm1', ...about, languages_detected: [], speakers },
      [{ speaker_id: 0, text: 'The plan is ready.', start: 0, end: 1 }],
      new Uint8Array(16_000),
    )
    return pellwyn.share.create('m1', { includeAudio: true })
  })
  // The stored address contains the port of this start, which is about to be lost.
  expect(dataOf(shared)).toMatchObject({ audio_url: expect.stringContaining(app.services) })

  const port = Number(new URL(app.services).port)
  await app.quit()
  const other = createServer().listen(port, '127.0.0.1')
  onTestFinished(() => void other.close())
  await once(other, 'listening')
  app = await launchApp({ profile: app.profile })
  expect(new URL(app.services).port).not.toBe(String(port))
  expect(app.output).toContain(`has taken port ${port}`)

  // The link is asked for again, since the one from before points to the old port.
  const { url } = dataOf(await app.page.evaluate(() => pellwyn.share.get('m1'))) ?? { url: '' }
  // Chromium refuses to start its sandbox as root.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args })
  onTestFinished(() => browser.close())
  const viewer = await browser.newPage()
  await viewer.goto(url)
  await viewer.locator('audio').waitFor()
})
