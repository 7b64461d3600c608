/*
 * Runs the application with a visible browser window on a display set up for the tests, and checks
 * it from two sides: the page is asked through the driver, the desktop through X command-line
 * tools. The tests share one screen, one sound setup and one running application, started once, so
 * each finds the window as the earlier ones left it. The test that closes the window has to stay
 * last, because it ends the application's process.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, launchApp, root, withDisplay } from '../support/launch.ts'
import { signUp } from '../support/seed.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn

let screen: Awaited<ReturnType<typeof withDisplay>>
let sound: VirtualSound
let app: App
// The launch takes the sound's environment and the display's name, so both must exist before it.
// Taking down goes the other way round, the application first.
beforeAll(async () => {
  screen = await withDisplay()
  sound = await VirtualSound.start()
  app = await launchApp({ headless: false, env: { ...sound.env, DISPLAY: screen.display } })
})
afterAll(async () => {
  await app.discard()
  await sound.close()
  screen.close()
})

/**
 * Waits for the program to end and throws if it exits with an error, so a failing tool fails the
 * test.
 */
const onScreen = (program: string, ...args: string[]) =>
  execFileSync(program, args, { encoding: 'utf8', env: { ...process.env, DISPLAY: screen.display } })
/**
 * A row holds id, desktop, x, y, width, height and host before the title, so the title starts at
 * field 7 and may have spaces. With no window the split yields one empty string, which the filter
 * drops.
 */
const windows = () =>
  onScreen('wmctrl', '-lG')
    .trim()
    .split('\n')
    .filter(Boolean)
    .map(line => line.split(/\s+/))

/**
 * Gives the window's id, or undefined while no window has exactly this size and place. 1376 + 200
 * leaves 24 pixels to the right edge of a screen 1600 wide.
 */
const bubble = () => /(0x\w+).* 200x200\+1376\+776/.exec(onScreen('xwininfo', '-root', '-children'))?.[1]

test('one window without tabs, the camera bubble at the lower right above all', async () => {
  expect(windows().map(fields => fields.slice(7).join(' '))).toEqual(['Tavrine'])
  // The third value bounds what the browser's own bars add to the page's height.
  const size = await app.page.evaluate(() => [innerWidth, innerHeight, outerHeight - innerHeight < 60])
  expect(size).toEqual([1200, 800, true])

  // Read before the bubble opens, to prove below that the focus hasn't moved.
  const focused = onScreen('xdotool', 'getwindowfocus')
  expect(await app.page.evaluate(() => pellwyn.camera.show('nowhere'))).toEqual({ success: true })
  expect(await app.page.evaluate(() => pellwyn.camera.show())).toEqual({ success: true })
  // the window manager doesn't know it, so it has no frame and never gets the focus
  await expect.poll(bubble).toBeDefined()
  expect(onScreen('xwininfo', '-id', bubble() ?? '')).toMatch(/IsViewable\s+Override Redirect State: yes/)
  expect(windows()).toHaveLength(1)
  expect(onScreen('xdotool', 'getwindowfocus')).toBe(focused)
  expect(await app.page.evaluate(() => pellwyn.camera.hide())).toEqual({ success: true })
  await expect.poll(bubble).toBeUndefined()
})

test('a bubble that is hidden while it opens stays away', async () => {
  // Hiding is requested before showing has been answered. Once both promises have settled the
  // bubble must be gone, so one look without polling is enough.
  await app.page.evaluate(() => Promise.all([pellwyn.camera.show(), pellwyn.camera.hide()]))
  expect(bubble()).toBeUndefined()
})

test('the window has a smallest size, and stays maximised at a second start', async () => {
  // Asks for 300 by 200 at the top left corner; the page has to end up at 640 by 480 instead.
  onScreen('wmctrl', '-r', 'Tavrine', '-e', '0,0,0,300,200')
  await expect.poll(() => app.page.evaluate(() => [innerWidth, innerHeight])).toEqual([640, 480])
  onScreen('wmctrl', '-r', 'Tavrine', '-b', 'add,maximized_vert,maximized_horz')
  await expect.poll(() => app.page.evaluate(() => innerWidth)).toBe(1600)

  // The same profile folder makes this a second start of the running application. The call returns
  // only when that second process has ended.
  execFileSync(process.execPath, [join(root, 'main', 'index.ts')], {
    env: { ...process.env, PELLWYN_USERDATA_DIR: app.profile },
  })
  await sleep(500)
  expect(await app.page.evaluate(() => innerWidth)).toBe(1600)
})

