/** A worker that answers each task, in their order. */
export class WorkerThread<Task, Reply extends { failed?: string }> {
  readonly #worker: Worker
  readonly #waiting: PromiseWithResolvers<Reply>[] = []
  #closed: Error | null = null

  constructor(worker: Worker) {
    this.#worker = worker
    worker.onmessage = ({ data }: MessageEvent<Reply>) => {
      // Replies carry no id, so the oldest waiting task gets each one: the worker must answer
      // every task once, in order.
      const waiting = this.#waiting.shift()
      if (data.failed === undefined) waiting?.resolve(data)
      else waiting?.reject(new Error(data.failed))
    }
    worker.onerror = ({ message }) => this.close(message)
  }

  ask(task: Task, transfer: Transferable[] = []): Promise<Reply> {
    if (this.#closed) return Promise.reject(this.#closed)
    const result = Promise.withResolvers<Reply>()
    this.#waiting.push(result)
    this.#worker.postMessage(task, transfer)
    return result.promise
  }

  close(reason: string): void {
    // The first reason stays, and later calls of `ask` reject with it.
    this.#closed ??= new Error(reason)
    this.#worker.terminate()
    // Emptying the list while rejecting lets a second close find nobody waiting.
    for (const { reject } of this.#waiting.splice(0)) reject(this.#closed)
  }
}
