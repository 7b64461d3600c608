/*
 * Moves long reads off the calling thread. `all` starts the thread if needed, posts the query
 * under a new id and waits on the promise that `#pending` holds for that id; the `message` handler
 * settles it from the answer. A failed query rejects alone, while an error or exit of the thread,
 * or `close`, rejects everything that waits and makes `usable` false. The thread's program takes
 * its message types and `CHECKPOINT` from here, so both sides must change together.
 */
import { join } from 'node:path'
import type { SQLInputValue } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { root } from '../../basics/build.ts'
import { MemoryDbClosedError } from './errors.ts'

const THREAD = join(root, 'main', 'memory', 'db', 'reader-thread.ts')

export interface ReaderQuery {
  id: number
  sql: string
  params: SQLInputValue[]
}

/** The one statement for which the thread opens the file for writing. It never waits for a writer or blocks one. */
export const CHECKPOINT = 'PRAGMA wal_checkpoint(PASSIVE)'

/**
 * The receiver tells the two apart by the presence of `error`, so an answer with rows must not
 * carry that key.
 */
export type ReaderAnswer = { id: number; rows: unknown[] } | { id: number; error: string }

const QUERY_TIMEOUT_MS = 10_000

/** Runs long queries on a thread with a read-only connection, started by the first query. Once broken, it stays so. */
export class MemoryReaderWorker {
  readonly #path: string
  readonly #pending = new Map<number, PromiseWithResolvers<unknown[]>>()
  #worker: Worker | null = null
  #broken = false
  #lastId = 0

  constructor(path: string) {
    this.#path = path
  }

  get usable(): boolean {
    return !this.#broken
  }

  async all(sql: string, params: SQLInputValue[]): Promise<unknown[]> {
    const worker = this.start()
    if (!worker) throw new Error('reader unavailable')
    const id = ++this.#lastId
    const answer = Promise.withResolvers<unknown[]>()
    // The time runs from posting and so includes the wait behind earlier queries, which the thread
    // runs one after another. A timeout frees the caller but doesn't stop the query or break the
    // reader.
    const timer = setTimeout(() => answer.reject(new Error('reader timeout')), QUERY_TIMEOUT_MS)
    this.#pending.set(id, answer)
    try {
      worker.postMessage({ id, sql, params } satisfies ReaderQuery)
      return await answer.promise
    } finally {
      clearTimeout(timer)
      this.#pending.delete(id)
    }
  }

  start(): Worker | null {
    // After a break `#worker` is null, so this one line returns the running thread or, once
    // broken, null.
    if (this.#worker || this.#broken) return this.#worker
    try {
      this.#worker = new Worker(THREAD, { workerData: this.#path })
    } catch {
      this.#broken = true
      return null
    }
    this.#worker
      .on('message', (answer: ReaderAnswer) => {
        // An answer that comes after its timeout finds no entry and is dropped.
        const query = this.#pending.get(answer.id)
        if ('error' in answer) query?.reject(new Error(answer.error))
        else query?.resolve(answer.rows)
      })
      .on('error', error => this.#break(error))
      .on('exit', () => this.#break(new Error('reader exited')))
      .unref()
    return this.#worker
  }

  close(): void {
    // Taken first, because `#break` clears the field and the thread could no longer be ended.
    const worker = this.#worker
    this.#break(new MemoryDbClosedError())
    // Ending the thread closes its connection.
    worker?.terminate().catch(() => {})
  }

  /**
   * May run more than once, for instance on `close` and then on the thread's exit: rejecting a
   * settled promise does nothing. The entries stay in the map until the `finally` of their own
   * `all` removes them.
   */
  #break(reason: unknown): void {
    this.#broken = true
    this.#worker = null
    for (const query of this.#pending.values()) query.reject(reason)
  }
}
