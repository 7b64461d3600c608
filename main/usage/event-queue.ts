/*
 * Holds validated usage events in memory and mirrors them to a file, then hands them over in
 * batches, oldest first. Disk work forms one chain that starts with the load, so saves cannot
 * overtake it. A batch leaves the queue only once its send resolves true; otherwise it waits for a
 * later flush. The account wrapper swaps the queue when the account changes and flushes by timer
 * or by count.
 */
import { join } from 'node:path'
import { type AccountScope, checkedAccountId } from '../basics/account-scope.ts'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'
import { joinedRuns } from '../basics/single-flight.ts'
import { type AddUsageEvent, type UsageEvent, validateUsageEvent } from './usage-events.ts'

const BATCH = 100
const MAX_QUEUE = 500
const FLUSH_AT = 50
const FLUSH_EVERY_MS = 60_000

/** Usage events that wait on disk until `send` resolves true for them. */
export class EventQueue {
  readonly #file: string
  readonly #send: (events: UsageEvent[]) => Promise<boolean>
  #events: UsageEvent[] = []
  /** The load, then every save, one after the other. */
  #disk: Promise<unknown>

  constructor(file: string, send: (events: UsageEvent[]) => Promise<boolean>) {
    this.#file = file
    this.#send = send
    this.#disk = this.#load()
  }

  get size(): number {
    return this.#events.length
  }

  add(candidate: unknown): void {
    const event = validateUsageEvent(candidate)
    if (event) this.#set([...this.#events, event])
  }

  readonly flush = joinedRuns(() => this.#sendAll())

  async #load(): Promise<void> {
    const stored = await readJsonFile(this.#file, Array.isArray).catch(() => null)
    const loaded = (stored ?? []).flatMap(entry => validateUsageEvent(entry) ?? [])
    // Events added while the file was being read go behind the stored ones; above 500 the oldest
    // fall out.
    this.#events = [...loaded, ...this.#events].slice(-MAX_QUEUE)
  }

  async #sendAll(): Promise<void> {
    // Without this wait, a flush right after construction would miss the stored events.
    await this.#disk
    while (this.#events.length) {
      const batch = this.#events.slice(0, BATCH)
      if (!(await this.#send(batch).catch(() => false))) break
      // by identity: the cap may have dropped some of them meanwhile
      this.#set(this.#events.filter(event => !batch.includes(event)))
    }
    await this.#disk
  }

  #set(events: UsageEvent[]): void {
    this.#events = events.slice(-MAX_QUEUE)
    // Reads the list when the save runs, not when it is queued, so a save requested during the
    // load writes the merged list.
    const save = () => changeJsonFile(this.#file, Array.isArray, () => this.#events, { compact: true })
    this.#disk = this.#disk.then(save).catch(() => {})
  }
}

/** The queue of whoever is signed in; each account has a file of its own. */
export class AccountEventQueue {
  readonly #dir: string
  readonly #send: (scope: AccountScope, events: UsageEvent[]) => Promise<boolean>
  #queue: EventQueue | null = null
  #timer?: NodeJS.Timeout

  constructor(dir: string, send: (scope: AccountScope, events: UsageEvent[]) => Promise<boolean>) {
    this.#dir = dir
    this.#send = send
  }

  openAccount(scope: AccountScope): void {
    clearInterval(this.#timer)
    this.#queue = null
    // Signed out there is no queue, and added events are dropped.
    if (!scope.userId) return
    const file = join(this.#dir, `${checkedAccountId(scope.userId)}.json`)
    this.#queue = new EventQueue(file, events => this.#send(scope, events))
    // Unref keeps the timer from holding the process open.
    this.#timer = setInterval(() => this.flush(), FLUSH_EVERY_MS).unref()
  }

  readonly add: AddUsageEvent = event => {
    this.#queue?.add(event)
    if ((this.#queue?.size ?? 0) >= FLUSH_AT) void this.flush()
  }

  async flush(): Promise<void> {
    await this.#queue?.flush()
  }
}
