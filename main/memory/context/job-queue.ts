import { fieldsOf, messageOf, parseJson } from '../../../common/values.ts'
import { automatically } from '../db/automatic.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { yieldToEventLoop } from '../db/time-slices.ts'
import { addDays, utcDayOf } from '../db/times.ts'
import { type Job, type JobKind, type JobPayloads, NETWORK_KINDS } from './job-kinds.ts'

export interface JobQueueDeps {
  db: MemoryDb
  isRecording(): boolean
  run(job: Job): Promise<void>
  /** Asked for network jobs only; a refused job waits. */
  allowNetwork(job: Job): boolean
  onChange(): void
  /** The queue's own writes failed; it tries again later. */
  onError(error: unknown): void
}

type JobRow = { id: string; kind: JobKind; payload_json: string; attempts: number }

const MINUTE_MS = 60_000
const RETRY_MINUTES = [1, 4, 15, 60]
const OFFLINE_RETRY_MS = 5 * MINUTE_MS
const JOBS_PER_PASS = 50
const SLOW_POLL_MS = 30_000
/** In `last_error` of a running job that was asked for again. */
const REQUEUE = 'requeue'

/**
 * The persistent queue of an account's background work: one job at a time, lowest priority number first. Asking
 * twice for the same key gives one job. While a recording runs, everything but purges waits.
 */
export class JobQueue {
  readonly #deps: JobQueueDeps
  #timer: NodeJS.Timeout | undefined
  #stopped = true
  #busy: Promise<number> | null = null
  #pausedUntil: string | null = null

  constructor(deps: JobQueueDeps) {
    this.#deps = deps
  }

  /** Network jobs wait until then, because the day's share of background work is used up. */
  get pausedUntil(): string | null {
    return this.#pausedUntil && this.#pausedUntil > this.#inMs(0) ? this.#pausedUntil : null
  }

  /** Asking again never postpones queued work, except with `debounce`, and never makes it less urgent. */
  enqueue<Kind extends JobKind>(
    kind: Kind,
    key: string,
    payload: JobPayloads[Kind],
    priority: number,
    delayMs = 0,
    { debounce = false } = {},
  ): void {
    const { db, onChange } = this.#deps
    if (!db.isOpen) return
    const now = this.#inMs(0)
    db.run(
      `INSERT INTO jobs (id, kind, key, payload_json, state, priority, next_run_at, created_at, updated_at)
       VALUES (?, ?, ?, ?, 'queued', ?, ?, ?, ?)
       ON CONFLICT (key) DO UPDATE SET
         payload_json = excluded.payload_json,
         priority = MIN(priority, excluded.priority),
         state = IIF(state = 'running', state, 'queued'),
         attempts = IIF(state = 'failed', 0, attempts),
         last_error = IIF(state = 'running', '${REQUEUE}', last_error),
         next_run_at = IIF(? OR state = 'failed', excluded.next_run_at, MIN(next_run_at, excluded.next_run_at)),
         updated_at = excluded.updated_at`,
      newId('job'),
      kind,
      key,
      JSON.stringify(payload),
      priority,
      this.#inMs(delayMs),
      now,
      now,
      debounce,
    )
    onChange()
    this.kick()
  }

  cancel(key: string): void {
    this.#deps.db.run('DELETE FROM jobs WHERE key = ?', key)
  }

  /** The payload that the job of this key would run with, if there is one. */
  payloadOf(key: string): Record<string, unknown> | undefined {
    const json = this.#deps.db.scalar<string>('SELECT payload_json FROM jobs WHERE key = ?', key)
    return json === undefined ? undefined : fieldsOf(parseJson(json))
  }

  pendingCount(): number {
    const { db } = this.#deps
    return db.isOpen ? (db.scalar(`SELECT COUNT(*) FROM jobs WHERE state != 'failed'`) ?? 0) : 0
  }

  start(): void {
    this.#stopped = false
    this.kick()
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
  }

