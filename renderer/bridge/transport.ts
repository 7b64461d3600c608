/*
 * Carries requests, one-way messages and pushed events over a WebSocket that is opened again
 * whenever it closes. Outgoing frames pass through `#send`, which writes them at once or parks
 * them in `#waiting`; while an `Upload` sends a frame with large byte arrays in parts, that frame
 * stays first in the list. Incoming frames pass through `#receive`, which settles a request by its
 * id, calls the listeners of a channel or lets the upload go on.
 */
import { asBytes } from '../../bridge/contract.ts'
import { encodeFrame, type Frame, FrameReader } from '../../common/frames.ts'
import { isLarge, Upload } from './upload.ts'

type Listener = (payload: unknown) => void

const RECONNECT_MS = 500

/** The page's end of the socket to the main process. What is said before it is open waits, in order. */
export class Transport {
  readonly #url: string
  #socket: WebSocket | null = null
  #waiting: Frame[] = []
  /** Of the first waiting frame. */
  #upload: Upload | null = null
  #lastId = 0
  readonly #requests = new Map<
    number,
    { resolve: (value: unknown) => void; reject: (error: Error) => void }
  >()
  readonly #listeners = new Map<string, Set<Listener>>()

  constructor(url: string) {
    this.#url = url
    this.#connect()
  }

  request(channel: string, args: unknown[]): Promise<unknown> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      // Registered before the frame is sent, so that the answer finds its entry by id.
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

  #connect(): void {
    const socket = new WebSocket(this.#url)
    // The default is a Blob, which `new Uint8Array` would turn into an empty array.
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
      // The frame whose upload broke off is dropped; those behind it stay for the next socket.
      if (this.#upload) this.#waiting.shift()
      this.#upload = null
      for (const { reject } of this.#requests.values()) reject(new Error('The application did not answer.'))
      this.#requests.clear()
      // A failed attempt to connect also ends in `onclose`, so this repeats until a socket opens.
      setTimeout(() => this.#connect(), RECONNECT_MS)
    }
  }

  #send(frame: Frame): void {
    // With nothing waiting, `every` is true and the frame goes out directly.
    if (!this.#socket || !this.#waiting.every(earlier => mayOvertake(frame, earlier))) {
      this.#waiting.push(frame)
      return
    }
    const { text, blobs } = encodeFrame(frame)
    const arrays = blobs.map(asBytes) as Uint8Array<ArrayBuffer>[]
    if (!arrays.some(isLarge)) {
      for (const message of [text, ...arrays]) this.#socket.send(message)
      return
    }
    // It holds its place until `onSent` removes it, so that later frames queue behind it. If
    // another upload is under way, this frame only waits its turn.
    this.#waiting.push(frame)
    this.#upload ??= new Upload(this.#socket, text, arrays, () => {
      this.#upload = null
      this.#waiting.shift()
      this.#sendWaiting()
    })
  }

  #sendWaiting(): void {
    // `splice(0)` empties the list first: a frame that still has to wait adds itself again, in the
    // same order.
    for (const frame of this.#waiting.splice(0)) this.#send(frame)
  }

  #receive(frame: Frame): void {
    if (frame.t === 'push') {
      // Iterates over a copy, so that a listener may subscribe or unsubscribe while it is called.
      for (const listener of [...(this.#listeners.get(frame.channel) ?? [])]) listener(frame.payload)
    } else if (frame.t === 'answer') {
      const request = this.#requests.get(frame.id)
      this.#requests.delete(frame.id)
      if (frame.failed === undefined) request?.resolve(frame.value)
      else request?.reject(new Error(frame.failed))
    } else if (frame.t === 'ack') this.#upload?.acknowledged()
  }
}

/** The sound of a running recording doesn't wait for the upload of another. Everything else keeps its order. */
function mayOvertake(frame: Frame, earlier: Frame): boolean {
  // While a request on `a:save` waits, a send on `b:chunk` may pass it, but a send on `a:chunk` or
  // another request may not.
  if (earlier.t !== 'request') return false
  const namespaceOf = (channel: string) => channel.split(':')[0]
  return frame.t === 'send' && namespaceOf(frame.channel) !== namespaceOf(earlier.channel)
}
