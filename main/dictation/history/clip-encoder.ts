import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

/** PCM to MP3 on a thread of its own: a long dictation takes seconds. */
export async function encodeDictationClip(pcm: Uint8Array): Promise<Uint8Array> {
  const worker = new Worker(new URL('./clip-worker.ts', import.meta.url), { workerData: pcm })
  const [mp3] = await once(worker, 'message')
  return mp3
}
