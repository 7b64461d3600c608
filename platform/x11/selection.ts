import { EVENT, MASK, type Property, type XConnection, type XEvent } from './connection.ts'
import { packLongs, unpackLongs, xlib } from './xlib.ts'

/** The forms in which a selection is offered, by target atom. */
export type SelectionContent = Map<number, Property>

const REPLY_TIMEOUT_MS = 500
/** A browser converts a large picture only when it is asked for it. */
const COPY_TIMEOUT_MS = 10_000
/** Content that is larger doesn't fit into one request to the server and is sent in pieces of this size. */
const PIECE_BYTES = 4 * 2 ** 20
const MAX_BYTES = 512 * 2 ** 20
const TEXT_TARGETS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'TEXT']
/** These ask the owner for something other than content. */
const COMMAND_TARGETS = [
  'TARGETS',
  'MULTIPLE',
  'TIMESTAMP',
  'SAVE_TARGETS',
  'DELETE',
  'INSERT_SELECTION',
  'INSERT_PROPERTY',
]
const PICTURE = /^image\/|\/ico$/
const TRANSFER = 'TAVRINE_TRANSFER'
const DELETED = 1

/** The clipboard, or the text last selected. X keeps neither: their owner hands them out for as long as it runs. */
export class Selection {
  /** Hears of every window that asks for something, and whether it got content. */
  onRequest: ((requestor: number, gotContent: boolean) => void) | null = null
  readonly atom: number
  readonly #x: XConnection
  readonly #window: number
  #content: SelectionContent = new Map()
  #stopServing: (() => void) | null = null

  constructor(x: XConnection, name: 'CLIPBOARD' | 'PRIMARY') {
    this.#x = x
    this.atom = x.atom(name)
    this.#window = x.createWindow()
  }

  owner(): number {
    return this.#x.call(xlib.XGetSelectionOwner, this.atom)
  }

  isOurs(): boolean {
    return this.owner() === this.#window
  }

  offerText(text: string): void {
    const x = this.#x
    const utf8 = (type: string) => ({
      type: x.atom(type === 'TEXT' ? 'UTF8_STRING' : type),
      format: 8,
      data: Buffer.from(text),
    })
    const latin1 = {
      type: x.atom('STRING'),
      format: 8,
      data: Buffer.from(text.replace(/[\u{100}-\u{10ffff}]/gu, '?'), 'latin1'),
    }
    this.offer(
      new Map([...TEXT_TARGETS.map(name => [x.atom(name), utf8(name)] as const), [latin1.type, latin1]]),
    )
  }

  /** Without content the selection is left empty. */
  offer(content: SelectionContent): void {
    this.#content = content
    this.#stopServing ??= this.#x.listen(event => this.#onEvent(event))
    this.#x.call(xlib.XSetSelectionOwner, this.atom, content.size > 0 ? this.#window : 0, 0)
  }

  async readText(): Promise<string | null> {
    const text = await this.#fetch(this.#x.atom('UTF8_STRING'), REPLY_TIMEOUT_MS).catch(() => null)
    return text?.data.toString() ?? null
  }

  /** Null when the owner doesn't hand out everything, so that taking the selection would lose something. */
  async readAll(): Promise<SelectionContent | null> {
    if (this.isOurs()) return this.#content
    if (!this.owner()) return new Map()
    const content: SelectionContent = new Map()
    let bytes = 0
    try {
      const offered = await this.#fetch(this.#x.atom('TARGETS'), COPY_TIMEOUT_MS)
      if (offered?.format !== 32) return null
      for (const target of this.#worthCopying(unpackLongs(offered.data))) {
        const value = await this.#fetch(target, COPY_TIMEOUT_MS)
        if (value) content.set(target, value)
        bytes += value?.data.length ?? 0
        if (bytes > MAX_BYTES) return null
      }
    } catch {
      return null
    }
    return content.size > 0 ? content : null
  }

