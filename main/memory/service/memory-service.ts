/*
 * Holds the state of one account's memory and ties its parts together: database, identity mirror,
 * job queue, meeting list and optional record sync. `open` must finish before `start`, as it
 * creates the sync, loads the contacts and migrates older facts; `close` ends all of it. While
 * open, local changes go out as events to windows and listeners, and changes from other devices
 * come in through the sync, refresh the affected state and then cause the same events.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MeetingEventKind } from '../../../common/meeting.ts'
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import type { MemoryServiceSettings } from '../../../common/memory/status.ts'
import { messageOf } from '../../../common/values.ts'
import type { UsageReport } from '../../ai/llm-usage.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { logErrorOnce } from '../../basics/error-log.ts'
import { inBackground } from '../../basics/in-background.ts'
import { Listeners } from '../../basics/listeners.ts'
import type { Push } from '../../basics/push.ts'
import type { IdentityStore } from '../../identity/ports.ts'
import { ensureSelfEntity } from '../contacts/self-entity.ts'
import type { LeasePort, MeetingsProvider, MemoryContext, ReadContext } from '../context/context.ts'
import { JobQueue } from '../context/job-queue.ts'
import {
  allowNetwork,
  onMeetingEvent,
  queueMeetingsOfNewcomers,
  queueReconcile,
  queueRetentionSweep,
} from '../context/queue-work.ts'
import { automatically, isAutomatic } from '../db/automatic.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { nowIso, today } from '../db/times.ts'
import { runJob } from '../jobs/run-job.ts'
import { followPermanentDeletions } from '../removal/erased-elsewhere.ts'
import { type NameResolver, nameResolver } from '../rows/names.ts'
import { pendingProposalCount } from '../rows/proposals.ts'
import { renewSummaries } from '../summaries/entity-summary.ts'
import { migrateVaultToDb } from '../vault/migrate-vault.ts'
import { settleRoles, takeOverCards } from '../vault/take-over-jobs.ts'
import { recordUsage } from './ai-usage.ts'
import { IdentityMirror } from './identity-mirror.ts'
import { cachedMeetings } from './meeting-list-cache.ts'
import { type CreateRecordSync, NO_LEASES, type RecordSync } from './record-sync.ts'
import { loadSettings } from './settings.ts'
import { memoryStatus } from './status.ts'

/**
 * With `createSync` null the service works without a record sync: `sync` stays null and `leases`
 * falls back to `NO_LEASES`.
 */
export interface MemoryServiceDeps {
  scope: AccountScope & { userId: string }
  /** The service closes it. */
  db: MemoryDb
  identity: IdentityStore
  meetings: MeetingsProvider
  llm: MemoryContext['llm']
  /** To every window. */
  push: Push
  isRecording(): boolean
  uiLanguage(): MemoryLanguage
  createSync: CreateRecordSync | null
  onRemoteApplied(kinds: string[]): void
}

/**
 * Callers may pass missing ids and repeats; `emitChanged` drops them.
 */
type Ids = Iterable<string | null | undefined>

const STATUS_INTERVAL_MS = 2_000
const KEY_WAIT_MS = 500
const DAY_CHECK_MS = 60_000

/** One account's memory from open to close: the state behind `MemoryContext`. What it can do is in `operations.ts`. */
export class MemoryService implements MemoryContext {
  readonly userId: string
  readonly db: MemoryDb
  readonly llm: MemoryContext['llm']
  readonly push: Push
  readonly identity: IdentityMirror
  readonly meetings: ReturnType<typeof cachedMeetings>
  readonly jobs: JobQueue
  /**
   * Replaced as a whole when settings arrive from another device, so read it from the service each
   * time instead of keeping a reference.
   */
  settings: Readonly<MemoryServiceSettings>
  migrated = false
  /**
   * While true, searches get no embedding function and go by words.
   */
  embedUnavailable = false
  lastError: string | null = null
  /**
   * Null until `open` has created it, so every use has to allow for that.
   */
  sync: RecordSync | null = null

  readonly #deps: MemoryServiceDeps
  readonly #closing = new AbortController()
  readonly #changed = new Listeners('memory')
  /**
   * Field initializers run in order, so this has to stay below `#changed`.
   */
  readonly onChanged = this.#changed.add
  #statusTimer: NodeJS.Timeout | undefined
  #statusSentAt = 0
  #dayTimer: NodeJS.Timeout | undefined
  #sweptOn = ''
  /** How often it may still wait, however many meetings are read. */
  #waitsForKeys = 20

