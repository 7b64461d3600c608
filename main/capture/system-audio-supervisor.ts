const MAX_RESTARTS = 5
const WINDOW_MS = 60_000
const RESTART_DELAY_MS = 500
/** What hinders it may end before the meeting does. */
const LATER_MS = 10_000

/** Starts a capture again that ended by itself; when it keeps ending, the user is told and it is tried less often. */
export class SystemAudioSupervisor {
  readonly #restart: () => Promise<void>
  readonly #giveUp: () => void
  #count = 0
  #windowStart = 0
  #timer: NodeJS.Timeout | undefined

  constructor(restart: () => Promise<void>, giveUp: () => void) {
    this.#restart = restart
    this.#giveUp = giveUp
  }

  /** Forgets earlier restarts, a waiting one included. */
  reset(): void {
    clearTimeout(this.#timer)
    this.#count = 0
    this.#windowStart = Date.now()
  }

  report(reason: string): void {
    const now = Date.now()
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
    clearTimeout(this.#timer)
    const again = () => this.#restart().catch(() => this.report('respawn-failed'))
    this.#timer = setTimeout(again, isHopeless ? LATER_MS : RESTART_DELAY_MS)
  }
}
