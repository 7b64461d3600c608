import { setTimeout as sleep } from 'node:timers/promises'
import type { PageBounds } from '../browser/browser.ts'
import { EVENT, MASK, sharedConnection } from './connection.ts'
import { bindLibrary, xlib } from './xlib.ts'

const xshape = bindLibrary('libXext.so.6', {
  XShapeCombineRectangles: 'void(void*, ulong, int, int, int, void*, int, int, int)',
})

export interface OverlayBounds extends PageBounds {
  /** There is no transparency, so the window is cut to a rounded rectangle, this far from its top and bottom. */
  outline?: { radius: number; inset?: number }
}

const ADOPT_TRIES = 100
const ADOPT_STEP_MS = 20

/**
 * Holds a browser window inside one that the window manager doesn't manage: it has no frame, lies above
 * everything on every workspace, and never gets the focus. Create it before the browser opens the window.
 */
export class Overlay {
  readonly #x = sharedConnection()
  readonly #container = this.#x.createUnmanagedWindow()
  readonly #marker: string
  readonly #stopWatching: () => void
  #child = 0

  /** `marker` is a part of the window's class name. */
  constructor(marker: string) {
    const x = this.#x
    this.#marker = marker
    x.setNumbers(this.#container, '_NET_WM_PID', 'CARDINAL', [process.pid])
    x.call(xlib.XSelectInput, x.root, MASK.substructureNotify)
    x.call(xlib.XSync, 0)
    this.#stopWatching = x.listen(({ type, fields: [first = 0, created = 0] }) => {
      if (this.#child) return
      if (type === EVENT.create) x.call(xlib.XSelectInput, created, MASK.propertyChange)
      const window = type === EVENT.create ? created : first
      if (!this.#isOurs(window)) return
      this.#child = window
      // before it is mapped, the window manager never learns of it
      if (x.parentOf(window) === x.root) x.call(xlib.XReparentWindow, window, this.#container, 0, 0)
    })
  }

  /** Call it once the browser has shown the window: takes it from the window manager if that was quicker. */
  async adopt(): Promise<void> {
    const x = this.#x
    for (let tries = 0, settled = 0; settled < 3; tries++) {
      if (tries === ADOPT_TRIES) throw new Error('the window could not be taken over')
      const parent = this.#child && x.parentOf(this.#child)
      settled = parent === this.#container ? settled + 1 : 0
      if (parent === x.root) x.call(xlib.XReparentWindow, this.#child, this.#container, 0, 0)
      else if (parent && !settled) x.call(xlib.XWithdrawWindow, this.#child, 0)
      await sleep(ADOPT_STEP_MS)
    }
    this.#stopWatching()
    x.call(xlib.XSelectInput, x.root, 0)
  }

  /** `scale` is that of the screen, which the user may change. */
  place({ x = 0, y = 0, width, height, outline }: OverlayBounds, scale: number): void {
    const pixels = (...lengths: number[]) => lengths.map(length => Math.round(length * scale))
    this.#x.call(xlib.XMoveResizeWindow, this.#container, ...pixels(x, y, width, height))
    this.#x.call(xlib.XMoveResizeWindow, this.#child, 0, 0, ...pixels(width, height))
    this.#x.call(xlib.XMapRaised, this.#child)
    if (!outline) return
    const rows = roundedRows(pixels(width, height, outline.radius, outline.inset ?? 0))
    this.#x.call(
      xshape.XShapeCombineRectangles,
      this.#container,
      0,
      0,
      0,
      Int16Array.from(rows.flat()),
      rows.length,
      0,
      0,
    )
  }

  setVisible(visible: boolean): void {
    this.#x.call(visible ? xlib.XMapRaised : xlib.XUnmapWindow, this.#container)
  }

  destroy(): void {
    this.#stopWatching()
    this.#x.call(xlib.XDestroyWindow, this.#container)
  }

  #isOurs(window: number): boolean {
    return this.#x.classOf(window)[0]?.includes(this.#marker) ?? false
  }
}

/** One rectangle for each line of pixels. */
function roundedRows([width = 0, height = 0, radius = 0, inset = 0]: number[]): number[][] {
  const inner = height - 2 * inset
  return Array.from({ length: inner }, (_, row) => {
    const fromCentre = Math.max(0, radius - Math.min(row, inner - 1 - row) - 0.5)
    const indent = Math.round(radius - Math.sqrt(radius ** 2 - fromCentre ** 2))
    return [indent, inset + row, width - 2 * indent, 1]
  })
}
