/*
 * Encodes one clip in a worker thread: the PCM arrives as the worker's data and the MP3 goes back
 * as a single message.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { createMp3Encoder } from 'wasm-media-encoders'
import { DICTATION_SAMPLE_RATE } from '../../../common/dictation/audio.ts'

const STEP = 1152

const pcm: Uint8Array = workerData
/**
 * An odd last byte is cut off, and the copy has its own buffer, so the 16-bit view begins at
 * offset 0.
 */
const samples = new Int16Array(pcm.slice(0, pcm.length - (pcm.length % 2)).buffer)
const encoder = await createMp3Encoder()
encoder.configure({
  channels: 1,
  sampleRate: DICTATION_SAMPLE_RATE,
  outputSampleRate: DICTATION_SAMPLE_RATE,
  bitrate: 32,
})

const pieces: Uint8Array[] = []
for (let at = 0; at < samples.length; at += STEP) {
  const block = Float32Array.from(samples.subarray(at, at + STEP), sample => sample / 32768)
  // the encoder reuses its output buffer
  pieces.push(encoder.encode([block]).slice())
}
// Finalizing gives out what the encoder still holds, so it comes after the last block.
parentPort?.postMessage(new Uint8Array(Buffer.concat([...pieces, encoder.finalize()])))
