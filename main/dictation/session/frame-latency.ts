/*
 * Gathers the timing of each audio frame and condenses it into one line for the log. Frames must
 * be added in order of arrival, since the delay of each is measured against the first frame and
 * the number before it.
 */
import { FRAME_MS } from '../../../common/dictation/audio.ts'

interface FrameTimes {
  at: number
  recvAt: number
  /** How late the page's capture callback ran. */
  late?: number
}

/** How the frames of one dictation travelled, for the log. */
export class FrameLatencyStats {
  first: FrameTimes | undefined
  last: FrameTimes | undefined
  readonly #hops: number[] = []
  #behind = { max: 0, last: 0 }
  #late = { min: Infinity, max: -Infinity }
  #afterStop = 0
  #lateSpeech = 0

  get frames(): number {
    return this.#hops.length
  }

  add(frame: FrameTimes, keyUpAt: number | null = null): void {
    const { at, recvAt, late } = frame
    this.first ??= frame
    this.last = frame
    // The hop is pushed further down, so the count excludes this frame. A third frame captured 30
    // ms after first.at + 2 * FRAME_MS is 30 behind.
    const behind = at - this.first.at - this.frames * FRAME_MS
    this.#behind = { max: Math.max(this.#behind.max, behind), last: behind }
    this.#hops.push(Math.max(0, recvAt - at))
    if (late !== undefined)
      this.#late = { min: Math.min(this.#late.min, late), max: Math.max(this.#late.max, late) }
    // With a release at 5000, a frame captured at 4990 and received at 5020 raises both counters;
    // one captured at 5010 raises only the first.
    if (keyUpAt === null || recvAt <= keyUpAt) return
    this.#afterStop++
    if (at <= keyUpAt) this.#lateSpeech++
  }

  summary(): string {
    const { round } = Math
    const hops = this.#hops.toSorted((a, b) => a - b)
    // Nearest rank: with four hops, p50 is the second smallest. Without frames it is 0.
    const hop = (percent: number) =>
      round(hops[Math.max(0, Math.ceil((percent / 100) * hops.length) - 1)] ?? 0)
    const span = (time: 'at' | 'recvAt') => round((this.last?.[time] ?? 0) - (this.first?.[time] ?? 0))
    // The spread between the least and the most late callback. Without values it is -Infinity,
    // which is logged as "none".
    const late = this.#late.max - this.#late.min
    return [
      `audioMs=${this.frames * FRAME_MS} capturedOverMs=${span('at')} arrivedOverMs=${span('recvAt')}`,
      `hopMs p50=${hop(50)} p95=${hop(95)} max=${hop(100)}`,
      `behindMs max=${round(this.#behind.max)} last=${round(this.#behind.last)}`,
      `callbackLateMs=${Number.isFinite(late) ? round(late) : 'none'}`,
      `afterStop=${this.#afterStop} lateSpeech=${this.#lateSpeech}`,
    ].join(' ')
  }
}
