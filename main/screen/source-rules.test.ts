/*
 * Runs ScreenSources against a made-up desktop with two displays and a capturer that records what
 * it is told to arm. The first test covers what is listed, the second what a capture may begin
 * with.
 */
import { expect, test } from 'vitest'
import type { Display } from '../../platform/desktop.ts'
import type { DesktopSource } from '../../platform/screen-capture/sources.ts'
import { ScreenSources } from './screen-sources.ts'

const display = (id: string, x: number, primary: boolean) =>
  ({ id, primary, label: '', bounds: { x, y: 0, width: 1920, height: 1080 } }) as Display
/**
 * The first name equals the product's once trimmed and in lower case, and the second is empty once
 * trimmed, so just "Slides" may be listed.
 */
const windows = [' tavrine ', ' ', 'Slides'].map((name, i) => ({ id: `window:${i}:0`, name }))

function open(thumbnail = 'x'.repeat(64)) {
  const displays = [display('7', 1920, false), display('9', 0, true)]
  const armed: DesktopSource[] = []
  const screens = displays.map(({ id }) => ({ id: `screen:${id}:0`, name: '', displayId: id }))
  const sources = new ScreenSources({
    desktop: { displays: async () => displays },
    // The window spans 1800 to 2600: 120 pixels lie on display 9 and 680 on display 7, which is
    // therefore preferred although 9 is the primary one.
    mainWindowBounds: async () => ({ x: 1800, y: 0, width: 800, height: 600 }),
    openCapturer: async () => ({
      hasThumbnails: true,
      // The last window has a name of its own and is dropped for the 1 that ends its id.
      sources: async kind => (kind === 'screen' ? screens : [...windows, { id: 'window:5:1', name: 'Ours' }]),
      thumbnails: async all => all.map(() => thumbnail),
      arm: async source => void armed.push(source),
      release: () => {},
    }),
  })
  return { sources, armed }
}

test('screens are numbered from the left, and our own windows are left out', async () => {
  expect(await open().sources.listSources()).toMatchObject({
    screens: [
      { position: 2, isPrimary: false },
      { position: 1, isPrimary: true },
    ],
    windows: [{ name: 'Slides' }],
    preferredDisplayId: '7',
  })
  // Thumbnails of 60 characters instead of 64 count as a refused permission.
  await expect(open('x'.repeat(60)).sources.listSources()).rejects.toMatchObject({ code: 'denied' })
})

test('without a choice the screen of the main window is armed, but never a window', async () => {
  const { sources, armed } = open()
  const prepare = async (mode: string, sourceId?: string) => sources.prepareCapture({ mode, sourceId })
  await expect(prepare('window')).rejects.toMatchObject({ code: 'needs-selection' })
  await expect(prepare('window', 'window:99:0')).rejects.toMatchObject({ code: 'source-gone' })
  expect(await prepare('fullscreen')).toEqual({ sourceId: 'screen:7:0', displayId: '7' })
  // The two refused requests before have armed nothing.
  expect(armed.map(({ id }) => id)).toEqual(['screen:7:0'])
})