  /** Programs offer one picture in a dozen formats and convert it anew for each, so only the best is copied. */
  #worthCopying(targets: number[]): number[] {
    const commands = COMMAND_TARGETS.map(name => this.#x.atom(name))
    const png = this.#x.atom('image/png')
    const pictures = targets.filter(target => PICTURE.test(this.#x.atomName(target)))
    const picture = pictures.includes(png) ? png : pictures[0]
    return targets.filter(
      target => !commands.includes(target) && (target === picture || !pictures.includes(target)),
    )
  }

  /**
   * Null when the owner has no such content; throws when it doesn't answer. Each transfer has a window of its own,
   * so that a late answer can't pass for another one's.
   */
  async #fetch(target: number, timeoutMs: number): Promise<Property | null> {
    const x = this.#x
    const window = x.createWindow()
    try {
      x.call(xlib.XSelectInput, window, MASK.propertyChange)
      x.call(xlib.XConvertSelection, this.atom, target, x.atom(TRANSFER), window, 0)
      const isAnswer = ({ type, fields }: XEvent) => type === EVENT.selectionNotify && fields[0] === window
      if (!(await x.nextEvent(isAnswer, timeoutMs))) throw new Error("The selection's owner does not answer.")
      const value = x.property(window, TRANSFER, true)
      return value?.type === x.atom('INCR') ? await this.#fetchPieces(window, timeoutMs) : value
    } finally {
      x.call(xlib.XDestroyWindow, window)
    }
  }

  /** Large content comes piece by piece; deleting one asks for the next, and an empty one is the last. */
  async #fetchPieces(window: number, timeoutMs: number): Promise<Property> {
    const changed = ({ type, fields }: XEvent) => type === EVENT.property && fields[0] === window
    const pieces: Buffer[] = []
    while (true) {
      const piece = this.#x.property(window, TRANSFER, true)
      if (piece?.data.length === 0) return { ...piece, data: Buffer.concat(pieces) }
      if (piece) pieces.push(piece.data)
      else if (!(await this.#x.nextEvent(changed, timeoutMs))) throw new Error('The transfer broke off.')
    }
  }

  async #sendPieces(requestor: number, property: number, { type, format, data }: Property): Promise<void> {
    const x = this.#x
    const taken = ({ type: event, fields }: XEvent) =>
      event === EVENT.property && fields[0] === requestor && fields[1] === property && fields[3] === DELETED
    for (let from = 0, left = true; left; from += PIECE_BYTES) {
      if (!(await x.nextEvent(taken, COPY_TIMEOUT_MS))) return
      const piece = data.subarray(from, from + PIECE_BYTES)
      x.setProperty(requestor, property, { type, format, data: piece })
      left = piece.length > 0
    }
  }

  #onEvent({ type, fields }: XEvent): void {
    const x = this.#x
    const [owner, requestor = 0, selection = 0, target = 0, wanted, time = 0] = fields
    if (owner !== this.#window) return
    if (type === EVENT.selectionClear && !this.isOurs()) {
      this.#stopServing?.()
      this.#stopServing = null
    }
    if (type !== EVENT.selectionRequest) return
    const targets = {
      type: x.atom('ATOM'),
      format: 32,
      data: packLongs([x.atom('TARGETS'), ...this.#content.keys()]),
    }
    const value = target === x.atom('TARGETS') ? targets : this.#content.get(target)
    const property = wanted || target
    if (value && value.data.length > PIECE_BYTES) {
      x.call(xlib.XSelectInput, requestor, MASK.propertyChange)
      const data = packLongs([value.data.length])
      x.setProperty(requestor, property, { type: x.atom('INCR'), format: 32, data })
      void this.#sendPieces(requestor, property, value)
    } else if (value) x.setProperty(requestor, property, value)
    x.send(requestor, 0, EVENT.selectionNotify, [requestor, selection, target, value ? property : 0, time])
    this.onRequest?.(requestor, value !== undefined && value !== targets)
  }
}
