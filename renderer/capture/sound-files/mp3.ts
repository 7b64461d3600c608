import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import { decodeSound, mixedToMono } from './decode.ts'
import type { Mp3Reply, Mp3Task } from './mp3.wasm-worker.ts'
import Mp3Worker from './mp3.wasm-worker.ts?worker'
import { WorkerThread } from './worker-thread.ts'

/** A minute: enough to keep the encoder busy, and little to copy. */
const PIECE_SAMPLES = 60 * SAMPLE_RATE

/**
 * Makes one MP3 file of 16 kHz, one channel and 128 kbit/s, in a thread of its own. Awaiting each call keeps no more
 * than one stretch of sound in memory. Ends with `finish`, or with `close` when the file isn't wanted any more.
 */
export class StreamingMp3Encoder {
  readonly #thread = new WorkerThread<Mp3Task, Mp3Reply>(new Mp3Worker())

  async feed(samples: Float32Array): Promise<void> {
    for (let from = 0; from < samples.length; from += PIECE_SAMPLES) {
      const piece = samples.slice(from, from + PIECE_SAMPLES)
      await this.#thread.ask({ samples: piece }, [piece.buffer])
    }
  }

  async feedSilence(seconds: number): Promise<void> {
    for (let left = Math.floor(seconds * SAMPLE_RATE); left > 0; left -= PIECE_SAMPLES)
      await this.feed(new Float32Array(Math.min(left, PIECE_SAMPLES)))
  }

  async finish(): Promise<Uint8Array<ArrayBuffer>> {
    try {
      const { file } = await this.#thread.ask('finish')
      return file ?? new Uint8Array()
    } finally {
      this.close()
    }
  }

  close(): void {
    this.#thread.close('The encoder was closed.')
  }
}

/** A whole recording of any format that the browser plays; fails when it can't be decoded. */
export async function encodeBlobToMp3(blob: Blob): Promise<Uint8Array<ArrayBuffer>> {
  const samples = await mixedToMono(await decodeSound(await blob.arrayBuffer()))
  const encoder = new StreamingMp3Encoder()
  try {
    await encoder.feed(samples)
    return await encoder.finish()
  } finally {
    encoder.close()
  }
}
