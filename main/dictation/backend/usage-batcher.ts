/*
 * Queues usage items and sends them in order, one batch at a time, once 20 have gathered or 10
 * seconds after the timer was set.
 */
import type { DictationUsageItem } from './dictation-api.ts'

const MAX_QUEUE = 1000
const FLUSH_AT = 20
const MAX_SENT = 100
const DELAY_MS = 10_000

export class UsageBatcher {
  readonly #send: (items: DictationUsageItem[]) => Promise<void>
  #items: DictationUsageItem[] = []
  #timer: NodeJS.Timeout | undefined
  #sending = false

  constructor(send: (items: DictationUsageItem[]) => Promise<void>) {
    this.#send = send
  }

  add(item: DictationUsageItem): void {
    // Beyond 1000 items the oldest are dropped.
    this.#items = [...this.#items, item].slice(-MAX_QUEUE)
    if (this.#items.length >= FLUSH_AT) void this.flush()
    else this.#timer ??= setTimeout(() => this.flush(), DELAY_MS)
  }

  /** Sends one batch; what is left over, or failed, waits for the next. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (this.#sending || this.#items.length === 0) return
    this.#sending = true
    const batch = this.#items.splice(0, MAX_SENT)
    // A rejected batch returns to the front, ahead of items added meanwhile. Catching the error
    // also lets #sending be reset.
    await this.#send(batch).catch(() => this.#items.unshift(...batch))
    this.#sending = false
  }
}
