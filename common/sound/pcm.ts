/** Of all sound that is recorded, transcribed or compared. */
export const SAMPLE_RATE = 16_000

/** Sound as 16-bit samples. What lies outside of -1 to 1 is clamped, and what is no number is silence. */
export function toPcm16(sample: number): number {
  const clamped = Math.max(-1, Math.min(1, sample || 0))
  return (clamped * (clamped < 0 ? 32_768 : 32_767)) | 0
}

/** Microphone and system audio interleaved frame by frame: signed 16-bit little-endian samples at 16 kHz. */
export type AudioBatch = Uint8Array
