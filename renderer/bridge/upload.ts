import { UPLOAD, UPLOADED } from '../../common/frames.ts'

const LARGE_BYTES = 2 ** 20
/** Less than the browser puts into one WebSocket fragment, so that the receiver has nothing to join. */
const PART_BYTES = 120_000
const PARTS_IN_FLIGHT = 4

export function isLarge(bytes: Uint8Array): boolean {
  return bytes.length > LARGE_BYTES
}

/**
 * Sends a frame's byte arrays in parts, and then its text. Few parts are unacknowledged at a time: the page copies
 * little at once, the main process reads little in one turn, and other frames find the socket nearly empty.
 */
export class Upload {
  readonly #steps: Generator<void>
  #inFlight = 0

  constructor(socket: WebSocket, text: string, arrays: Uint8Array<ArrayBuffer>[], onSent: () => void) {
    this.#steps = this.#send(socket, text, arrays, onSent)
    this.#steps.next()
  }

  acknowledged(): void {
    this.#inFlight -= 1
    this.#steps.next()
  }

  *#send(socket: WebSocket, text: string, arrays: Uint8Array<ArrayBuffer>[], onSent: () => void) {
    for (const bytes of arrays) {
      socket.send(UPLOAD + bytes.length)
      for (let at = 0; at < bytes.length; at += PART_BYTES) {
        while (this.#inFlight >= PARTS_IN_FLIGHT) yield
        socket.send(bytes.subarray(at, at + PART_BYTES))
        this.#inFlight += 1
      }
    }
    while (this.#inFlight > 0) yield
    socket.send(UPLOADED + text)
    onSent()
  }
}
