import type { ChildProcess } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { EVENT, MASK, sharedConnection, type XConnection } from './connection.ts'
import type { OverlayBounds } from './overlay.ts'

/** Looks that the browser can't give its windows; on Linux the X server is asked instead. */
export interface WindowLooks extends Pick<OverlayBounds, 'outline'> {
  /** Above the others, without a frame, and not in the taskbar. */
  floats?: boolean
  /** False also makes it float, on every workspace. */
  focusable?: boolean
  minSize?: { width: number; height: number }
}

/** It takes the window manager a moment to learn of a window. */
const TRIES = 40
const TRY_AGAIN_MS = 50
const HAS_MIN_SIZE = 1 << 4
const SIZE_HINT_FIELDS = 18
const NO_DECORATIONS = [2, 0, 0, 0, 0]

/** Asks the window manager for looks of the window whose class name holds `marker`. */
export async function applyHints(marker: string, looks: WindowLooks, scale: number): Promise<void> {
  const x = sharedConnection()
  const window = await findWindow(x, marker)
  if (looks.floats) {
    for (const state of ['ABOVE', 'SKIP_TASKBAR', 'SKIP_PAGER']) {
      const add = [window, x.atom('_NET_WM_STATE'), 32, 1, x.atom(`_NET_WM_STATE_${state}`), 0, 1]
      x.send(x.root, MASK.substructureNotify | MASK.substructureRedirect, EVENT.clientMessage, add)
    }
    x.setNumbers(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', NO_DECORATIONS)
  }
  if (looks.minSize) {
    const known = x.numbers(window, 'WM_NORMAL_HINTS')
    const hints = Array.from({ length: SIZE_HINT_FIELDS }, (_, index) => known[index] ?? 0)
    hints[0]! |= HAS_MIN_SIZE
    hints.splice(5, 2, Math.round(looks.minSize.width * scale), Math.round(looks.minSize.height * scale))
    x.setNumbers(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
  }
}

/** The dialog's program takes its time to show it. */
export async function setOwner(dialog: ChildProcess, marker: string): Promise<void> {
  const x = sharedConnection()
  const owner = await findWindow(x, marker)
  while (dialog.exitCode === null && dialog.signalCode === null) {
    const window = x.managedWindows().find(each => x.numbers(each, '_NET_WM_PID')[0] === dialog.pid)
    if (window) return x.setNumbers(window, 'WM_TRANSIENT_FOR', 'WINDOW', [owner])
    await sleep(TRY_AGAIN_MS)
  }
}

async function findWindow(x: XConnection, marker: string): Promise<number> {
  for (let tries = 0; tries < TRIES; tries++) {
    const window = x.managedWindows().find(each => x.classOf(each)[0]?.includes(marker))
    if (window) return window
    await sleep(TRY_AGAIN_MS)
  }
  throw new Error('the window manager does not show the window')
}
