import { CAPTURE_TITLE } from '../browser/capture-title.ts'
import type { XConnection } from '../x11/connection.ts'
import { type Area, copyArea, type Drawable, keepContents, windowArea } from '../x11/pictures.ts'
import { xlib } from '../x11/xlib.ts'

const FRAME_MS = 66
/** Far left of every screen. */
const OFF_SCREEN_X = -20_000
const NORMAL_STATE = 1
const NEVER_BYPASS = 2

/**
 * An unseen window that shows what a screen or another window shows. It has the title that the browser takes
 * without asking. When the source is gone it closes, which ends the page's track. Returns its end.
 */
export function openMirror(x: XConnection, findSource: () => Area | null): () => void {
  const first = findSource()
  if (!first) throw new Error('Selected source is no longer available')
  const releaseSource = first.id === x.root ? () => {} : keepContents(x, first.id)

  const id = x.createUnmanagedWindow()
  x.setProperty(id, x.atom('WM_NAME'), {
    type: x.atom('STRING'),
    format: 8,
    data: Buffer.from(CAPTURE_TITLE),
  })
  x.setNumbers(id, 'WM_STATE', 'WM_STATE', [NORMAL_STATE, 0])
  // or it passes for a full-screen program, and the desktop stops drawing the others
  x.setNumbers(id, '_NET_WM_BYPASS_COMPOSITOR', 'CARDINAL', [NEVER_BYPASS])
  keepContents(x, id)
  let mirror: Drawable = windowArea(x, id)!

  function fit({ width, height }: Area): void {
    if (width === mirror.width && height === mirror.height) return
    x.call(xlib.XMoveResizeWindow, id, OFF_SCREEN_X, 0, width, height)
    mirror = { ...mirror, width, height }
  }
  function paint(): void {
    const source = findSource()
    if (!source) close()
    // a minimised window keeps its last picture
    else if (source.isViewable) {
      fit(source)
      copyArea(x, source, mirror)
    }
  }
  let isClosed = false
  function close(): void {
    if (isClosed) return
    isClosed = true
    clearInterval(timer)
    releaseSource()
    x.call(xlib.XDestroyWindow, id)
  }

  fit(first)
  x.call(xlib.XMapRaised, id)
  const timer = setInterval(paint, FRAME_MS).unref()
  paint()
  return close
}
