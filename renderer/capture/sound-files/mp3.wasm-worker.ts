import { createEncoder } from 'wasm-media-encoders'
import lameAddress from 'wasm-media-encoders/wasm/mp3?url'
import { joinBytes } from '../../../common/bytes.ts'
import { joinMp3 } from '../info-frame.ts'

/** In this order; each is answered, the last one with the finished file. */
export type Mp3Task =
  | { task: 'begin'; sampleRate: number }
  /** All channels of one stretch; they are mixed. */
  | { task: 'encode'; channels: Float32Array<ArrayBuffer>[] }
  | { task: 'finish' }

export interface Mp3Reply {
  file?: Uint8Array<ArrayBuffer>
  failed?: string
}

const lame = createEncoder('audio/mpeg', lameAddress)
/** A live meeting comes in thousands of pieces, each of which would cost memory beside its bytes. */
const JOINED_AT_ONCE = 50
const joined: Uint8Array[] = []
let pieces: Uint8Array[] = []
let sampleRate = 0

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
  if (task.task === 'begin') {
    sampleRate = task.sampleRate
    encoder.configure({ channels: 1, sampleRate, outputSampleRate: sampleRate as 16_000, bitrate: 128 })
  } else if (task.task === 'encode') {
    pieces.push(encoder.encode([mix(task.channels)]).slice())
    if (pieces.length < JOINED_AT_ONCE) return
    joined.push(joinBytes(pieces))
    pieces = []
  } else return joinMp3([...joined, ...pieces, encoder.finalize()], sampleRate)
}

function mix([first, ...others]: Float32Array[]): Float32Array {
  const mixed = first ?? new Float32Array(0)
  if (others.length === 0) return mixed
  const share = 1 / (others.length + 1)
  for (let i = 0; i < mixed.length; i++) {
    let sum = mixed[i] as number
    for (const channel of others) sum += channel[i] as number
    mixed[i] = sum * share
  }
  return mixed
}
