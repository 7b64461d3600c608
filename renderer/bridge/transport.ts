import { asBytes } from '../../bridge/contract.ts'
import { encodeFrame, type Frame, FrameReader, IN_PARTS } from '../../common/frames.ts'

type Listener = (payload: unknown) => void

const RECONNECT_MS = 500
/** The socket copies what it is given at once; a long recording in one go would stop the page. */
const PART_BYTES = 2 ** 20

/** The page's end of the socket to the main process. What is said before it is open waits, in order. */
export class Transport {
  readonly #url: string
  #socket: WebSocket | null = null
  #waiting: Frame[] = []
  #isSendingParts = false
  #lastId = 0
  readonly #requests = new Map<
    number,
    { resolve: (value: unknown) => void; reject: (error: Error) => void }
  >()
  readonly #listeners = new Map<string, Set<Listener>>()
  readonly #ports = new Map<number, MessagePort>()

  constructor(url: string) {
    this.#url = url
    this.#connect()
  }

  request(channel: string, args: unknown[]): Promise<unknown> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#requests.set(id, { resolve, reject })
      this.#send({ t: 'request', id, channel, args })
    })
  }

  send(channel: string, args: unknown[]): void {
    this.#send({ t: 'send', channel, args })
  }

  /** What the window itself must know, beside everything that services answer. */
  notify(frame: Frame & { t: 'window' | 'link' }): void {
    this.#send(frame)
  }

  listen(channel: string, callback: Listener): () => void {
    // a subscription of its own, even when the same callback subscribes twice
    const own: Listener = payload => callback(payload)
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(own))
    return () => listeners.delete(own)
  }

  /** Everything that goes through `port` from now on crosses the socket beside the ordinary messages. */
  handOver(channel: string, port: MessagePort): void {
    const id = ++this.#lastId
    this.#ports.set(id, port)
    this.#send({ t: 'port', id, channel })
    port.onmessage = event => this.#send({ t: 'port', id, data: event.data })
  }

  #connect(): void {
    const socket = new WebSocket(this.#url)
    socket.binaryType = 'arraybuffer'
    const reader = new FrameReader(frame => this.#receive(frame))
    socket.onmessage = ({ data }) => {
      if (typeof data === 'string') reader.text(data)
      else reader.bytes(new Uint8Array(data))
    }
    socket.onopen = () => {
      this.#socket = socket
      this.#sendWaiting()
    }
    socket.onclose = () => {
      this.#socket = null
      for (const { reject } of this.#requests.values()) reject(new Error('The application did not answer.'))
      this.#requests.clear()
      setTimeout(() => this.#connect(), RECONNECT_MS)
    }
  }

  #send(frame: Frame): void {
    if (!this.#socket || this.#isSendingParts) {
      this.#waiting.push(frame)
      return
    }
    const { text, blobs } = encodeFrame(frame)
    this.#socket.send(text)
    void this.#sendBytes(this.#socket, blobs.map(asBytes) as Uint8Array<ArrayBuffer>[])
  }

  /** Small arrays are sent before it returns. */
  async #sendBytes(socket: WebSocket, blobs: Uint8Array<ArrayBuffer>[]): Promise<void> {
    for (let rest of blobs) {
      if (rest.length > PART_BYTES) socket.send(IN_PARTS + rest.length)
      for (; rest.length > PART_BYTES; rest = rest.subarray(PART_BYTES)) {
        this.#isSendingParts = true
        socket.send(rest.subarray(0, PART_BYTES))
        await scheduler.postTask(() => {})
      }
      socket.send(rest)
    }
    if (!this.#isSendingParts) return
    this.#isSendingParts = false
    this.#sendWaiting()
  }

  #sendWaiting(): void {
    for (const frame of this.#waiting.splice(0)) this.#send(frame)
  }

  #receive(frame: Frame): void {
    if (frame.t === 'push') {
      for (const listener of [...(this.#listeners.get(frame.channel) ?? [])]) listener(frame.payload)
    } else if (frame.t === 'answer') {
      const request = this.#requests.get(frame.id)
      this.#requests.delete(frame.id)
      if (frame.failed === undefined) request?.resolve(frame.value)
      else request?.reject(new Error(frame.failed))
    } else if (frame.t === 'port') this.#ports.get(frame.id)?.postMessage(frame.data)
  }
}
