import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '../../common/values.ts'
import { type AccountScope, checkedAccountId } from '../basics/account-scope.ts'
import { replaceFile } from '../basics/atomic-file.ts'
import { type AddUsageEvent, type UsageEvent, validateUsageEvent } from './usage-events.ts'

const BATCH = 100
const MAX_QUEUE = 500
const FLUSH_AT = 50
const FLUSH_EVERY_MS = 60_000

interface EventStore {
  load: () => Promise<string>
  save: (text: string) => Promise<void>
}

/** Usage events that wait on disk until `send` resolves true for them. */
export class EventQueue {
  readonly #store: EventStore
  readonly #send: (events: UsageEvent[]) => Promise<boolean>
  #events: UsageEvent[] = []
  /** The load, then every save, one after the other. */
  #disk: Promise<void>
  #run: Promise<void> | null = null

  constructor(store: EventStore, send: (events: UsageEvent[]) => Promise<boolean>) {
    this.#store = store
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

  flush(): Promise<void> {
    this.#run ??= this.#sendAll().finally(() => {
      this.#run = null
    })
    return this.#run
  }

  async #load(): Promise<void> {
    const stored = parseJson(await this.#store.load().catch(() => ''))
    const loaded = Array.isArray(stored) ? stored.flatMap(entry => validateUsageEvent(entry) ?? []) : []
    this.#events = [...loaded, ...this.#events].slice(-MAX_QUEUE)
  }

  async #sendAll(): Promise<void> {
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
    this.#disk = this.#disk.then(() => this.#store.save(JSON.stringify(this.#events))).catch(() => {})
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
    if (!scope.userId) return
    const file = join(this.#dir, `${checkedAccountId(scope.userId)}.json`)
    const store: EventStore = {
      load: () => readFile(file, 'utf8'),
      save: text => replaceFile(file, text, { mode: 0o600, backup: false }),
    }
    this.#queue = new EventQueue(store, events => this.#send(scope, events))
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
