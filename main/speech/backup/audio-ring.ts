import { BYTES_PER_SECOND } from '../pcm.ts'

const STEREO_BYTES_PER_SECOND = 2 * BYTES_PER_SECOND
const RING_BYTES = 30 * STEREO_BYTES_PER_SECOND

/** The meeting's last 30 seconds in stereo, on the same clock as the main engine's. */
export class AudioRing {
  readonly #batches: Uint8Array[] = []
  #keptBytes = 0
  #deliveredBytes = 0

  get deliveredSec(): number {
    return this.#deliveredBytes / STEREO_BYTES_PER_SECOND
  }

  add(batch: Uint8Array): void {
    this.#batches.push(batch)
    this.#keptBytes += batch.length
    this.#deliveredBytes += batch.length
    while (this.#keptBytes - this.#batches[0]!.length >= RING_BYTES)
      this.#keptBytes -= this.#batches.shift()!.length
  }

  /** The batches that end after `sec`, and when the first of them begins. */
  since(sec: number): { batches: Uint8Array[]; startSec: number } {
    let start = this.#deliveredBytes
    let index = this.#batches.length
    while (index > 0 && start / STEREO_BYTES_PER_SECOND > sec) start -= this.#batches[--index]!.length
    return { batches: this.#batches.slice(index), startSec: start / STEREO_BYTES_PER_SECOND }
  }
}
