/*
 * Lists the screens and windows of an X11 desktop, makes small pictures of them, and mirrors the
 * chosen one. `arm` opens a mirror window whose painter asks `#areaOf` again for each frame, so a
 * resized or closed source is noticed; `release` ends it. Thumbnails and mirror share one X
 * connection and the same way from a source to an area of pixels.
 */
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import type { Desktop, Display } from '../desktop.ts'
import { sharedConnection } from '../x11/connection.ts'
import { type Area, keepContents, readPixels, windowArea } from '../x11/pictures.ts'
import { xlib } from '../x11/xlib.ts'
import { pngDataUrl } from './png.ts'
import { type DesktopSource, type ScreenCapturer, screenSourceOf } from './sources.ts'
import { openMirror } from './x11-mirror.ts'

const THUMBNAIL = { width: 320, height: 200 }
/** For programs to draw what was covered. */
const REDRAW_MS = 100
/**
 * 60 checks, 150 ms apart: the bar is looked for during about 9 s.
 */
const SHARING_BAR = { checkMs: 150, checks: 60 }

export class X11Capturer implements ScreenCapturer {
  readonly hasThumbnails = true
  readonly #x = sharedConnection()
  readonly #desktop: Desktop
  #closeMirror: (() => void) | null = null
  #barTimer: NodeJS.Timeout | undefined

  constructor(desktop: Desktop) {
    this.#desktop = desktop
  }

  async sources(kind: 'screen' | 'window'): Promise<DesktopSource[]> {
    if (kind === 'screen') return (await this.#desktop.displays()).map(screenSourceOf)
    return this.#x
      .managedWindows()
      .filter(window => this.#isOrdinary(window))
      .map(window => ({
        id: `window:${window}:${Number(this.#isOwn(window))}`,
        name: this.#x.titleOf(window),
      }))
  }

  async thumbnails(sources: DesktopSource[]): Promise<string[]> {
    const displays = await this.#desktop.displays()
    const areas = sources.map(source => this.#areaOf(source, displays))
    // The root window needs no kept contents; for other areas the releases are collected here and
    // run in `finally`, even when a picture fails.
    const releases = areas.flatMap(area =>
      area && area.id !== this.#x.root ? keepContents(this.#x, area.id) : [],
    )
    try {
      if (releases.length > 0) await sleep(REDRAW_MS)
      const pictures: string[] = []
      for (const area of areas) {
        pictures.push(area?.isViewable ? this.#thumbnailOf(area) : '')
        // Gives other work of the process a turn between two pictures.
        await setImmediate()
      }
      return pictures
    } finally {
      for (const release of releases) release()
    }
  }

  async arm(source: DesktopSource): Promise<void> {
    const displays = await this.#desktop.displays()
    // Ends an earlier mirror and its timer first; otherwise their handles would be overwritten and
    // nothing here could close them.
    this.release()
    this.#closeMirror = openMirror(this.#x, () => this.#areaOf(source, displays))
    this.#hideSharingBar()
  }

  release(): void {
    clearInterval(this.#barTimer)
    this.#closeMirror?.()
    this.#closeMirror = null
  }

  /** The browser's "is sharing a window" would be in the recording, and names a window that nobody knows. */
  #hideSharingBar(): void {
    let checks = SHARING_BAR.checks
    const isBar = (window: number) =>
      this.#x.titleOf(window).includes(this.#desktop.host) && !this.#isOwn(window)
    this.#barTimer = setInterval(() => {
      const bars = this.#x.managedWindows().filter(isBar)
      for (const bar of bars) this.#x.call(xlib.XWithdrawWindow, bar, 0)
      if (bars.length > 0 || --checks === 0) clearInterval(this.#barTimer)
    }, SHARING_BAR.checkMs).unref()
  }

  #areaOf({ id, displayId }: DesktopSource, displays: Display[]): Area | null {
    // Only screens carry a `displayId`; `window:42:0` gives window 42.
    if (!displayId) return windowArea(this.#x, Number(id.split(':')[1]))
    const display = displays.find(each => each.id === displayId)
    const root = windowArea(this.#x, this.#x.root)
    if (!display || !root) return null
    const { x, y, width, height } = display.bounds
    // Bounds are in scaled units, the root's area in pixels: 1280 units at scale 1.5 are 1920
    // pixels.
    const pixels = (units: number) => Math.round(units * display.scale)
    return { ...root, x: pixels(x), y: pixels(y), width: pixels(width), height: pixels(height) }
  }

  #thumbnailOf(area: Area): string {
    // The factor never exceeds 1, so small windows aren't enlarged. 1920 by 1080 gives 1/6 and a
    // picture of 320 by 180; 3000 by 2 would round to a height of 0, which `|| 1` lifts to 1.
    const scale = Math.min(1, THUMBNAIL.width / area.width, THUMBNAIL.height / area.height)
    const size = { width: Math.round(area.width * scale) || 1, height: Math.round(area.height * scale) || 1 }
    const pixels = readPixels(this.#x, area, size)
    return pixels ? pngDataUrl(pixels, size.width, size.height) : ''
  }

  #isOwn(window: number): boolean {
    return this.#x.classOf(window).some(name => name.startsWith(this.#desktop.host))
  }

  #isOrdinary(window: number): boolean {
    const types = this.#x.numbers(window, '_NET_WM_WINDOW_TYPE')
    return !['DESKTOP', 'DOCK'].some(type => types.includes(this.#x.atom(`_NET_WM_WINDOW_TYPE_${type}`)))
  }
}
