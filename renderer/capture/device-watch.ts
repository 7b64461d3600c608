/** Several events come with one plug. */
const SETTLED_MS = 800
/** Some systems tell nothing. */
const POLL_MS = 4000

/** Calls `check` when sound devices may have come or gone, never twice at once. */
export class DeviceWatch {
  readonly #check: () => Promise<void>
  #isChecking = false
  #soon: ReturnType<typeof setTimeout> | undefined
  #poll: ReturnType<typeof setInterval> | undefined

  constructor(check: () => Promise<void>) {
    this.#check = check
  }

  start(): void {
    navigator.mediaDevices.addEventListener('devicechange', this.soon)
    this.#poll = setInterval(this.#run, POLL_MS)
  }

  stop(): void {
    navigator.mediaDevices.removeEventListener('devicechange', this.soon)
    clearInterval(this.#poll)
    clearTimeout(this.#soon)
  }

  soon = (): void => {
    clearTimeout(this.#soon)
    this.#soon = setTimeout(this.#run, SETTLED_MS)
  }

  #run = async (): Promise<void> => {
    if (this.#isChecking) return
    this.#isChecking = true
    await this.#check().catch(error => console.warn('[Capture] devices could not be checked:', error))
    this.#isChecking = false
  }
}
