import { once } from 'node:events'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { root } from '../../basics/build.ts'

const THREAD = join(root, 'main', 'speakers', 'batch', 'mp3-thread.ts')
/** Copying more at once would hold up the main loop. */
const PIECE_SAMPLES = 2 ** 19

/** One channel at a constant bitrate, encoded in a thread of its own. */
export async function encodeMp3(
  samples: Float32Array,
  sampleRate: number,
  kbps: number,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  const worker = new Worker(THREAD, { workerData: { sampleRate, kbps } })
  const encode = async (piece: Float32Array<ArrayBuffer> | null): Promise<Uint8Array> => {
    worker.postMessage(piece, piece ? [piece.buffer] : [])
    return (await once(worker, 'message', { signal }))[0]
  }
  try {
    const pieces: Uint8Array[] = []
    for (let at = 0; at < samples.length; at += PIECE_SAMPLES) {
      pieces.push(await encode(samples.slice(at, at + PIECE_SAMPLES)))
    }
    return Buffer.concat([...pieces, await encode(null)])
  } finally {
    await worker.terminate()
  }
}
