/*
 * Keeps a download going through stalls and failures, and reports what happens as events. run
 * makes the attempts one after another, and #attempt watches each with a timer that aborts it when
 * the byte count stops growing. The abort only works if the started attempt rejects on its signal,
 * since the next one waits for that rejection. Failure comes back as a result and an event, not as
 * a rejection.
 */
import { sleep } from '../../common/timers.ts'
import { messageOf } from '../../common/values.ts'
import { NotInstallableError } from '../../platform/updates/auto-updater.ts'

const STALL_MS = 45_000
const POLL_MS = 2000
const MAX_ATTEMPTS = 3
/**
 * Indexed by the attempt that has just failed: 5 s after the first, 15 s after the second. The
 * third is the last, so it needs no entry.
 */
const BACKOFF_MS = [5000, 15_000]

export type SupervisorEvent =
  | { type: 'progress'; transferred: number; total: number | null; percent: number | null }
  | { type: 'stalled'; attempt: number; maxAttempts: number; willRetry: boolean }
  | { type: 'retrying'; attempt: number; maxAttempts: number; delayMs: number }
  | { type: 'failed'; message: string; attempts: number }

/** One try; it must reject when the signal aborts. */
export type StartAttempt = (
  attempt: number,
  signal: AbortSignal,
  reportProgress: (transferred: number, total: number | null) => void,
) => Promise<void>

class StallError extends Error {
  override readonly name = 'StallError'

  constructor() {
    super(`Update download stalled: no data received for ${STALL_MS / 1000} s`)
  }
}

/**
 * Null means that the total is missing or zero, so no share can be given. Otherwise 3 of 9 bytes
 * gives about 33.3, and a count beyond the total stays at 100.
 */
function downloadPercent(transferred: number, total: number | null): number | null {
  return total && Number.isFinite(total) && total > 0
    ? Math.min(100, Math.max(0, (transferred / total) * 100))
    : null
}

/** Runs a download, cancels an attempt that stops growing, and tries again with back-off. */
export class DownloadSupervisor {
  readonly #startAttempt: StartAttempt
  readonly #onEvent: (event: SupervisorEvent) => void

  constructor(startAttempt: StartAttempt, onEvent: (event: SupervisorEvent) => void) {
    this.#startAttempt = startAttempt
    this.#onEvent = onEvent
  }

  async run(): Promise<'completed' | 'failed'> {
    for (let attempt = 1; ; attempt++) {
      try {
        await this.#attempt(attempt)
        return 'completed'
      } catch (error) {
        // Another try can't help where the update is not installable, so that error ends the run
        // at once.
        if (attempt >= MAX_ATTEMPTS || error instanceof NotInstallableError) {
          this.#onEvent({ type: 'failed', message: messageOf(error), attempts: attempt })
          return 'failed'
        }
      }
      const delayMs = BACKOFF_MS[attempt - 1] ?? 0
      this.#onEvent({ type: 'retrying', attempt: attempt + 1, maxAttempts: MAX_ATTEMPTS, delayMs })
      await sleep(delayMs)
    }
  }

  async #attempt(attempt: number): Promise<void> {
    const cancel = new AbortController()
    let growth = { bytes: 0, at: Date.now(), percent: null as number | null }
    const poll = setInterval(() => {
      // a complete file is being checked and unpacked, however long that takes
      if (growth.percent === 100 || Date.now() - growth.at < STALL_MS) return
      // Stopped before the abort, so that a slow rejection can't bring a second 'stalled' event.
      clearInterval(poll)
      this.#onEvent({
        type: 'stalled',
        attempt,
        maxAttempts: MAX_ATTEMPTS,
        willRetry: attempt < MAX_ATTEMPTS,
      })
      cancel.abort(new StallError())
    }, POLL_MS)
    try {
      await this.#startAttempt(attempt, cancel.signal, (transferred, total) => {
        // Repeated or smaller counts are no growth and must not restart the stall clock.
        if (transferred <= growth.bytes) return
        growth = { bytes: transferred, at: Date.now(), percent: downloadPercent(transferred, total) }
        this.#onEvent({ type: 'progress', transferred, total, percent: growth.percent })
      })
    } catch (error) {
      // After a stall the signal's reason is the StallError, which says more than whatever the
      // cancelled download rejected with.
      throw cancel.signal.reason ?? error
    } finally {
      clearInterval(poll)
    }
  }
}