test('a shortcut of the browser opens no window of its own', async () => {
  // The first press comes from the driver, the second through the X server, as from a real
  // keyboard. A window that must not appear can't be polled for, hence the fixed wait.
  await app.page.keyboard.press('Control+n')
  onScreen('xdotool', 'key', 'ctrl+n')
  await sleep(1000)
  expect(windows()).toHaveLength(1)
})

test('real key presses neither reload nor close the page, also after the keys that open the find bar', async () => {
  const { page } = app
  // The handle refers to the live array in the page, so each poll reads the keys so far. A reload
  // would destroy the array and the handle with it.
  const seen = await page.evaluateHandle(() => {
    const keys: string[] = []
    addEventListener('keyup', ({ key }) => keys.push(key))
    return keys
  })
  // The plain z comes last: once the page has seen it, the keys before it have been sent, and the
  // focus is in the page and not in a find bar.
  const keys = ['ctrl+f', 'F3', 'ctrl+g', 'shift+Escape', 'F5', 'ctrl+r', 'ctrl+w', 'F12', 'z']
  onScreen('wmctrl', '-a', 'Tavrine')
  await page.waitForFunction(() => document.hasFocus())
  onScreen('xdotool', 'key', '--delay', '200', ...keys)
  await expect.poll(() => seen.jsonValue()).toContain('z')
  expect(windows()).toHaveLength(1)
})

/** Of the whole screen, as the user sees it: a page doesn't know when the browser darkens it. */
const brightness = () =>
  app.page.evaluate(async () => {
    const sources = await pellwyn.screen.listSources()
    const picture = new Image()
    picture.src = (sources.success && sources.data?.screens[0]?.thumbnailDataUrl) || ''
    await picture.decode()
    const { width, height } = picture
    const canvas = new OffscreenCanvas(width, height).getContext('2d')!
    canvas.drawImage(picture, 0, 0)
    // Adds up red, green and blue and skips every fourth byte, the alpha: a pixel of 10, 20, 30,
    // 255 counts 60.
    return canvas
      .getImageData(0, 0, width, height)
      .data.reduce((sum, value, i) => sum + (i % 4 < 3 ? value : 0), 0)
  })

test('closing the window ends the application, but no recording', async () => {
  const close = () => onScreen('wmctrl', '-c', 'Tavrine')
  await signUp(app.page, 'ada@example.com')
  await app.page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await app.page.getByRole('button', { name: 'Pause' }).waitFor()
  const before = await brightness()
  // the test's driver would answer the browser's question, too
  await app.browser.close()
  // Closing is tried repeatedly, and once more after minimising, while the recording runs. The
  // window has to survive it all.
  for (let i = 0; i < 5; i++) {
    close()
    await sleep(300)
  }
  onScreen('xdotool', 'search', '--onlyvisible', '--name', '^Tavrine$', 'windowminimize')
  await sleep(500)
  close()
  await sleep(1000)
  await app.reconnect()
  // A browser's question would darken the page; a fifth less light is allowed for ordinary changes
  // of the picture.
  expect(await brightness()).toBeGreaterThan(before * 0.8)
  await app.page.getByText('A meeting is being recorded. Press Stop, then close the window.').waitFor()

  // Listens before anything can end the process, so the exit can't be missed. The expected pair is
  // exit code 0 and no signal.
  const ended = once(app.process, 'exit')
  await app.page.getByRole('button', { name: 'Stop' }).click()
  await app.browser.close()
  close()
  expect(await ended).toEqual([0, null])
  const [meeting = ''] = readdirSync(join(app.profile, 'Documents', 'Tavrine'))
  expect(readdirSync(join(app.profile, 'Documents', 'Tavrine', meeting))).toContain('audio.mp3')
})
