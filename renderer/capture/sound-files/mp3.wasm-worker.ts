/*
 * Turns samples into one MP3 file, a message at a time. Each message with samples goes through one
 * shared encoder, and the bytes it gives gather here until "finish" joins them in the order they
 * came. The encoder carries state from piece to piece, so "finish" has to come last. An error goes
 * back as `failed`, so the asker still gets its answer.
 */
import { createEncoder } from 'wasm-media-encoders'
import lameAddress from 'wasm-media-encoders/wasm/mp3?url'
import { joinBytes } from '../../../common/bytes.ts'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import { joinMp3 } from '../info-frame.ts'

/** Each is answered, "finish" with the file. */
export type Mp3Task = { samples: Float32Array<ArrayBuffer> } | 'finish'

export interface Mp3Reply {
  file?: Uint8Array<ArrayBuffer>
  failed?: string
}

const lame = createEncoder('audio/mpeg', lameAddress).then(encoder => {
  encoder.configure({ channels: 1, sampleRate: SAMPLE_RATE, outputSampleRate: SAMPLE_RATE, bitrate: 128 })
  return encoder
})
/** A live meeting comes in thousands of pieces, each of which would cost memory beside its bytes. */
const JOINED_AT_ONCE = 50
const joined: Uint8Array[] = []
let pieces: Uint8Array[] = []

addEventListener('message', async ({ data }: MessageEvent<Mp3Task>) => {
  try {
    const file = await run(data)
    postMessage({ file } satisfies Mp3Reply, { transfer: file ? [file.buffer] : [] })
  } catch (error) {
    postMessage({ failed: String(error) } satisfies Mp3Reply)
  }
})

async function run(task: Mp3Task): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const encoder = await lame
  if (task === 'finish') return joinMp3([...joined, ...pieces, encoder.finalize()])
  // The encoder returns a view of its own memory, which its next call overwrites, hence the copy.
  pieces.push(encoder.encode([task.samples]).slice())
  if (pieces.length < JOINED_AT_ONCE) return
  // After 120 pieces there are two joined blocks and 20 loose pieces.
  joined.push(joinBytes(pieces))
  pieces = []
}
