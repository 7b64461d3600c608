import { setImmediate } from 'node:timers/promises'
import { freeBytes } from '../../accounts/sealing/media-stream.ts'

/**
 * A request body of known length that can be sent again, one piece in each turn of the event loop. `fetch` asks a
 * Blob only for its size and its stream, and nothing else of this one may be used. A buffer or a real Blob would be
 * copied several times over, in a single pause.
 */
export class PartBody extends Blob {
  readonly #pieces: readonly Uint8Array[]

  constructor(pieces: readonly Uint8Array[]) {
    super([])
    this.#pieces = pieces
    Object.defineProperty(this, 'size', { value: pieces.reduce((sum, piece) => sum + piece.length, 0) })
  }

  /** Once it is sent for good. */
  free(): void {
    for (const piece of this.#pieces) freeBytes(piece)
  }

  override stream(): ReadableStream {
    const pieces = this.#pieces.values()
    return new ReadableStream({
      async pull(controller) {
        await setImmediate()
        const { value } = pieces.next()
        if (value) controller.enqueue(value)
        else controller.close()
      },
    })
  }
}
