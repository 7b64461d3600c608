/*
 * Writes JSON commands, each ended by a zero byte, to one pipe and splits what arrives on the
 * other at the same byte. A message with an id settles the promise waiting under that number; one
 * without goes to the listener as an event. When either pipe fails or the incoming one closes,
 * whatever still waits is rejected.
 */
import type { Readable, Writable } from 'node:stream'

type EventListener = (method: string, params: Record<string, unknown>, session: string | undefined) => void

interface Waiting {
  resolve: (result: Record<string, unknown>) => void
  reject: (error: Error) => void
}

/** The browser's control protocol over two pipes: no port that another program could open. */
export class DevTools {
  readonly #out: Writable
  readonly #onEvent: EventListener
  readonly #waiting = new Map<number, Waiting>()
  #lastId = 0
  #rest: Buffer[] = []

  constructor(out: Writable, into: Readable, onEvent: EventListener) {
    this.#out = out
    this.#onEvent = onEvent
    out.on('error', () => this.#end())
    into.on('error', () => this.#end())
    into.on('close', () => this.#end())
    into.on('data', (chunk: Buffer) => this.#read(chunk))
  }

  send(method: string, params: object = {}, session?: string): Promise<Record<string, unknown>> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      if (this.#out.destroyed) return reject(new Error('The browser has ended.'))
      this.#waiting.set(id, { resolve, reject })
      // JSON escapes zero characters inside strings, so the end mark can't occur within a message.
      // An undefined sessionId is left out.
      this.#out.write(`${JSON.stringify({ id, method, params, sessionId: session })}\0`)
    })
  }

  /**
   * Chunks may end anywhere: of "ab\0cd", "ab" completes the message begun in #rest and "cd" waits
   * there for the next chunk. Bytes are joined before decoding because a character may be split
   * too.
   */
  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#rest.push(chunk.subarray(start, end))
      const message = JSON.parse(Buffer.concat(this.#rest).toString('utf8'))
      this.#rest = []
      start = end + 1
      // Ids start at 1, so this test misses no answer.
      if (message.id) this.#answer(message)
      else this.#onEvent(message.method, message.params, message.sessionId)
    }
    if (start < chunk.length) this.#rest.push(chunk.subarray(start))
  }

  #answer(message: { id: number; result?: Record<string, unknown>; error?: { message: string } }): void {
    const waiting = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (message.error) waiting?.reject(new Error(message.error.message))
    else waiting?.resolve(message.result ?? {})
  }

  #end(): void {
    for (const waiting of this.#waiting.values()) waiting.reject(new Error('The browser has ended.'))
    this.#waiting.clear()
  }
}
