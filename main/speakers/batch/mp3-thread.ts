import { parentPort, workerData } from 'node:worker_threads'
import { createMp3Encoder } from 'wasm-media-encoders'

// Answers each piece of samples with its MP3 bytes, and null with the end of the file.

const { sampleRate, kbps } = workerData
const encoder = await createMp3Encoder()
encoder.configure({ channels: 1, sampleRate, outputSampleRate: sampleRate, bitrate: kbps })

parentPort?.on('message', (samples: Float32Array | null) => {
  const clamped = samples?.map(sample => Math.max(-1, Math.min(1, sample || 0)))
  // the encoder reuses its buffer
  parentPort?.postMessage((clamped ? encoder.encode([clamped]) : encoder.finalize()).slice())
})
