/*
 * Sends requests to the X server through Xlib and passes its events to listeners. Requests made
 * with `call` queue a single drain as a microtask, which flushes Xlib's buffer and delivers the
 * events already queued. While there are listeners, a `poll` on a worker thread watches the
 * server's socket and an eventfd; its callback drains and then waits again. Removing the last
 * listener writes to the eventfd, which ends that wait.
 */
import { readSync, writeSync } from 'node:fs'
import { copyOut, libc, type Native, packLongs, unpackLongs, xlib } from './xlib.ts'

export const EVENT = {
  create: 16,
  property: 28,
  selectionClear: 29,
  selectionRequest: 30,
  selectionNotify: 31,
  clientMessage: 33,
  generic: 35,
}
export const MASK = { substructureNotify: 1 << 19, substructureRedirect: 1 << 20, propertyChange: 1 << 22 }

export interface XEvent {
  type: number
  /** The members after the common header; for most events the first is a window. */
  fields: number[]
  raw: Buffer
}

export interface Property {
  type: number
  format: number
  data: Buffer
}

const EVENT_BYTES = 192
const HEADER_LONGS = 4
const POLLIN = 1
const EFD_CLOEXEC_NONBLOCK = 0o2004000
const WINDOW_ATTRIBUTES = { bytes: 112, overrideRedirect: 88, overrideRedirectMask: 1 << 9 }
const ITEM_BYTES: Record<number, number> = { 8: 1, 16: 2, 32: 8 }

/** One connection to the X server. It waits for events only while somebody listens, and never polls. */
export class XConnection {
  readonly root: number
  readonly #display: unknown
  readonly #atoms = new Map<string, number>()
  readonly #listeners = new Set<(event: XEvent) => void>()
  readonly #wakeUp: number
  #waiting = false
  #drainDue = false

