import { EVENT, MASK, type Property, type XConnection, type XEvent } from './connection.ts'
import { packLongs, unpackLongs, xlib } from './xlib.ts'

/** The forms in which a selection is offered, by target atom. */
export type SelectionContent = Map<number, Property>

const REPLY_TIMEOUT_MS = 500
/** What fits into one request to the server. */
const MAX_BYTES = 15 * 2 ** 20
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
const TRANSFER = 'TAVRINE_TRANSFER'

/** The clipboard, or the text last selected. X keeps neither: their owner hands them out for as long as it runs. */
export class Selection {
  /** Hears of every window that fetched our content. */
  onFetched: ((requestor: number) => void) | null = null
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
    return (await this.#fetch(this.#x.atom('UTF8_STRING')))?.data.toString() ?? null
  }

  async readAll(): Promise<SelectionContent> {
    if (this.isOurs()) return this.#content
    const content: SelectionContent = new Map()
    const offered = await this.#fetch(this.#x.atom('TARGETS'))
    const commands = COMMAND_TARGETS.map(name => this.#x.atom(name))
    for (const target of offered?.format === 32 ? unpackLongs(offered.data) : []) {
      const value = commands.includes(target) ? null : await this.#fetch(target)
      if (value && value.data.length <= MAX_BYTES) content.set(target, value)
    }
    return content
  }

  /** Each transfer has a window of its own, so that a late answer can't pass for another one's. */
  async #fetch(target: number): Promise<Property | null> {
    const x = this.#x
    const window = x.createWindow()
    try {
      x.call(xlib.XSelectInput, window, MASK.propertyChange)
      x.call(xlib.XConvertSelection, this.atom, target, x.atom(TRANSFER), window, 0)
      await x.nextEvent(
        ({ type, fields }) => type === EVENT.selectionNotify && fields[0] === window,
        REPLY_TIMEOUT_MS,
      )
      const value = x.property(window, TRANSFER, true)
      return value?.type === x.atom('INCR') ? await this.#fetchPieces(window) : value
    } finally {
      x.call(xlib.XDestroyWindow, window)
    }
  }

  /** Large content comes piece by piece; deleting one asks for the next, and an empty one is the last. */
  async #fetchPieces(window: number): Promise<Property | null> {
    const changed = ({ type, fields }: XEvent) => type === EVENT.property && fields[0] === window
    const pieces: Buffer[] = []
    while (true) {
      const piece = this.#x.property(window, TRANSFER, true)
      if (piece?.data.length === 0) return { ...piece, data: Buffer.concat(pieces) }
      if (piece) pieces.push(piece.data)
      else if (!(await this.#x.nextEvent(changed, REPLY_TIMEOUT_MS))) return null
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
    if (value) x.setProperty(requestor, property, value)
    x.send(requestor, 0, EVENT.selectionNotify, [requestor, selection, target, value ? property : 0, time])
    if (value && value !== targets) this.onFetched?.(requestor)
  }
}
