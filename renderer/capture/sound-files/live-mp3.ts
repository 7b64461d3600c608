import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import { withTimeout } from '../../../common/timers.ts'
import { LONG_MS } from '../save-plan.ts'
import { StreamingMp3Encoder } from './mp3.ts'

const FINISH_MS = 5000

/** Encodes a meeting while it is recorded, so that its file is there the moment it ends, however long it was. */
export class LiveMp3 {
  #encoder: StreamingMp3Encoder | null = new StreamingMp3Encoder()
  #samples = 0

  /** Both lanes of a batch become one sound. */
  write(batch: Int16Array): void {
    const mixed = Float32Array.from({ length: batch.length >> 1 }, (_, i) => {
      const sum = (batch[2 * i] as number) + (batch[2 * i + 1] as number)
      return Math.max(-1, Math.min(1, sum / 32_768))
    })
    this.#samples += mixed.length
    // a recording of that length is saved in another way
    if (this.#samples > (LONG_MS / 1000) * SAMPLE_RATE) this.#close()
    this.#encoder?.feed(mixed).catch(error => {
      console.warn('[Capture] encoding stopped:', error)
      this.#close()
    })
  }

  /** Null when there is no whole file. */
  async finish(): Promise<Uint8Array | null> {
    try {
      if (!this.#encoder || this.#samples === 0) return null
      return await withTimeout(FINISH_MS, this.#encoder.finish(), 'the encoder did not answer')
    } catch (error) {
      console.warn('[Capture] encoding did not finish:', error)
      return null
    } finally {
      this.#close()
    }
  }

  #close(): void {
    this.#encoder?.close()
    this.#encoder = null
  }
}
