const MAX_RESTARTS = 5
const WINDOW_MS = 60_000
const RESTART_DELAY_MS = 500
/** What hinders it may end before the meeting does. */
const LATER_MS = 10_000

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

/** Starts a capture again that ended by itself; when it keeps ending, the user is told and it is tried less often. */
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
    this.#count++
    const isHopeless = this.#count > MAX_RESTARTS
    if (isHopeless) this.#windowStart = now
    else console.warn(`[SystemAudio] restart ${this.#count}/${MAX_RESTARTS}: ${reason}`)
    if (this.#count === MAX_RESTARTS + 1) {
      console.error(`[SystemAudio] restart cap (${MAX_RESTARTS}/60s) reached — giving up for now`)
      this.#giveUp()
    }
    this.#cancelRestart()
    this.#cancelRestart = this.#timers.after(isHopeless ? LATER_MS : RESTART_DELAY_MS, () => {
      this.#restart().catch(() => this.report('respawn-failed'))
    })
  }
}
