import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import { withTimeout } from '../../../common/timers.ts'
import { LONG_MS } from '../save-plan.ts'
import { StreamingMp3Encoder } from './mp3.ts'

const FINISH_MS = 5000

/** Encodes a meeting while it is recorded, so that its file is there the moment it ends, however long it was. */
export class LiveMp3 {
  #encoder: StreamingMp3Encoder | null = new StreamingMp3Encoder()
  /** A second of sound: waking the encoder's thread for every batch costs more than encoding it. */
  readonly #gathered = new Float32Array(SAMPLE_RATE)
  #filled = 0
  #samples = 0

  /** Both lanes of a batch become one sound. */
  write(batch: Int16Array): void {
    for (let at = 0; at < batch.length; at += 2) {
      const sum = (batch[at] as number) + (batch[at + 1] as number)
      this.#gathered[this.#filled++] = Math.max(-1, Math.min(1, sum / 32_768))
      if (this.#filled === this.#gathered.length) this.#encode()
    }
  }

  #encode(): void {
    const sound = this.#gathered.subarray(0, this.#filled)
    this.#filled = 0
    this.#samples += sound.length
    // a recording of that length is saved in another way
    if (this.#samples > (LONG_MS / 1000) * SAMPLE_RATE) this.#close()
    this.#encoder?.feed(sound).catch(error => {
      console.warn('[Capture] encoding stopped:', error)
      this.#close()
    })
  }

  /** Null when there is no whole file. */
  async finish(): Promise<Uint8Array | null> {
    try {
      if (this.#filled > 0) this.#encode()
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
