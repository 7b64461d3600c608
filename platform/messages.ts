import type { WebSocket } from 'ws'
import { encodeFrame, type Frame, FrameReader } from '../common/frames.ts'
import { messageOf } from '../common/values.ts'

export type WindowFrame = Frame & { t: 'window' | 'link' }

type Handler<From> = (args: unknown[], from: From) => unknown
type Receiver<From> = (args: unknown[], from: From) => void

/** Our end of a message channel that a page opened beside its ordinary messages. */
export interface PagePort {
  postMessage: (data: unknown) => void
  onmessage: ((data: unknown) => void) | null
  onclose: (() => void) | null
}

/** One page's socket: what we push keeps its order, and nothing is sent once it is gone. */
export class PageConnection {
  readonly #socket: WebSocket

  constructor(socket: WebSocket) {
    this.#socket = socket
  }

  send(frame: Frame): void {
    if (this.#socket.readyState !== this.#socket.OPEN) return
    const { text, blobs } = encodeFrame(frame)
    this.#socket.send(text)
    for (const blob of blobs) this.#socket.send(blob, { binary: true })
  }
}

/**
 * The main process's side of all page messages: one handler a request channel, any number of receivers a
 * one-way channel.
 */
export class Messages<From> {
  readonly #handlers = new Map<string, Handler<From>>()
  readonly #receivers = new Map<string, Receiver<From>[]>()
  readonly #portTakers = new Map<string, (port: PagePort, from: From) => void>()

  handle(channel: string, handler: Handler<From>): void {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`)
    this.#handlers.set(channel, handler)
  }

  receive(channel: string, receiver: Receiver<From>): void {
    this.#receivers.set(channel, [...(this.#receivers.get(channel) ?? []), receiver])
  }

  takePorts(channel: string, taker: (port: PagePort, from: From) => void): void {
    this.#portTakers.set(channel, taker)
  }

  hasHandler(channel: string): boolean {
    return this.#handlers.has(channel) || this.#receivers.has(channel) || this.#portTakers.has(channel)
  }

  /** `own` gets what concerns the window rather than a service. */
  connect(socket: WebSocket, from: From, own: (frame: WindowFrame) => void): PageConnection {
    const page = new PageConnection(socket)
    const ports = new Map<number, PagePort>()
    const deliver = (frame: Frame) => {
      if (frame.t === 'request') void this.#request(frame, page, from)
      else if (frame.t === 'send') this.#send(frame.channel, frame.args, from)
      else if (frame.t === 'window' || frame.t === 'link') own(frame)
      else if (frame.t === 'port') this.#port(frame, ports, page, from)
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
    socket.on('close', () => {
      for (const port of ports.values()) port.onclose?.()
    })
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

  #port(frame: Frame & { t: 'port' }, ports: Map<number, PagePort>, page: PageConnection, from: From): void {
    const known = ports.get(frame.id)
    if (known) return known.onmessage?.(frame.data)
    const taker = this.#portTakers.get(frame.channel ?? '')
    if (!taker) return
    const port: PagePort = {
      postMessage: data => page.send({ t: 'port', id: frame.id, data }),
      onmessage: null,
      onclose: null,
    }
    ports.set(frame.id, port)
    taker(port, from)
  }
}
