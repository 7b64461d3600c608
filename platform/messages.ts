import { setImmediate as nextTurn } from 'node:timers/promises'
import type { WebSocket } from 'ws'
import { encodeFrame, type Frame, FrameReader, isLongText } from '../common/frames.ts'
import { jsonSlices } from '../common/json-slices.ts'
import { messageOf } from '../common/values.ts'

type WindowFrame = Frame & { t: 'window' | 'link' }

type Handler<From> = (args: unknown[], from: From) => unknown
type Receiver<From> = (args: unknown[], from: From) => void

/** One page's socket: what we push keeps its order, and nothing is sent once it is gone. */
export class PageConnection {
  readonly #socket: WebSocket
  /** What waits for the end of a long answer; null while none is being written. */
  #waiting: Array<() => void> | null = null

  constructor(socket: WebSocket) {
    this.#socket = socket
  }

  send(frame: Frame): void {
    if (this.#socket.readyState !== this.#socket.OPEN) return
    if (frame.t === 'answer' && isLongText(frame)) return this.#inOrder(() => void this.#sendInSlices(frame))
    const { text, blobs } = encodeFrame(frame)
    this.#inOrder(() => {
      this.#socket.send(text)
      for (const blob of blobs) this.#socket.send(blob, { binary: true })
    })
  }

  #inOrder(send: () => void): void {
    if (this.#waiting) this.#waiting.push(send)
    else send()
  }

  /** As the fragments of one message, with a turn of the main loop between them. */
  async #sendInSlices(frame: Frame): Promise<void> {
    const waiting: Array<() => void> = []
    this.#waiting = waiting
    try {
      for (const slice of jsonSlices(frame)) {
        this.#socket.send(slice, { fin: false })
        await nextTurn()
      }
      this.#socket.send('')
    } catch (error) {
      // half a message can't be taken back; the page connects again, and its request fails
      console.error('[Bridge] an answer could not be written:', error)
      this.#socket.terminate()
    }
    this.#waiting = null
    for (const send of waiting) this.#inOrder(send)
  }
}

/**
 * The main process's side of all page messages: one handler a request channel, any number of receivers a
 * one-way channel.
 */
export class Messages<From> {
  readonly #handlers = new Map<string, Handler<From>>()
  readonly #receivers = new Map<string, Receiver<From>[]>()

  handle(channel: string, handler: Handler<From>): void {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`)
    this.#handlers.set(channel, handler)
  }

  receive(channel: string, receiver: Receiver<From>): void {
    this.#receivers.set(channel, [...(this.#receivers.get(channel) ?? []), receiver])
  }

  hasHandler(channel: string): boolean {
    return this.#handlers.has(channel) || this.#receivers.has(channel)
  }

  /** `own` gets what concerns the window rather than a service. */
  connect(socket: WebSocket, from: From, own: (frame: WindowFrame) => void): PageConnection {
    const page = new PageConnection(socket)
    const deliver = (frame: Frame) => {
      if (frame.t === 'request') void this.#request(frame, page, from)
      else if (frame.t === 'send') this.#send(frame.channel, frame.args, from)
      else if (frame.t === 'window' || frame.t === 'link') own(frame)
    }
    // after a turn of the main loop, or the next parts would be read in the same one
    const reader = new FrameReader(deliver, () => setImmediate(() => page.send({ t: 'ack' })))
    socket.on('message', (data: Buffer, isBinary: boolean) => {
      try {
        if (isBinary) reader.bytes(data)
        else reader.text(data.toString('utf8'))
      } catch (error) {
        console.error('[Bridge] unreadable message from a page:', error)
      }
    })
    // a malformed frame closes this socket, not the application
    socket.on('error', error => console.warn('[Bridge] socket failed:', error.message))
    return page
  }

  async #request(frame: Frame & { t: 'request' }, page: PageConnection, from: From): Promise<void> {
    const handler = this.#handlers.get(frame.channel)
    try {
      if (!handler) throw new Error(`No handler registered for '${frame.channel}'`)
      page.send({ t: 'answer', id: frame.id, value: await handler(frame.args, from) })
    } catch (error) {
      page.send({ t: 'answer', id: frame.id, failed: messageOf(error) })
    }
  }

  #send(channel: string, args: unknown[], from: From): void {
    for (const receiver of this.#receivers.get(channel) ?? []) {
      try {
        receiver(args, from)
      } catch (error) {
        console.error(`[Bridge] "${channel}" failed:`, error)
      }
    }
  }
}
