/*
 * Runs an attempt for each item with a fixed number of workers that draw from one queue, and sorts
 * the results into files and failures. The workers share the time before which no new attempt may
 * start, so a rate limit met by one holds back the others. Ordinary failures and rate limits are
 * counted separately for each item. A cancel or a missing sign-in aborts the running attempts and
 * leaves the rest of the queue untouched.
 */
import { setTimeout } from 'node:timers/promises'
import type { BulkProgress, MinutesErrorCode } from '../../../common/minutes.ts'
import type { Attempt, MinutesFile } from './request.ts'

const CONCURRENCY = 3
const DEFAULT_RETRY_AFTER_MS = 20_000
const MAX_RATE_LIMIT_WAITS = 8
const MAX_ATTEMPTS = 2

export interface PoolOptions<Item> {
  items: readonly Item[]
  attempt: (item: Item, signal: AbortSignal) => Promise<Attempt>
  signal: AbortSignal
  onProgress: (progress: BulkProgress) => void
  /** Ends early when the signal is aborted. */
  sleep?: (ms: number, signal: AbortSignal) => Promise<unknown>
  now?: () => number
}

type PoolOutcome<Item> =
  | { status: 'canceled' }
  | { status: 'fatal'; code: MinutesErrorCode }
  | { status: 'done'; files: MinutesFile[]; failed: Array<{ item: Item; code: MinutesErrorCode }> }

/**
 * An abort makes the timer reject; swallowing that lets the caller's loop look at the signal
 * itself.
 */
const sleepUnlessAborted = (ms: number, signal: AbortSignal) =>
  setTimeout(ms, null, { signal }).catch(() => {})

/** A few requests at a time. When one is told to wait, all wait; only a missing sign-in ends the whole run. */
export async function runExportPool<Item>(options: PoolOptions<Item>): Promise<PoolOutcome<Item>> {
  const { items, attempt, onProgress, sleep = sleepUnlessAborted, now = Date.now } = options
  // Kept apart from the caller's signal so that the end of the run can tell a missing sign-in from
  // a cancel.
  const signedOut = new AbortController()
  const signal = AbortSignal.any([options.signal, signedOut.signal])
  let notBefore = 0

  /** Null once the run has stopped. */
  async function runItem(item: Item): Promise<Attempt | null> {
    for (let failures = 0, waits = 0; ; ) {
      // Loops because another worker may have moved `notBefore` further ahead during the sleep.
      while (!signal.aborted && now() < notBefore) await sleep(notBefore - now(), signal)
      if (signal.aborted) return null
      // A thrown error counts as an ordinary failure and so gets a second try.
      const result = await attempt(item, signal).catch((): Attempt => ({ ok: false, code: 'failed' }))
      if (!result.ok && result.code === 'sign_in_required') signedOut.abort()
      if (signal.aborted) return null
      if (result.ok || result.code === 'too_large') return result
      if (result.code === 'rate_limited') {
        // Eight waits are allowed, so an item that is always limited is tried nine times before it
        // fails.
        if (++waits > MAX_RATE_LIMIT_WAITS) return result
        // A shorter wait cannot cut a longer one: at 2000 with `notBefore` at 10000, a retry after
        // 5000 ms leaves it at 10000.
        notBefore = Math.max(notBefore, now() + (result.retryAfterMs ?? DEFAULT_RETRY_AFTER_MS))
      } else if (++failures === MAX_ATTEMPTS) return result
    }
  }

  const results: Array<{ item: Item; result: Attempt }> = []
  // One iterator for all workers, so each item is handed out once.
  const queue = items.entries()
  let done = 0
  async function work(): Promise<void> {
    for (const [index, item] of queue) {
      const result = await runItem(item)
      if (!result) return
      // Stored by index, so files and failures keep the order of the items whichever finishes
      // first.
      results[index] = { item, result }
      onProgress({ done: ++done, total: items.length })
    }
  }
  onProgress({ done, total: items.length })
  await Promise.all(Array.from({ length: CONCURRENCY }, work))

  if (options.signal.aborted) return { status: 'canceled' }
  if (signedOut.signal.aborted) return { status: 'fatal', code: 'sign_in_required' }
  return {
    status: 'done',
    files: results.flatMap(({ result }) => (result.ok ? [result] : [])),
    failed: results.flatMap(({ item, result }) => (result.ok ? [] : [{ item, code: result.code }])),
  }
}
