/** What answers requests that the page may cancel. */
export class CancellableRequests {
  readonly #running = new Map<string, AbortController>()

  /** Lets `cancel` reach the work. A part of it that is cancellable itself gets the same signal. */
  async cancellable<T>(requestId: string, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const running = this.#running.get(requestId)
    if (running) return work(running.signal)
    const controller = new AbortController()
    this.#running.set(requestId, controller)
    try {
      return await work(controller.signal)
    } finally {
      this.#running.delete(requestId)
    }
  }

  /** False when no request of that id is running. */
  cancel(requestId: string): boolean {
    this.#running.get(requestId)?.abort()
    return this.#running.has(requestId)
  }

  cancelAll(): void {
    for (const controller of this.#running.values()) controller.abort()
  }
}