  kick(delayMs = 0): void {
    if (this.#stopped) return
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      this.drain().catch(error => {
        this.#deps.onError(error)
        this.kick(MINUTE_MS)
      })
    }, delayMs).unref()
  }

  /** Runs every job that can run now and returns how many did; 0 at once when another drain is at it. */
  async drain(): Promise<number> {
    if (this.#busy) return 0
    this.#busy = this.#runReady()
    try {
      return await this.#busy
    } finally {
      this.#busy = null
      this.#scheduleNext()
    }
  }

  async idle(): Promise<void> {
    while (this.#busy) await this.#busy.catch(() => {})
  }

  async #runReady(): Promise<number> {
    const { db } = this.#deps
    // Lets `drain` mark the queue as busy before a job can call back into it.
    await yieldToEventLoop()
    // Nothing runs yet, so these were cut off by a crash or by a write that failed.
    if (db.isOpen) db.run(`UPDATE jobs SET state = 'queued' WHERE state = 'running'`)
    let count = 0
    for (let row = await this.#ready(); row; row = await this.#ready()) {
      await this.#runOne(row)
      count++
      await yieldToEventLoop()
    }
    return count
  }

  /** Looks behind held jobs too, a pass at a time: they may wait for days and must not block the rest. */
  async #ready(): Promise<JobRow | undefined> {
    const { db, isRecording } = this.#deps
    for (let offset = 0; db.isOpen; offset += JOBS_PER_PASS) {
      const due = db.all<JobRow>(
        `SELECT id, kind, payload_json, attempts FROM jobs
         WHERE state = 'queued' AND next_run_at <= ? AND (NOT ? OR kind = 'purge-meeting')
         ORDER BY priority, next_run_at LIMIT ? OFFSET ?`,
        this.#inMs(0),
        isRecording(),
        JOBS_PER_PASS,
        offset,
      )
      const ready = due.find(row => !this.#isHeld(row))
      if (ready || due.length < JOBS_PER_PASS) return ready
      await yieldToEventLoop()
    }
  }

  #isHeld(row: JobRow): boolean {
    return NETWORK_KINDS.has(row.kind) && (this.pausedUntil !== null || !this.#deps.allowNetwork(jobOf(row)))
  }

  async #runOne(row: JobRow): Promise<void> {
    const { db, run, onChange } = this.#deps
    // The row is read again: the job may have been asked for anew, or purged, since it was picked.
    const taken = db.isOpen
      ? db.get<JobRow>(
          `UPDATE jobs SET state = 'running', last_error = NULL, updated_at = ? WHERE id = ? RETURNING *`,
          this.#inMs(0),
          row.id,
        )
      : undefined
    if (!taken) return
    const failure = await automatically(() => run(jobOf(taken))).then(
      () => null,
      (error: unknown) => ({ error }),
    )
    if (!db.isOpen) return
    if (failure) this.#failed(taken, failure.error)
    else this.#done(taken)
    onChange()
  }

  #done({ id }: JobRow): void {
    const now = this.#inMs(0)
    const { changes } = this.#deps.db.run(
      `UPDATE jobs SET state = 'queued', attempts = 0, last_error = NULL, next_run_at = MAX(next_run_at, ?), updated_at = ?
       WHERE id = ? AND last_error = '${REQUEUE}'`,
      now,
      now,
      id,
    )
    if (changes === 0) this.#deps.db.run('DELETE FROM jobs WHERE id = ?', id)
  }

  #failed({ id, attempts }: JobRow, error: unknown): void {
    const now = this.#inMs(0)
    const set = (state: 'queued' | 'failed', failures: number, runAt: string, message: string) =>
      this.#deps.db.run(
        'UPDATE jobs SET state = ?, attempts = ?, next_run_at = ?, last_error = ?, updated_at = ? WHERE id = ?',
        state,
        failures,
        runAt,
        message.slice(0, 300),
        now,
        id,
      )
    if (error instanceof Error && error.name === 'DailyBackgroundLimitError') {
      this.#pausedUntil = addDays(utcDayOf(now), 1)
      set('queued', attempts, this.#pausedUntil, 'daily_background')
      return
    }
    if (neverConnected(error)) {
      set('queued', attempts, this.#inMs(OFFLINE_RETRY_MS), messageOf(error))
      return
    }
    const minutes = RETRY_MINUTES[attempts]
    set(minutes ? 'queued' : 'failed', attempts + 1, this.#inMs((minutes ?? 0) * MINUTE_MS), messageOf(error))
  }

  #scheduleNext(): void {
    const { db, isRecording } = this.#deps
    if (this.#stopped || !db.isOpen) return
    const at = this.#inMs(0)
    const { held, next } = db.get<{ held: number; next: string | null }>(
      `SELECT COUNT(*) FILTER (WHERE next_run_at <= ?1) AS held, MIN(next_run_at) FILTER (WHERE next_run_at > ?1) AS next
       FROM jobs WHERE state = 'queued'`,
      at,
    )!
    if (!next && held === 0) return
    const untilNext = next ? Date.parse(next) - Date.now() : Infinity
    // Looking through a long backlog of held jobs every second would cost power all day.
    const untilHeld = held === 0 ? Infinity : held > JOBS_PER_PASS ? SLOW_POLL_MS : 0
    const shortest = isRecording() ? SLOW_POLL_MS : 1_000
    this.kick(Math.min(60 * MINUTE_MS, Math.max(shortest, Math.min(untilNext, untilHeld))))
  }

  #inMs(delayMs: number): string {
    return new Date(Date.now() + delayMs).toISOString()
  }
}

/**
 * Nothing left the computer, so it is no failed attempt. A connection that breaks later is one: such calls are paid for.
 */
function neverConnected(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined
  // one for each address that was tried
  const { code, syscall } = fieldsOf(cause instanceof AggregateError ? cause.errors[0] : cause)
  return syscall === 'getaddrinfo' || syscall === 'connect' || code === 'UND_ERR_CONNECT_TIMEOUT'
}

function jobOf({ kind, payload_json }: JobRow): Job {
  return { kind, payload: fieldsOf(parseJson(payload_json)) } as Job
}
