/**
 * Describes sound by the shape of its spectrum, frame by frame. Windows are first measured for
 * power, and only the loud ones go through the Fourier transform, the mel bands, a logarithm and a
 * cosine transform. The tables for this are computed once, on loading, and all assume 16 kHz.
 */
export const FRAME_MS = 20
export const DIMENSIONS = 30
/**
 * 320 samples are the 20 ms of `FRAME_MS`, and the two must change together. Windows of 400
 * overlap by 80.
 */
const HOP = 320
const WINDOW = 400
const FFT_SIZE = 512
const BANDS = 40
/** Frames this much below the loud ones are breath and room. */
const QUIET_DB = 30

export interface Frame {
  ms: number
  /** The shape of the spectrum without its loudness. */
  cepstrum: Float32Array
}

const mel = (hz: number) => 1127 * Math.log1p(hz / 700)
const hamming = Float64Array.from(
  { length: WINDOW },
  (_, i) => 0.54 - 0.46 * Math.cos((2 * Math.PI * i) / (WINDOW - 1)),
)
/** Where each bin lies among the triangular bands, whose centres are 1 to `BANDS`. */
const bandOfBin = Float64Array.from(
  { length: FFT_SIZE / 2 },
  (_, bin) => (mel((bin * 16_000) / FFT_SIZE) / mel(7000)) * (BANDS + 1),
)
/**
 * `k + 1` leaves out the constant row, which would measure loudness.
 */
const dct = Array.from({ length: DIMENSIONS }, (_, k) =>
  Float64Array.from({ length: BANDS }, (_, band) => Math.cos((Math.PI * (k + 1) * (band + 0.5)) / BANDS)),
)
const cosines = Float64Array.from({ length: FFT_SIZE }, (_, i) => Math.cos((2 * Math.PI * i) / FFT_SIZE))
/**
 * Nine bits read backwards: 1 becomes 256 and 3 becomes 384.
 */
const reversed = Uint16Array.from({ length: FFT_SIZE }, (_, i) =>
  Number.parseInt([...i.toString(2).padStart(Math.log2(FFT_SIZE), '0')].reverse().join(''), 2),
)

/** The loud frames of a recording at 16 kHz. */
export function loudFrames(samples: Int16Array): Frame[] {
  const powers: number[] = []
  // Strictly less, because `cepstrumAt` also reads the one sample after the window.
  for (let at = 0; at + WINDOW < samples.length; at += HOP) {
    let power = 0
    for (let i = at; i < at + WINDOW; i++) power += samples[i]! ** 2
    powers.push(power)
  }
  // The 95th percentile, so that a few bangs don't set the level.
  const loud = powers.toSorted((a, b) => a - b)[Math.floor(powers.length * 0.95)] ?? 0
  // 30 dB less is a thousandth of the power. Dropped frames leave gaps in `ms`, so times stay
  // those of the recording. Pure silence gives no frames, since 0 is not above 0.
  return powers.flatMap((power, i) =>
    power > loud * 10 ** (-QUIET_DB / 10)
      ? [{ ms: i * FRAME_MS, cepstrum: cepstrumAt(samples, i * HOP) }]
      : [],
  )
}

/** Without what the microphone and the room do to all of them. */
export function normalised(frames: readonly Frame[]): Frame[] {
  const mean = new Float64Array(DIMENSIONS)
  const scale = new Float64Array(DIMENSIONS)
  for (let k = 0; k < DIMENSIONS; k++) {
    mean[k] = frames.reduce((sum, { cepstrum }) => sum + cepstrum[k]!, 0) / frames.length
    const variance =
      frames.reduce((sum, { cepstrum }) => sum + (cepstrum[k]! - mean[k]!) ** 2, 0) / frames.length
    // A dimension that never varies is divided by 1, not by 0.
    scale[k] = Math.sqrt(variance) || 1
  }
  return frames.map(({ ms, cepstrum }) => ({
    ms,
    cepstrum: cepstrum.map((value, k) => (value - mean[k]!) / scale[k]!),
  }))
}

function cepstrumAt(samples: Int16Array, at: number): Float32Array {
  const re = new Float64Array(FFT_SIZE)
  const im = new Float64Array(FFT_SIZE)
  // Differences between neighbouring samples lift the high tones. The remaining 112 places stay
  // zero.
  for (let i = 0; i < WINDOW; i++)
    re[reversed[i]!] = (samples[at + i + 1]! - 0.97 * samples[at + i]!) * hamming[i]!
  butterflies(re, im)
  const bands = new Float64Array(BANDS + 3)
  // A bin at 3.25 gives three quarters of its power to band 3 and a quarter to band 4. What falls
  // into slots 0 and 41 is cut off below.
  for (let bin = 1; bandOfBin[bin]! < BANDS + 1; bin++) {
    const lower = Math.floor(bandOfBin[bin]!)
    const share = bandOfBin[bin]! - lower
    const power = re[bin]! ** 2 + im[bin]! ** 2
    bands[lower]! += power * (1 - share)
    bands[lower + 1]! += power * share
  }
  // `log1p` keeps an empty band at 0 instead of minus infinity.
  const levels = bands.subarray(1, BANDS + 1).map(Math.log1p)
  return Float32Array.from(dct, row => dot(row, levels))
}

/** The Fourier transform, in place, of values in bit-reversed order. */
function butterflies(re: Float64Array, im: Float64Array): void {
  for (let half = 1; half < FFT_SIZE; half *= 2) {
    for (let k = 0; k < half; k++) {
      const angle = (k * FFT_SIZE) / (2 * half)
      const cos = cosines[angle]!
      // A quarter turn further, the cosine is the negative sine, as the forward transform needs
      // it.
      const sin = cosines[angle + FFT_SIZE / 4]!
      for (let a = k, b = k + half; a < FFT_SIZE; a += 2 * half, b += 2 * half) {
        const x = re[b]! * cos - im[b]! * sin
        const y = re[b]! * sin + im[b]! * cos
        // `b` is written first, while `a` still holds its old value.
        re[b] = re[a]! - x
        im[b] = im[a]! - y
        re[a]! += x
        im[a]! += y
      }
    }
  }
}

function dot(a: Float64Array, b: Float64Array): number {
  let sum = 0
  for (let i = 0; i < a.length; i++) sum += a[i]! * b[i]!
  return sum
}
