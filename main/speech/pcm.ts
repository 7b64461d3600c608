import { SAMPLE_RATE } from '../../common/sound/pcm.ts'

/** Of one lane, 16 bits a sample. */
export const BYTES_PER_SECOND = SAMPLE_RATE * 2

/** −45 dBFS: somebody speaks, or something is loud enough to be speech. */
const VOICED_RMS = 32_768 * 10 ** (-45 / 20)

interface MonoChunk {
  /** Little-endian 16-bit samples. */
  bytes: Uint8Array
  voiced: boolean
}

/** Microphone and system sound, interleaved, become the one lane that the speech service hears. */
export function downmixToMono(batch: Uint8Array): MonoChunk {
  const stereo = new DataView(batch.buffer, batch.byteOffset, batch.byteLength)
  const frames = Math.floor(batch.byteLength / 4)
  const bytes = new Uint8Array(frames * 2)
  const mono = new DataView(bytes.buffer)
  let squares = 0
  for (let i = 0; i < frames; i++) {
    // halves go up
    const sample = (stereo.getInt16(i * 4, true) + stereo.getInt16(i * 4 + 2, true) + 1) >> 1
    mono.setInt16(i * 2, sample, true)
    squares += sample * sample
  }
  return { bytes, voiced: squares >= VOICED_RMS ** 2 * frames && frames > 0 }
}
