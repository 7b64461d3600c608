import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, launchApp, withDisplay } from './launch.ts'

declare const pellwyn: Pellwyn

let screen: Awaited<ReturnType<typeof withDisplay>>
let app: App
beforeAll(async () => {
  screen = await withDisplay()
  app = await launchApp({ headless: false, env: { DISPLAY: screen.display } })
}, 60_000)
afterAll(async () => {
  await app.discard()
  screen.close()
})

const onScreen = (program: string, ...args: string[]) =>
  execFileSync(program, args, { encoding: 'utf8', env: { ...process.env, DISPLAY: screen.display } })
const windows = () =>
  onScreen('wmctrl', '-lG')
    .trim()
    .split('\n')
    .filter(Boolean)
    .map(line => line.split(/\s+/))

test('one window without tabs, the camera bubble at the lower right above all', async () => {
  expect(windows().map(fields => fields.slice(7).join(' '))).toEqual(['Tavrine'])
  const size = await app.page.evaluate(() => [innerWidth, innerHeight, outerHeight - innerHeight < 60])
  expect(size).toEqual([1200, 800, true])

  expect(await app.page.evaluate(() => pellwyn.camera.show('nowhere'))).toEqual({ success: true })
  expect(await app.page.evaluate(() => pellwyn.camera.show())).toEqual({ success: true })
  await expect.poll(() => windows().length).toBe(2)
  const [id = ''] = windows()[1] ?? []
  const place = () =>
    [...onScreen('xwininfo', '-id', id).matchAll(/(?:Absolute.* [XY]|Width|Height): +(\d+)/g)].map(found =>
      Number(found[1]),
    )
  await expect.poll(place).toEqual([1600 - 224, 1000 - 224, 200, 200])
  await expect.poll(() => onScreen('xprop', '-id', id, '_NET_WM_STATE')).toMatch(/_ABOVE/)
  expect(await app.page.evaluate(() => pellwyn.camera.hide())).toEqual({ success: true })
  await expect.poll(() => windows().length).toBe(1)
})

test('a shortcut of the browser opens no window of its own', async () => {
  await app.page.keyboard.press('Control+n')
  onScreen('xdotool', 'key', 'ctrl+n')
  await sleep(1000)
  expect(windows()).toHaveLength(1)
})

test('closing the window ends the application', async () => {
  const ended = once(app.process, 'exit')
  onScreen('wmctrl', '-c', 'Tavrine')
  expect(await ended).toEqual([0, null])
})
