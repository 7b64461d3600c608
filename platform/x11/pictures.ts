// Copies the contents of windows inside the X server. Structures are read at their offsets on 64-bit systems.
import koffi from 'koffi'
import type { XConnection } from './connection.ts'
import { bindLibrary, copyOut, xlib } from './xlib.ts'

const render = bindLibrary('libXrender.so.1', {
  XRenderFindVisualFormat: 'void*(void*, ulong)',
  XRenderCreatePicture: 'ulong(void*, ulong, void*, ulong, void*)',
  XRenderFreePicture: 'void(void*, ulong)',
  XRenderSetPictureTransform: 'void(void*, ulong, void*)',
  XRenderSetPictureFilter: 'void(void*, ulong, str, void*, int)',
  XRenderComposite: 'void(void*, int, ulong, ulong, ulong, int, int, int, int, int, int, uint, uint)',
})
const composite = bindLibrary('libXcomposite.so.1', {
  XCompositeRedirectWindow: 'void(void*, ulong, int)',
  XCompositeUnredirectWindow: 'void(void*, ulong, int)',
})

const ATTRIBUTES = { bytes: 136, width: 8, height: 12, depth: 20, visual: 24, mapState: 92 }
const IS_VIEWABLE = 2
const IMAGE = { data: 16, bitsPerPixel: 48 }
const Z_PIXMAP = 2
const PICTURE = { bytes: 72, subwindowMode: 48, subwindowMask: 1 << 8, includeInferiors: 1 }
const OP_SOURCE = 1
const FIXED_ONE = 65_536
const AUTOMATIC = 0

interface Size {
  width: number
  height: number
}

export interface Drawable extends Size {
  id: number
  depth: number
  visual: bigint
  /** False while it is minimised or on another workspace. */
  isViewable: boolean
}

/** A part of a window; for a screen, of the root window. */
export interface Area extends Drawable {
  x: number
  y: number
}

/** Null once the window is closed. */
export function windowArea(x: XConnection, id: number): Area | null {
  const found = Buffer.alloc(ATTRIBUTES.bytes)
  if (!x.call(xlib.XGetWindowAttributes, id, found)) return null
  return {
    id,
    x: 0,
    y: 0,
    width: found.readInt32LE(ATTRIBUTES.width),
    height: found.readInt32LE(ATTRIBUTES.height),
    depth: found.readInt32LE(ATTRIBUTES.depth),
    visual: found.readBigUInt64LE(ATTRIBUTES.visual),
    isViewable: found.readInt32LE(ATTRIBUTES.mapState) === IS_VIEWABLE,
  }
}

/** Has the server keep the covered parts of a window too, until the returned function is called. */
export function keepContents(x: XConnection, window: number): () => void {
  x.call(composite.XCompositeRedirectWindow, window, AUTOMATIC)
  return () => x.call(composite.XCompositeUnredirectWindow, window, AUTOMATIC)
}

/** Scales to the target's size, and converts between colour depths. */
export function copyArea(x: XConnection, from: Area, to: Drawable): void {
  const withChildren = Buffer.alloc(PICTURE.bytes)
  withChildren.writeInt32LE(PICTURE.includeInferiors, PICTURE.subwindowMode)
  const [source, target] = [from, to].map(({ id, visual }) => {
    const format = x.call(render.XRenderFindVisualFormat, visual)
    return x.call(render.XRenderCreatePicture, id, format, PICTURE.subwindowMask, withChildren)
  })
  const matrix = [from.width / to.width, 0, from.x, 0, from.height / to.height, from.y, 0, 0, 1]
  x.call(
    render.XRenderSetPictureTransform,
    source,
    Int32Array.from(matrix, value => value * FIXED_ONE),
  )
  if (from.width !== to.width) x.call(render.XRenderSetPictureFilter, source, 'bilinear', null, 0)
  x.call(render.XRenderComposite, OP_SOURCE, source, 0, target, 0, 0, 0, 0, 0, 0, to.width, to.height)
  for (const picture of [source, target]) x.call(render.XRenderFreePicture, picture)
}

/** Four bytes for each pixel of the area at that size; null on a screen with few colours. */
export function readPixels(x: XConnection, from: Area, { width, height }: Size): Buffer | null {
  const root = windowArea(x, x.root)!
  const id = x.call(xlib.XCreatePixmap, x.root, width, height, root.depth)
  copyArea(x, from, { ...root, id, width, height })
  const image = x.call(xlib.XGetImage, id, 0, 0, width, height, 0xffffffff, Z_PIXMAP)
  x.call(xlib.XFreePixmap, id)
  if (!image) return null
  const isTrueColour = koffi.decode(image, IMAGE.bitsPerPixel, 'int') === 32
  const pixels = isTrueColour ? copyOut(koffi.decode(image, IMAGE.data, 'void*'), width * height * 4) : null
  xlib.XDestroyImage(image)
  return pixels
}
