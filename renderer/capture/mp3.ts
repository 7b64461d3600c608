import { SAMPLE_RATE } from '../../common/pcm.ts'
import { decodeSound } from './decode.ts'
import type { Mp3Reply, Mp3Task } from './mp3.wasm-worker.ts'
import Mp3Worker from './mp3.wasm-worker.ts?worker'

/** A minute: enough to keep the encoder busy, and little to copy. */
const PIECE_SAMPLES = 60 * SAMPLE_RATE

/**
 * Makes one MP3 file of 16 kHz, one channel and 128 kbit/s, in a thread of its own. Awaiting each call keeps no more
 * than one stretch of sound in memory. Ends with `finish`, or with `close` when the file isn't wanted any more.
 */
export class StreamingMp3Encoder {
  readonly #worker = new Mp3Worker()
  readonly #waiting: PromiseWithResolvers<Mp3Reply>[] = []
  #closed: Error | null = null

  constructor(sampleRate = SAMPLE_RATE) {
    this.#worker.onmessage = ({ data }: MessageEvent<Mp3Reply>) => {
      const waiting = this.#waiting.shift()
      if (data.failed === undefined) waiting?.resolve(data)
      else waiting?.reject(new Error(data.failed))
    }
    this.#worker.onerror = ({ message }) => this.close(message)
    // a failure comes back with every later call
    this.#ask({ task: 'begin', sampleRate }).catch(() => {})
  }

  async feed(samples: Float32Array): Promise<void> {
    await this.feedChannels([samples])
  }

  /** Several channels of the same length become one. */
  async feedChannels(channels: readonly Float32Array[]): Promise<void> {
    const length = channels[0]?.length ?? 0
    for (let from = 0; from < length; from += PIECE_SAMPLES) {
      const pieces = channels.map(channel => channel.slice(from, from + PIECE_SAMPLES))
      await this.#ask(
        { task: 'encode', channels: pieces },
        pieces.map(piece => piece.buffer),
      )
    }
  }

  async feedSilence(seconds: number): Promise<void> {
    for (let left = Math.floor(seconds * SAMPLE_RATE); left > 0; left -= PIECE_SAMPLES)
      await this.feed(new Float32Array(Math.min(left, PIECE_SAMPLES)))
  }

  async finish(): Promise<Uint8Array<ArrayBuffer>> {
    try {
      const { file } = await this.#ask({ task: 'finish' })
      return file ?? new Uint8Array()
    } finally {
      this.close()
    }
  }

  close(reason = 'The encoder was closed.'): void {
    this.#closed ??= new Error(reason)
    this.#worker.terminate()
    for (const { reject } of this.#waiting.splice(0)) reject(this.#closed)
  }

  #ask(task: Mp3Task, transfer: Transferable[] = []): Promise<Mp3Reply> {
    if (this.#closed) return Promise.reject(this.#closed)
    const result = Promise.withResolvers<Mp3Reply>()
    this.#waiting.push(result)
    this.#worker.postMessage(task, transfer)
    return result.promise
  }
}

/** A whole recording of any format that the browser plays; fails when it can't be decoded. */
export async function encodeBlobToMp3(
  blob: Blob,
  sampleRate = SAMPLE_RATE,
): Promise<Uint8Array<ArrayBuffer>> {
  const rate = Math.min(sampleRate, 44_100)
  const sound = await decodeSound(await blob.arrayBuffer(), rate)
  const channels = Array.from({ length: sound.numberOfChannels }, (_, i) => sound.getChannelData(i))
  const encoder = new StreamingMp3Encoder(rate)
  try {
    await encoder.feedChannels(channels)
    return await encoder.finish()
  } finally {
    encoder.close()
  }
}
