/** Callers that ask for the same key while its work runs share that work's result. */
export class SingleFlight<Result> {
  readonly #running = new Map<string, Promise<Result>>()

  run(key: string, work: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(key) ?? work().finally(() => this.#running.delete(key))
    this.#running.set(key, running)
    return running
  }
}

/** Work of which at most one run is under way: whoever asks meanwhile joins it. */
export function joinedRuns<Result>(work: () => Promise<Result>): () => Promise<Result> {
  const runs = new SingleFlight<Result>()
  return () => runs.run('', work)
}
