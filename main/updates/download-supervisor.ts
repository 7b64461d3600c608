import { sleep } from '../../common/timers.ts'
import { messageOf } from '../../common/values.ts'
import { NotInstallableError } from '../../platform/updates/auto-updater.ts'

const DOWNLOAD_SUPERVISOR_DEFAULTS = {
  stallMs: 45_000,
  pollMs: 2000,
  maxAttempts: 3,
  backoffMs: [5000, 15_000],
}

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

  constructor(stallMs: number) {
    super(`Update download stalled: no data received for ${Math.round(stallMs / 1000)} s`)
  }
}

function downloadPercent(transferred: number, total: number | null): number | null {
  return total && Number.isFinite(total) && total > 0
    ? Math.min(100, Math.max(0, (transferred / total) * 100))
    : null
}

/** Runs a download, cancels an attempt that stops growing, and tries again with back-off. */
export class DownloadSupervisor {
  readonly #startAttempt: StartAttempt
  readonly #onEvent: (event: SupervisorEvent) => void
  readonly #options: typeof DOWNLOAD_SUPERVISOR_DEFAULTS

  constructor(
    startAttempt: StartAttempt,
    onEvent: (event: SupervisorEvent) => void,
    options = DOWNLOAD_SUPERVISOR_DEFAULTS,
  ) {
    this.#startAttempt = startAttempt
    this.#onEvent = onEvent
    this.#options = options
  }

  async run(): Promise<'completed' | 'failed'> {
    const { maxAttempts, backoffMs } = this.#options
    for (let attempt = 1; ; attempt++) {
      try {
        await this.#attempt(attempt)
        return 'completed'
      } catch (error) {
        if (attempt >= maxAttempts || error instanceof NotInstallableError) {
          this.#onEvent({ type: 'failed', message: messageOf(error), attempts: attempt })
          return 'failed'
        }
      }
      const delayMs = backoffMs[attempt - 1] ?? backoffMs.at(-1) ?? 0
      this.#onEvent({ type: 'retrying', attempt: attempt + 1, maxAttempts, delayMs })
      await sleep(delayMs)
    }
  }

  async #attempt(attempt: number): Promise<void> {
    const { stallMs, pollMs, maxAttempts } = this.#options
    const cancel = new AbortController()
    let growth = { bytes: 0, at: Date.now(), percent: null as number | null }
    const poll = setInterval(() => {
      // a complete file is being checked and unpacked, however long that takes
      if (growth.percent === 100 || Date.now() - growth.at < stallMs) return
      clearInterval(poll)
      this.#onEvent({ type: 'stalled', attempt, maxAttempts, willRetry: attempt < maxAttempts })
      cancel.abort(new StallError(stallMs))
    }, pollMs)
    try {
      await this.#startAttempt(attempt, cancel.signal, (transferred, total) => {
        if (transferred <= growth.bytes) return
        growth = { bytes: transferred, at: Date.now(), percent: downloadPercent(transferred, total) }
        this.#onEvent({ type: 'progress', transferred, total, percent: growth.percent })
      })
    } catch (error) {
      throw cancel.signal.reason ?? error
    } finally {
      clearInterval(poll)
    }
  }
}
