import { afterAll, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './launch.ts'

let app: App
beforeAll(async () => {
  app = await launchApp()
}, 60_000)
afterAll(() => app.discard())

test('keeps a setting and tells the user what a malformed request did wrong', async () => {
  const answers = await app.page.evaluate(async () => {
    const { settings } = (globalThis as unknown as { pellwyn: import('../../bridge/pellwyn.ts').Pellwyn })
      .pellwyn
    return [
      await settings.set('theme', 'light'),
      await settings.get('theme'),
      await settings.set(5 as unknown as string, 1),
    ]
  })
  expect(answers).toEqual([
    { success: true },
    { success: true, data: 'light' },
    { success: false, error: 'Invalid request.' },
  ])
})
