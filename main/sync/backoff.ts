interface BackoffOptions {
  baseMs?: number
  maxMs?: number
  /** Spreads the retries of many devices; without it the delays are exact. */
  random?: () => number
}

export function backoffDelay(
  failures: number,
  { baseMs = 25_000, maxMs = 600_000, random }: BackoffOptions = {},
): number {
  const doublings = Math.max(0, Math.floor(failures))
  if (doublings === 0) return baseMs
  const jitter = random ? 0.8 + 0.2 * Math.min(1, Math.max(0, random())) : 1
  return Math.max(baseMs, Math.round(Math.min(baseMs * 2 ** doublings, maxMs) * jitter))
}

/**
 * Holds automatic attempts back after failures. What the user does runs anyway; failing before the pause is over tells
 * nothing new and doesn't prolong it.
 */
export class Backoff {
  failures = 0
  nextAttemptAt = 0
  readonly #options: BackoffOptions

  constructor(options: BackoffOptions = {}) {
    this.#options = options
  }

  canAttempt(): boolean {
    return Date.now() >= this.nextAttemptAt
  }

  /** Returns the delay. */
  recordFailure(): number {
    if (this.canAttempt()) this.nextAttemptAt = Date.now() + backoffDelay(++this.failures, this.#options)
    return this.nextAttemptAt - Date.now()
  }

  recordSuccess(): void {
    this.failures = 0
    this.nextAttemptAt = 0
  }
}
