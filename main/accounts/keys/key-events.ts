import { join } from 'node:path'
import type { KeyMode } from '../../../bridge/e2ee.ts'
import { changeJsonFile, readJsonFile } from '../../basics/atomic-file.ts'
import type { KeyEscrowApi } from './escrow-api.ts'

const KEY_EVENT_FLUSH_DELAY_MS = 2000
const KEY_EVENT_RETRY_MS = 60_000
const KEY_EVENT_BATCH = 20
const KEY_EVENT_QUEUE_CAP = 200

export type UnlockSource = 'cache' | 'password' | 'escrow' | 'recovery' | 'handoff'
export type UnlockFailure = 'key_mismatch' | 'escrow_unavailable' | 'no_wrap' | 'wrong_password'

/** What happened to an account's keys, without anything of them: the backend counts how unlocking goes. */
export type KeyEventFacts =
  | { metric: 'unlock_source'; source: UnlockSource; mode?: KeyMode }
  | { metric: 'unlock_failed'; reason: UnlockFailure; source?: UnlockSource; mode?: KeyMode }
  | { metric: 'mode_changed'; to: KeyMode; from: KeyMode }
export type KeyEvent = KeyEventFacts & { client: string; at: string }

const isList = (value: unknown): value is KeyEvent[] => Array.isArray(value)

interface KeyEventQueueOptions {
  folder: string
  api: Pick<KeyEscrowApi, 'sendEvents'> | null
  setTimer?: typeof setTimeout
}

/** Keeps key events in a file until the backend has them, in batches and in order; the oldest give way. */
export class KeyEventQueue {
  readonly #file: string
  readonly #api: KeyEventQueueOptions['api']
  readonly #setTimer: typeof setTimeout
  #timer: NodeJS.Timeout | null = null
  #flushing = false

  constructor({ folder, api, setTimer = setTimeout }: KeyEventQueueOptions) {
    this.#file = join(folder, 'key-events-queue.json')
    this.#api = api
    this.#setTimer = setTimer
  }

  async emit(event: KeyEvent): Promise<void> {
    this.#schedule(KEY_EVENT_FLUSH_DELAY_MS)
    await this.#change(events => [...events, event].slice(-KEY_EVENT_QUEUE_CAP))
  }

  async flush(): Promise<'stored' | 'empty' | 'retry'> {
    if (!this.#api || this.#flushing) return 'retry'
    this.#flushing = true
    try {
      for (let sent = false; ; sent = true) {
        const batch = ((await readJsonFile(this.#file, isList)) ?? []).slice(0, KEY_EVENT_BATCH)
        if (batch.length === 0) return sent ? 'stored' : 'empty'
        if ((await this.#api.sendEvents(batch)) === 'retry') break
        // new events may have pushed out some of the sent ones meanwhile, so places don't tell which those are
        const done = new Set(batch.map(event => JSON.stringify(event)))
        await this.#change(events => events.filter(event => !done.has(JSON.stringify(event))))
      }
    } catch {
      // what is left in the file goes with the next try, not at once: its disk may be full
    } finally {
      this.#flushing = false
    }
    this.#schedule(KEY_EVENT_RETRY_MS)
    return 'retry'
  }

  dispose(): void {
    if (this.#timer) clearTimeout(this.#timer)
    this.#timer = null
  }

  #schedule(delay: number): void {
    this.#timer ??= this.#setTimer(() => {
      this.#timer = null
      void this.flush()
    }, delay)
    this.#timer.unref()
  }

  #change(change: (events: KeyEvent[]) => KeyEvent[]): Promise<KeyEvent[]> {
    return changeJsonFile(this.#file, isList, events => change(events ?? []), { compact: true })
  }
}
