import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { messageOf } from '../../../common/values.ts'
import { joinedRuns } from '../../basics/single-flight.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { deviceId, getMeta, setMeta } from '../../memory/db/meta.ts'
import { Backoff } from '../backoff.ts'
import { type Cycle, DEFAULT_LIMITS, nowIso, type SyncReport } from './cycle.ts'
import { restoringOps } from './identity/restore.ts'
import { scanIdentity } from './identity/scan.ts'
import { normalisedTime } from './kinds.ts'
import { ExtractionLeases } from './leases.ts'
import { markOutbox, seedOutbox } from './outbox.ts'
import { pullAll, retryParked, syncCursor } from './pull.ts'
import { pushAll } from './push.ts'
import { installSyncSchema } from './schema.ts'
import { type MemorySyncTransport, SyncDisabledError } from './transport.ts'
import type { RecordCrypto } from './wire.ts'

const ABSENCE_MS = 120_000
const LANDMARKS_AFTER_ABSENCE = 20

interface EngineOptions extends Pick<Cycle, 'db' | 'identity' | 'external' | 'lang'> {
  transport: MemorySyncTransport
  /** Null while the keys are locked. */
  crypto: () => RecordCrypto | null
  /** Runs once, before the first synchronisation of a database. */
  backup: () => Promise<void>
  /** After every cycle that applied something, also one that failed later. */
  onApplied: (kinds: string[]) => void
  limits?: Partial<Cycle['limits']>
}

/**
 * Synchronises one open memory database record by record. Triggers queue every local change in an outbox; a
 * cycle pulls what is new on the server, lets the later of two changes win, and pushes the outbox.
 */
export class RecordSyncEngine {
  readonly leases: ExtractionLeases
  readonly #options: EngineOptions
  readonly #db: MemoryDb
  readonly #backoff = new Backoff()
  #lastSyncAt: string | null = null
  #lastError: string | null = null

  /** Installs the triggers, so create it before anything else writes to the database. */
  constructor(options: EngineOptions) {
    this.#options = options
    this.#db = options.db
    this.leases = new ExtractionLeases(options.db, options.transport)
    installSyncSchema(options.db)
  }

  /** Starts a cycle, or joins the running one. Never fails: a failure is in the report. */
  readonly sync = joinedRuns(() => this.#cycle())

  isDue(): boolean {
    return this.#backoff.canAttempt()
  }

  /** Others may have changed much that a cycle would bring now. */
  isBehind(): boolean {
    return this.#wasAway() && this.isDue()
  }

  status() {
    const count = (rows: string) => this.#db.scalar(`SELECT count(*) FROM ${rows}`) ?? 0
    return {
      deviceId: deviceId(this.#db),
      cursor: syncCursor(this.#db),
      pending: count('sync_outbox'),
      parked: count('sync_pending'),
      records: count('sync_records WHERE NOT deleted'),
      conflicts: count('sync_conflicts'),
      lastSyncAt: this.#lastSyncAt,
      lastError: this.#lastError,
      nextAttemptAt: this.#backoff.nextAttemptAt,
      consecutiveFailures: this.#backoff.failures,
    }
  }

  /** Before the first scan of a run. */
  async restoreIdentity(): Promise<void> {
    const { db, identity } = this.#options
    if (restoringOps(db, await identity.getStore()).length === 0) return
    console.warn('[Sync] the contacts file is behind what was synchronised; putting the rest back')
    await identity.applyPlanned(store => restoringOps(db, store))
  }

  /** Returns how many identity records it queued. */
  noteIdentity(store: VaultStore): number {
    return getMeta(this.#db, 'sync_seeded')
      ? scanIdentity(this.#db, store, { seed: false, now: nowIso() })
      : 0
  }

  noteChange(kind: string, id: string): void {
    markOutbox(this.#db, kind, id, nowIso())
  }

  /** Others may have written much since, so that one record alone no longer tells whether the server was put back. */
  #wasAway(): boolean {
    const sinceLastSync = Date.now() - Date.parse(this.#lastSyncAt ?? '1970')
    return this.#backoff.failures > 0 || sinceLastSync > ABSENCE_MS
  }

  async #cycle(): Promise<SyncReport> {
    const counts = {
      pulled: 0,
      pullPages: 0,
      applied: 0,
      parked: 0,
      pushed: 0,
      pushBatches: 0,
      rejected: 0,
      conflicts: 0,
    }
    const report: SyncReport = { status: 'ok', ...counts }
    const crypto = this.#options.crypto()
    if (!crypto) return { ...report, status: 'locked' }
    const appliedKinds = new Set<string>()
    try {
      await this.#steps({
        ...this.#options,
        deviceId: deviceId(this.#db),
        crypto,
        limits: { ...DEFAULT_LIMITS, ...this.#options.limits },
        landmarks: this.#wasAway() ? LANDMARKS_AFTER_ABSENCE : 1,
        report,
        appliedKinds,
      })
      this.#backoff.recordSuccess()
      this.#lastSyncAt = nowIso()
      this.#lastError = null
      return report
    } catch (error) {
      if (error instanceof SyncDisabledError) return { ...report, status: 'disabled' }
      this.#backoff.recordFailure()
      this.#lastError = messageOf(error)
      return { ...report, status: 'error', error: this.#lastError }
    } finally {
      if (appliedKinds.size) this.#options.onApplied([...appliedKinds])
    }
  }

  async #steps(cycle: Cycle): Promise<void> {
    const { db, identity, transport, backup } = this.#options
    if (!(await transport.status()).syncEnabled) throw new SyncDisabledError()
    if (!getMeta(db, 'sync_backup_at')) {
      await backup()
      setMeta(db, 'sync_backup_at', nowIso())
    }
    if (getMeta(db, 'sync_seeded')) this.noteIdentity(await identity.getStore())
    else await this.#seed()
    await pullAll(cycle)
    await retryParked(cycle, true)
    await pushAll(cycle)
    await this.leases.deliverStoredNotices()
  }

  async #seed(): Promise<void> {
    const { db, identity, external } = this.#options
    for (const [kind, adapter] of external) {
      for (const { id, at } of await adapter.ids())
        markOutbox(db, kind, id, normalisedTime(at), { onlyIfAbsent: true })
    }
    const store = await identity.getStore()
    db.tx(() => {
      seedOutbox(db)
      scanIdentity(db, store, { seed: true, now: nowIso() })
      setMeta(db, 'sync_seeded', nowIso())
    })
  }
}
