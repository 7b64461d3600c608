import { BYTES_PER_MS } from '../recognition.ts'

// Who speaks is told from the pitch of each stretch between two pauses. That keeps a woman and a man apart, and
// mostly a high and a low voice of one kind; two people of the same pitch count as one.

/** From one stretch to the next, a voice moves less than this around its middle. */
const SAME_VOICE_SEMITONES = 4.5
/** Measured pitches, about 30 a second of voice: with fewer nobody is told apart… */
const ENOUGH = 6
/** …and with fewer nobody new is introduced. */
const ENOUGH_FOR_SOMEBODY_NEW = 20
const KEPT_MS = 15_000

// pitch is measured on the mean of every four samples, in windows of 40 ms, between 70 and 350 Hz
const STEP = 4
const RATE = 4000
const WINDOW = 160
const LONGEST = Math.floor(RATE / 70)
const SHORTEST = Math.floor(RATE / 350)

export class Voices {
  /** In semitones, the first who spoke first. */
  readonly #known: { pitch: number; stretches: number }[] = []
  #pitches: { ms: number; pitch: number }[] = []
  #last = 0

  feed(sound: Buffer, startMs: number): void {
    for (const { ms, pitch } of pitchesOf(sound)) this.#pitches.push({ ms: startMs + ms, pitch })
    const tooOld = this.#pitches.findIndex(({ ms }) => ms >= startMs - KEPT_MS)
    if (tooOld > 100) this.#pitches.splice(0, tooOld)
  }

  /** Who spoke then, from 0. Only what is `final` teaches a voice. */
  speakerOf(startMs: number, endMs: number, final: boolean): number {
    const pitches = this.#pitches.filter(({ ms }) => ms >= startMs && ms < endMs).map(({ pitch }) => pitch)
    if (pitches.length < ENOUGH) return this.#last
    const pitch = pitches.sort((a, b) => a - b)[pitches.length >> 1]!
    const distances = this.#known.map(voice => Math.abs(voice.pitch - pitch))
    const nearest = distances.indexOf(Math.min(...distances))
    const isNew =
      nearest < 0 || (distances[nearest]! > SAME_VOICE_SEMITONES && pitches.length >= ENOUGH_FOR_SOMEBODY_NEW)
    const speaker = isNew ? this.#known.length : nearest
    if (final) {
      if (isNew) this.#known.push({ pitch, stretches: 0 })
      const voice = this.#known[speaker]!
      voice.stretches = Math.min(voice.stretches + 1, 20)
      voice.pitch += (pitch - voice.pitch) / voice.stretches
      this.#last = speaker
    }
    return speaker
  }
}

/** Where the sound has a pitch, in semitones. */
function pitchesOf(sound: Buffer): { ms: number; pitch: number }[] {
  const samples = new Float32Array(Math.floor(sound.length / 2 / STEP))
  for (let i = 0; i < samples.length; i++) {
    for (let j = 0; j < STEP; j++) samples[i]! += sound.readInt16LE((i * STEP + j) * 2) / STEP
  }
  const found = []
  for (let at = 0; at + WINDOW + LONGEST <= samples.length; at += WINDOW / 2) {
    const period = periodAt(samples, at)
    if (period) found.push({ ms: (at * STEP * 2) / BYTES_PER_MS, pitch: 12 * Math.log2(RATE / period) })
  }
  return found
}

/** The shift by which the sound is most like itself, or null when it is like itself nowhere. */
function periodAt(samples: Float32Array, at: number): number | null {
  const likeness: number[] = []
  let best = 0
  for (let shift = SHORTEST; shift <= LONGEST; shift++) {
    let product = 0
    let here = 1e4
    let there = 1e4
    for (let i = at; i < at + WINDOW; i++) {
      const a = samples[i]!
      const b = samples[i + shift]!
      product += a * b
      here += a * a
      there += b * b
    }
    const value = product / Math.sqrt(here * there)
    likeness.push(value)
    if (value > best) best = value
  }
  if (best < 0.75) return null
  // twice and three times the period fit as well: the first good peak counts
  const first = likeness.findIndex(
    (value, i) => value > best * 0.9 && value >= (likeness[i + 1] ?? 0) && value >= (likeness[i - 1] ?? 0),
  )
  return SHORTEST + first
}
