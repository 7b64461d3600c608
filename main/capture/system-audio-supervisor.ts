const MAX_RESTARTS = 5
const WINDOW_MS = 60_000
const RESTART_DELAY_MS = 500

export interface Timers {
  now: () => number
  /** Runs `work` later, unless the function that it answers is called before. */
  after: (ms: number, work: () => void) => () => void
}

export const systemTimers: Timers = {
  now: () => Date.now(),
  after: (ms, work) => {
    const timer = setTimeout(work, ms)
    return () => clearTimeout(timer)
  },
}

/** Starts a capture again that ended by itself, and gives up on one that keeps ending. */
export class SystemAudioSupervisor {
  readonly #timers: Timers
  readonly #restart: () => Promise<void>
  readonly #giveUp: () => void
  #count = 0
  #windowStart = 0
  #cancelRestart = () => {}

  constructor(timers: Timers, restart: () => Promise<void>, giveUp: () => void) {
    this.#timers = timers
    this.#restart = restart
    this.#giveUp = giveUp
  }

  /** Forgets earlier restarts, a waiting one included. */
  reset(): void {
    this.#cancelRestart()
    this.#count = 0
    this.#windowStart = this.#timers.now()
  }

  report(reason: string): void {
    const now = this.#timers.now()
    if (now - this.#windowStart > WINDOW_MS) {
      this.#windowStart = now
      this.#count = 0
    }
    if (this.#count === MAX_RESTARTS) {
      console.error(`[SystemAudio] restart cap (${MAX_RESTARTS}/60s) reached — giving up`)
      this.#giveUp()
      return
    }
    this.#count++
    console.warn(`[SystemAudio] restart ${this.#count}/${MAX_RESTARTS}: ${reason}`)
    this.#cancelRestart()
    this.#cancelRestart = this.#timers.after(RESTART_DELAY_MS, () => {
      this.#restart().catch(() => this.report('respawn-failed'))
    })
  }
}
