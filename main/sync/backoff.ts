const BASE_MS = 25_000
const MAX_MS = 600_000

/** `random` spreads the retries of many devices; without it the delays are exact. */
export function backoffDelay(failures: number, baseMs = BASE_MS, random = () => 1): number {
  const delay = Math.min(baseMs * 2 ** failures, MAX_MS)
  return Math.max(baseMs, Math.round(delay * (0.8 + 0.2 * random())))
}

/** Holds automatic attempts back after failures. What the user asks for runs anyway, and counts too. */
export class Backoff {
  failures = 0
  nextAttemptAt = 0
  readonly #random: (() => number) | undefined

  constructor(random?: () => number) {
    this.#random = random
  }

  canAttempt(): boolean {
    return Date.now() >= this.nextAttemptAt
  }

  /** Returns the delay. */
  recordFailure(): number {
    const delay = backoffDelay(++this.failures, BASE_MS, this.#random)
    this.nextAttemptAt = Date.now() + delay
    return delay
  }

  recordSuccess(): void {
    this.failures = 0
    this.nextAttemptAt = 0
  }
}