  constructor() {
    this.#display = xlib.XOpenDisplay(null)
    if (!this.#display) throw new Error('The X server does not answer.')
    this.root = xlib.XDefaultRootWindow(this.#display)
    this.#wakeUp = libc.eventfd(0, EFD_CLOEXEC_NONBLOCK)
    // the process can't end while a thread still waits
    process.on('exit', () => this.#interrupt())
  }

  /** Calls a function whose first parameter is the display. */
  call(native: Native, ...args: unknown[]) {
    // requests are buffered, and waiting for a reply may have queued events
    if (!this.#drainDue) queueMicrotask(() => this.#drain())
    // Further calls in the same turn share this drain, so a run of requests is flushed together.
    this.#drainDue = true
    return native(this.#display, ...args)
  }

  atom(name: string): number {
    if (!this.#atoms.has(name)) this.#atoms.set(name, this.call(xlib.XInternAtom, name, 0))
    return this.#atoms.get(name)!
  }

  atomName(atom: number): string {
    const known = [...this.#atoms].find(([, each]) => each === atom)?.[0]
    const name: string = known ?? this.call(xlib.XGetAtomName, atom) ?? ''
    // Keeps the pair for both directions: `atom` then finds this name without asking the server.
    this.#atoms.set(name, atom)
    return name
  }

  listen(listener: (event: XEvent) => void): () => void {
    this.#listeners.add(listener)
    this.#wait()
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size === 0) this.#interrupt()
    }
  }

  /** Null after the timeout. */
  nextEvent(matches: (event: XEvent) => boolean, timeoutMs: number): Promise<XEvent | null> {
    return new Promise(resolve => {
      const end = (event: XEvent | null) => {
        stop()
        clearTimeout(timer)
        resolve(event)
      }
      const timer = setTimeout(end, timeoutMs, null)
      // The listener is in place before the promise is returned, and drains run in a microtask at
      // the earliest. A caller can therefore send a request and call this in the same turn without
      // missing the answer.
      const stop = this.listen(event => matches(event) && end(event))
    })
  }

  send(window: number, mask: number, type: number, fields: number[]): void {
    const event = Buffer.alloc(EVENT_BYTES)
    // Each number takes 8 bytes, so after the four header longs `fields[0]` lands at byte 32,
    // where `#drain` also starts its `fields`. The buffer has room for 20 of them.
    packLongs([type, 0, 0, 0, ...fields]).copy(event)
    this.call(xlib.XSendEvent, window, 0, mask, event)
  }

  createWindow(): number {
    return this.call(xlib.XCreateSimpleWindow, this.root, 0, 0, 1, 1, 0, 0, 0)
  }

  /** The window manager ignores it: it gets no frame and no focus. */
  createUnmanagedWindow(): number {
    const window = this.createWindow()
    const attributes = Buffer.alloc(WINDOW_ATTRIBUTES.bytes)
    attributes.writeInt32LE(1, WINDOW_ATTRIBUTES.overrideRedirect)
    this.call(xlib.XChangeWindowAttributes, window, WINDOW_ATTRIBUTES.overrideRedirectMask, attributes)
    return window
  }

  /** The programs' windows, as the window manager lists them. */
  managedWindows(): number[] {
    return this.numbers(this.root, '_NET_CLIENT_LIST')
  }

  property(window: number, name: string, remove = false): Property | null {
    // One-element arrays receive the output parameters.
    const [type, format, count, data] = [[0], [0], [0], [null]]
    const failed = this.call(
      xlib.XGetWindowProperty,
      window,
      this.atom(name),
      0,
      2 ** 28,
      Number(remove),
      0,
      type,
      format,
      count,
      [0],
      data,
    )
    // Type 0 means that there is no such property. One that exists but is empty gives a `Property`
    // without bytes instead, and piecewise transfers end on that difference.
    if (failed || !type[0]) return null
    // Three items of format 32 take 3 * 8 = 24 bytes here, not 12. They must be copied before
    // Xlib's memory is freed.
    const bytes = copyOut(data[0], count[0]! * (ITEM_BYTES[format[0]!] ?? 1))
    xlib.XFree(data[0])
    return { type: type[0], format: format[0]!, data: bytes }
  }

  numbers(window: number, name: string): number[] {
    const property = this.property(window, name)
    return property?.format === 32 ? unpackLongs(property.data) : []
  }

  /**
   * Replaces the old value. The server wants the length in items: 24 bytes in format 32 count as
   * 3.
   */
  setProperty(window: number, atom: number, { type, format, data }: Property): void {
    this.call(
      xlib.XChangeProperty,
      window,
      atom,
      type,
      format,
      0,
      data,
      data.length / (ITEM_BYTES[format] ?? 1),
    )
  }

  setNumbers(window: number, name: string, type: string, values: number[]): void {
    this.setProperty(window, this.atom(name), { type: this.atom(type), format: 32, data: packLongs(values) })
  }

  /** The instance name and the class name. */
  classOf(window: number): string[] {
    // Each name ends with a zero byte, so the split leaves an empty string after the two.
    return this.property(window, 'WM_CLASS')?.data.toString().split('\0') ?? []
  }

  titleOf(window: number): string {
    return (this.property(window, '_NET_WM_NAME') ?? this.property(window, 'WM_NAME'))?.data.toString() ?? ''
  }

  parentOf(window: number): number {
    const [parent, children] = [[0], [null]]
    this.call(xlib.XQueryTree, window, [0], parent, children, [0])
    if (children[0]) xlib.XFree(children[0])
    return parent[0]!
  }

  /** `mask` holds the modifiers and buttons that are down, `window` the frame or unmanaged window below it, or 0. */
  pointer(): { x: number; y: number; mask: number; window: number } {
    const [window, x, y, mask] = [[0], [0], [0], [0]]
    this.call(xlib.XQueryPointer, this.root, [0], window, x, y, [0], [0], mask)
    return { x: x[0]!, y: y[0]!, mask: mask[0]!, window: window[0]! }
  }

  #drain(): void {
    // Reset first, so that a request made by a listener can queue the next drain.
    this.#drainDue = false
    while (xlib.XPending(this.#display) > 0) {
      const raw = Buffer.alloc(EVENT_BYTES)
      xlib.XNextEvent(this.#display, raw)
      const event = { type: raw.readInt32LE(0), fields: unpackLongs(raw).slice(HEADER_LONGS), raw }
      // Goes through a copy, because listeners such as that of `nextEvent` remove themselves while
      // they run. One added meanwhile gets only later events.
      for (const listener of [...this.#listeners]) listener(event)
    }
  }

  #wait(): void {
    if (this.#waiting || this.#listeners.size === 0) return
    this.#waiting = true
    // Two `pollfd` structures of 8 bytes: a descriptor, then 16 bits asked for and 16 bits
    // returned. The last element is 0x00000001 when the eventfd is quiet and 0x00010001 once it
    // was written to. Reading it resets its counter; otherwise every later poll would return at
    // once.
    const watched = Int32Array.of(xlib.XConnectionNumber(this.#display), POLLIN, this.#wakeUp, POLLIN)
    libc.poll.async(watched, 2, -1, () => {
      this.#waiting = false
      // the upper half is what happened
      if (watched[3]! >> 16) readSync(this.#wakeUp, Buffer.alloc(8))
      try {
        this.#drain()
      } finally {
        // Waits on even if a listener threw, but not when none is left.
        this.#wait()
      }
    })
  }

  #interrupt(): void {
    // An eventfd takes exactly 8 bytes. If no poll is running, the count stays and the next one
    // returns early, drains and starts over.
    writeSync(this.#wakeUp, packLongs([1]))
  }
}

let shared: XConnection | undefined

export function sharedConnection(): XConnection {
  // Opened on first use; if that throws, the next call tries again.
  shared ??= new XConnection()
  return shared
}

/** The upper bits of an id name the program that made it. */
export const sameClient = (a: number, b: number): boolean => a >>> 21 === b >>> 21
