import { withTimeout } from '../common/timers.ts'
import { messageOf } from '../common/values.ts'

/** A step that hangs must not keep the application from ending for ever. */
const STEP_LIMIT_MS = 10_000

/** What must happen before the process ends: one step after the other, in the order they were added. */
export class QuitSteps {
  readonly #steps: Array<() => unknown> = []
  #running: Promise<void> | null = null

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
      try {
        await withTimeout(STEP_LIMIT_MS, Promise.resolve().then(step), 'it took too long')
      } catch (error) {
        console.warn('[Quit] a last step failed:', messageOf(error))
      }
    }
  }
}
