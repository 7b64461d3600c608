import { BYTES_PER_SECOND } from './pcm.ts'

/** A new connection that had to catch up on more would lag behind what is being said. */
const KEPT_BYTES = 3 * BYTES_PER_SECOND

/**
 * The meeting's clock, which counts the sound that arrived, and the last seconds of it, which a new connection
 * hears again as far as nobody has written them down yet.
 */
export class ReplayBuffer {
  #chunks: Uint8Array[] = []
  #keptBytes = 0
  #arrivedBytes = 0
  #writtenUntilSec = 0
  #acknowledgeUntilSec = 0
  /** Sound that no connection heard, and how far it is counted. */
  #skippedSec = 0
  #skippedUntilSec = 0

  get chunks(): readonly Uint8Array[] {
    return this.#chunks
  }

  /** When the first kept chunk was said. */
  get startSec(): number {
    return (this.#arrivedBytes - this.#keptBytes) / BYTES_PER_SECOND
  }

  get keptSec(): number {
    return this.#keptBytes / BYTES_PER_SECOND
  }

  get writtenUntilSec(): number {
    return this.#writtenUntilSec
  }

  get skippedSec(): number {
    return this.#skippedSec
  }

  add(chunk: Uint8Array): void {
    this.#chunks.push(chunk)
    this.#keptBytes += chunk.length
    this.#arrivedBytes += chunk.length
    while (this.#chunks[0] && this.#keptBytes - this.#chunks[0].length >= KEPT_BYTES) this.#drop()
  }

  /** There is a final text up to here. */
  writtenUntil(sec: number): void {
    this.#writtenUntilSec = Math.max(this.#writtenUntilSec, sec)
    this.acknowledgeUntil(sec)
  }

  /** The service knows the sound up to here, though it may not have settled on a text. */
  acknowledgeUntil(sec: number): void {
    this.#acknowledgeUntilSec = Math.max(this.#acknowledgeUntilSec, sec)
  }

  /** What was heard but never confirmed has to be heard again, or else it counts as skipped. */
  forgetUnwritten(): void {
    this.#acknowledgeUntilSec = this.#writtenUntilSec
  }

  /** Leaves only the chunks that a new connection has to hear; returns the seconds that it never will. */
  prepareReplay(): number {
    while (this.#chunks[0] && this.startSec + secondsOf(this.#chunks[0]) <= this.#writtenUntilSec)
      this.#drop()
    return this.#skipUntil(this.startSec)
  }

  /** The meeting is over; returns the seconds at its end that no connection heard. */
  skipRest(): number {
    return this.#skipUntil(this.#arrivedBytes / BYTES_PER_SECOND)
  }

  #skipUntil(sec: number): number {
    const skipped = Math.max(0, sec - Math.max(this.#acknowledgeUntilSec, this.#skippedUntilSec))
    this.#skippedUntilSec = sec
    this.#skippedSec += skipped
    return skipped
  }

  #drop(): void {
    this.#keptBytes -= this.#chunks.shift()?.length ?? 0
  }
}

function secondsOf(chunk: Uint8Array): number {
  return chunk.length / BYTES_PER_SECOND
}
