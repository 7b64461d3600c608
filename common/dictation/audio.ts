import { toPcm16 } from '../sound/pcm.ts'

// Dictation audio is 16-bit little-endian mono PCM everywhere.

export const DICTATION_SAMPLE_RATE = 16_000
const DICTATION_FRAME_SAMPLES = 320
export const FRAME_MS = 20
export const BYTES_PER_SECOND = 32_000
/** Less than two seconds isn't worth keeping after a cancel or a crash. */
export const KEEP_AUDIO_MIN_BYTES = 64_000

export interface CaptureFrame {
  type: 'frame'
  pcm: Uint8Array
  rms: number
  /** When the frame's last sample was captured, by the wall clock. */
  at: number
}

export function speechSeconds(bytes: number): number {
  return Math.round((bytes / BYTES_PER_SECOND) * 1000) / 1000
}

const clamp = (sample: number) => Math.max(-1, Math.min(1, sample))

export function floatToInt16(samples: ArrayLike<number>): Int16Array {
  return Int16Array.from(samples, toPcm16)
}

function frameRms(samples: Float32Array): number {
  if (samples.length === 0) return 0
  return Math.sqrt(samples.reduce((sum, sample) => sum + clamp(sample) ** 2, 0) / samples.length)
}

/** Cuts sound that arrives in blocks of any size into frames. */
export class FrameCutter {
  readonly #samples = new Float32Array(DICTATION_FRAME_SAMPLES)
  #filled = 0

  /** `now` is the time of the block's last sample. */
  push(block: Float32Array, now: number): CaptureFrame[] {
    const frames: CaptureFrame[] = []
    block.forEach((sample, index) => {
      this.#samples[this.#filled++] = sample
      if (this.#filled < DICTATION_FRAME_SAMPLES) return
      this.#filled = 0
      frames.push({
        type: 'frame',
        pcm: new Uint8Array(floatToInt16(this.#samples).buffer),
        rms: frameRms(this.#samples),
        at: now - ((block.length - 1 - index) / DICTATION_SAMPLE_RATE) * 1000,
      })
    })
    return frames
  }
}
