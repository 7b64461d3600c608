import { logError } from './error-log.ts'

/** Whoever asked to hear of something, in the order in which they asked. */
export class Listeners<News extends unknown[]> {
  readonly #area: string
  readonly #all = new Set<(...news: News) => void>()

  /** `area` names the service in the error log. */
  constructor(area: string) {
    this.#area = area
  }

  /** Returns a function that takes the listener away again. */
  readonly add = (listener: (...news: News) => void): (() => void) => {
    this.#all.add(listener)
    return () => this.#all.delete(listener)
  }

  /** One that fails must not leave the others with what was before. */
  tell(...news: News): void {
    for (const listener of this.#all) {
      try {
        listener(...news)
      } catch (error) {
        logError(this.#area, 'a service could not follow a change', error)
      }
    }
  }
}