  constructor(deps: MemoryServiceDeps) {
    this.#deps = deps
    this.userId = deps.scope.userId
    this.db = deps.db
    this.llm = deps.llm
    this.push = deps.push
    this.settings = loadSettings(deps.db)
    // The mirror and the queue get `this` before the service is fully built. The mirror's
    // constructor merely stores it, and the callbacks read the service's fields when they are
    // called.
    this.identity = new IdentityMirror(this, deps.identity, () => this.sync)
    this.meetings = cachedMeetings(deps.meetings)
    this.jobs = new JobQueue({
      db: deps.db,
      isRecording: deps.isRecording,
      run: job => runJob(this, job),
      allowNetwork: job => allowNetwork(this, job),
      // Not forced, so a run of quick queue changes ends in few status events.
      onChange: () => this.emitStatus(),
      onError: error => logErrorOnce('memory', 'job queue failed', error),
    })
  }

  /**
   * Aborted by `close`. Embedding a search question uses it, so such a call needn't outlive the
   * memory.
   */
  get signal(): AbortSignal {
    return this.#closing.signal
  }

  get leases(): LeasePort {
    return this.sync?.leasePort() ?? NO_LEASES
  }

  /** Makes the memory ready for requests. No background work runs before `start`. */
  async open(): Promise<void> {
    const { scope, db, identity, createSync } = this.#deps
    const onApplied = (kinds: string[]) => this.#remoteChangesApplied(kinds)
    // Comes before the migration, whose identity operations are reported to `this.sync`.
    this.sync = (await createSync?.({ scope, db, identity, onApplied })) ?? null
    if (!getMeta(db, 'user_id')) setMeta(db, 'user_id', this.userId)
    if (!getMeta(db, 'created_at')) setMeta(db, 'created_at', nowIso())
    // The mirror starts with an empty store, and the migration reads its facts from there. The
    // second reload below picks up what `ensureSelfEntity` may have changed in the source.
    await this.identity.reload()
    await this.#migrate()
    await ensureSelfEntity(this, scope.email)
    await this.identity.reload()
    queueReconcile(this)
    this.#sweepOnceADay()
  }

