import { messageOf } from '../common/values.ts'

/** A step that hangs must not keep the application from ending for ever. */
const STEP_LIMIT_MS = 10_000

/** What must happen before the process ends: one step after the other, in the order they were added. */
export class QuitSteps {
  readonly #steps: Array<() => unknown> = []
  #running: Promise<void> | null = null

  get isQuitting(): boolean {
    return this.#running !== null
  }

  add(step: () => unknown): void {
    this.#steps.push(step)
  }

  /** Safe to call again: every caller waits for the one run. */
  run(): Promise<void> {
    this.#running ??= this.#runAll()
    return this.#running
  }

  async #runAll(): Promise<void> {
    for (const step of this.#steps) {
      let limit: NodeJS.Timeout | undefined
      const tooLong = new Promise<void>((_, reject) => {
        limit = setTimeout(() => reject(new Error('it took too long')), STEP_LIMIT_MS)
      })
      try {
        await Promise.race([Promise.resolve().then(step), tooLong])
      } catch (error) {
        console.warn('[Quit] a last step failed:', messageOf(error))
      }
      clearTimeout(limit)
    }
  }
}
