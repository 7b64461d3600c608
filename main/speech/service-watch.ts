import { percentile } from './percentile.ts'

const STALL_MS = 8000
const LAG_MS = 15_000
const LAG_LASTS_MS = 5000
const NO_WORDS_MS = 60_000
const NO_WORDS_MAX_MS = 120_000

type Cause = 'stall' | 'lag' | 'noWords'

/**
 * Judges whether the speech service keeps up: a connection that took sound and went silent, fell far behind, or
 * hears speech without finding a word in it has to be replaced. One watch lasts for a meeting.
 */
export class ServiceWatch {
  #sentMs = 0
  #heardMs: number | null = null
  #awaitingSince: number | null = null
  #lagSince: number | null = null
  #voicedMs = 0
  #noWordsLimitMs = NO_WORDS_MS
  readonly #lags: number[] = []
  readonly #replaced: Record<Cause, number> = { stall: 0, lag: 0, noWords: 0 }

  newConnection(): void {
    this.#sentMs = 0
    this.#heardMs = null
    this.#awaitingSince = null
    this.#lagSince = null
    this.#voicedMs = 0
  }

  sent(ms: number, now: number): void {
    this.#sentMs += ms
    this.#awaitingSince ??= now
  }

  /** The sound that was just sent holds speech. */
  voiced(ms: number): void {
    this.#voicedMs += ms
  }

  /** The service answered; it says how much it has heard by now, or at least sent tokens. */
  answered(heardMs: number | undefined, hasTokens: boolean): void {
    const wentOn = heardMs === undefined ? hasTokens : heardMs > (this.#heardMs ?? -1)
    if (wentOn) this.#awaitingSince = null
    if (heardMs !== undefined) this.#heardMs = Math.max(heardMs, this.#heardMs ?? 0)
  }

  foundWord(): void {
    this.#voicedMs = 0
    this.#noWordsLimitMs = NO_WORDS_MS
  }

  /** To be asked once a second; returns what is wrong when the connection has to be replaced. */
  complaint(now: number): string | null {
    if (this.#heardMs !== null) {
      const lag = Math.max(0, this.#sentMs - this.#heardMs)
      this.#lags.push(lag)
      this.#lagSince = lag > LAG_MS ? (this.#lagSince ?? now) : null
      const lasted = now - (this.#lagSince ?? now)
      if (lasted >= LAG_LASTS_MS) {
        return this.#replace('lag', `${wholeSeconds(lag)}s behind for ${wholeSeconds(lasted)}s`)
      }
    }
    const silentFor = now - (this.#awaitingSince ?? now)
    if (silentFor >= STALL_MS) return this.#replace('stall', `no progress for ${wholeSeconds(silentFor)}s`)
    if (this.#voicedMs >= this.#noWordsLimitMs) {
      // perhaps it is only music: the next connection gets more time
      this.#noWordsLimitMs = Math.min(NO_WORDS_MAX_MS, 2 * this.#noWordsLimitMs)
      return this.#replace('noWords', `no words for ${wholeSeconds(this.#voicedMs)}s of speech`)
    }
    return null
  }

  /** How the service did in this meeting, for the log. */
  summary(): string {
    const at = (share: number) => percentile(this.#lags, share)
    const { stall, lag, noWords } = this.#replaced
    return (
      `live lag ms p50=${at(0.5)} p90=${at(0.9)} max=${at(1)} n=${this.#lags.length}; ` +
      `replaced stall=${stall} lag=${lag} no-words=${noWords}`
    )
  }

  #replace(cause: Cause, text: string): string {
    this.#replaced[cause] += 1
    return text
  }
}

function wholeSeconds(ms: number): number {
  return Math.floor(ms / 1000)
}