  start(): void {
    this.jobs.start()
    this.sync?.start()
    this.emitStatus(true)
    // the application may stay open for weeks
    const sweep = () => inBackground('memory', 'daily sweep not queued', () => this.#sweepOnceADay())
    // `unref` keeps this timer from holding the process open. The check runs every minute, but a
    // sweep is queued only when the date has changed.
    this.#dayTimer = setInterval(sweep, DAY_CHECK_MS).unref()
  }

  /**
   * The producers of work stop first and the database closes last. Events that come later end at
   * the `isOpen` checks.
   */
  close(): void {
    this.sync?.stop()
    this.jobs.stop()
    this.#closing.abort()
    clearTimeout(this.#statusTimer)
    clearInterval(this.#dayTimer)
    this.db.close()
  }

  lang(): MemoryLanguage {
    return this.#deps.uiLanguage()
  }

  ownerDisplayName(): string | null {
    const { store } = this.identity
    // A name of nothing but spaces counts as missing: the profile's name comes first, then that of
    // the self entity, then null.
    return store.profile?.name?.trim() || entityById(store, SELF_ID)?.name.trim() || null
  }

  names(): NameResolver {
    return nameResolver(this.db, this.ownerDisplayName(), this.lang())
  }

  readCtx(): ReadContext {
    return { db: this.db, names: this.names(), lang: this.lang() }
  }

  emitChanged(entityIds: Ids = [], projectIds: Ids = []): void {
    if (!this.db.isOpen) return
    this.#changed.tell()
    // Removes repeats through the Set and drops null, undefined and empty ids, since `flatMap`
    // flattens an empty array to nothing.
    const distinct = (ids: Ids) => [...new Set(ids)].flatMap(id => id || [])
    const changed = distinct(entityIds)
    // Changes made inside `automatically` don't renew summaries here.
    if (!isAutomatic()) renewSummaries(this, changed)
    // Ids starting with `project:` move to the project list even when they were passed as
    // entities. From entities `person:ann`, `project:a` and projects `project:b`, `project:a` come
    // the entity `person:ann` and the projects `project:b`, `project:a`.
    this.push('memory:changed', {
      entityIds: changed.filter(id => !id.startsWith('project:')),
      projectIds: distinct([...projectIds, ...changed.filter(id => id.startsWith('project:'))]),
      proposals: pendingProposalCount(this.db),
    })
  }

  emitStatus(force = false): void {
    if (!this.db.isOpen) return
    if (!force) {
      // With the last event sent at 10,000 and the clock at 10,500, the wait is 1,500 ms. If the
      // clock was set back to 4,000, it would be 8,000 ms, so the timer is capped at 2,000. `??=`
      // keeps a timer that is already running, so repeated calls can't push the event further
      // away.
      const wait = Math.max(0, this.#statusSentAt + STATUS_INTERVAL_MS - Date.now())
      this.#statusTimer ??= setTimeout(
        () => this.emitStatus(true),
        Math.min(wait, STATUS_INTERVAL_MS),
      ).unref()
      return
    }
    // A forced event also covers the one that was waiting. Clearing the field lets the next
    // unforced call set a new timer.
    clearTimeout(this.#statusTimer)
    this.#statusTimer = undefined
    this.#statusSentAt = Date.now()
    inBackground('memory', 'status not sent', () => this.push('memory:statusChanged', memoryStatus(this)))
  }

  onLocalChange(): void {
    this.sync?.noteLocalChange()
  }

  async catchUp(): Promise<void> {
    const { sync } = this
    if (!sync?.isBehind()) return
    // after the start, its keys may still be on their way
    while ((await sync.syncNow()).state === 'locked' && this.#waitsForKeys > 0 && !this.signal.aborted) {
      this.#waitsForKeys--
      await sleep(KEY_WAIT_MS)
    }
    // the contacts tell which meetings are excluded, and are otherwise followed a moment later
    await this.identity.reload()
  }

  onMeetingEvent(kind: MeetingEventKind, meetingId: string): void {
    // The cached list may be up to three seconds old, so it is dropped before the event is
    // handled.
    this.meetings.forget()
    onMeetingEvent(this, kind, meetingId)
  }

  /** When the meeting's memory was purged because it was deleted, here or on another device. */
  meetingTombstonedAt(meetingId: string): string | null {
    return (
      this.db.scalar<string>(
        `SELECT created_at FROM tombstones WHERE kind = 'meeting' AND ref = ?`,
        meetingId,
      ) ?? null
    )
  }

  recordUsage(report: UsageReport): void {
    recordUsage(this, report)
  }

  #sweepOnceADay(): void {
    const day = today()
    if (day === this.#sweptOn) return
    queueRetentionSweep(this, day)
    // Noted after queueing, so if that throws, the next check tries the same day again.
    this.#sweptOn = day
  }

  /** A failure leaves the identity store in charge of its facts; the next open tries again. */
  async #migrate(): Promise<void> {
    try {
      const path = this.#deps.identity.filePath()
      migrateVaultToDb(this.db, this.identity.store, path)
      // Settling the roles and taking over the cards succeed or fail together. The resulting
      // identity operations are asynchronous and follow once the transaction is done.
      const employers = this.db.tx(() => {
        settleRoles(this.db)
        return takeOverCards(this.db, this.identity.store)
      })
      this.migrated = true
      if (employers.length > 0) await this.identity.applyOps(employers)
    } catch (error) {
      // The error is kept rather than thrown, so `open` goes on and the memory stays usable.
      this.lastError = `migration failed: ${messageOf(error)}`
    }
  }

  #remoteChangesApplied(kinds: string[]): void {
    // Changes may still be reported after closing; they are then ignored.
    if (!this.db.isOpen) return
    inBackground('memory', 'remote changes not followed', async () => {
      // Settings come first, so that the steps below already work with the new ones.
      if (kinds.includes('settings')) this.settings = loadSettings(this.db)
      // Marked as automatic, so that this tidying isn't taken for an edit by the user.
      if (kinds.includes('item') || kinds.includes('relation')) automatically(() => settleRoles(this.db))
      // A meeting that was restored elsewhere may have arrived before the removal of its tombstone.
      if (kinds.includes('settings') || kinds.includes('tombstone')) queueReconcile(this)
      if (kinds.includes('entity') || kinds.includes('profile')) {
        // Taken before the reload replaces the store, because both steps after it compare the old
        // contacts with the new ones to find who has gone and who has come.
        const before = this.identity.store
        await this.identity.reload()
        await followPermanentDeletions(this, before)
        queueMeetingsOfNewcomers(this, before)
      }
      // Told last, when the settings and contacts are up to date. Without ids, the event still
      // carries the current number of proposals.
      this.emitChanged()
      this.emitStatus()
    })
    this.#deps.onRemoteApplied(kinds)
  }
}
