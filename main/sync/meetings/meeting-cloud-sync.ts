import { join } from 'node:path'
import type { PullResult } from '../../../bridge/sync.ts'
import { messageOf } from '../../../common/values.ts'
import { type AccountScope, checkedAccountId } from '../../basics/account-scope.ts'
import { isAbort } from '../../basics/in-background.ts'
import { Listeners } from '../../basics/listeners.ts'
import type { ChangedParts } from '../../library/meeting-register.ts'
import { mainText } from '../../texts/main-text.ts'
import { Backoff } from '../backoff.ts'
import { type PendingChange, PendingChanges } from './pending-changes.ts'
import { doPull, type PullOutcome } from './pull.ts'
import { cloudSyncDisabled, PUSH_ATTEMPTS, PUSH_DEBOUNCE_MS, pushRetryDelay } from './pull-rules.ts'
import { PushSkipped, pushMeeting, restoreRow, softDeleteRow } from './push.ts'
import { RecordingMediaSync } from './recording-media-sync.ts'
import { justAfter, type MeetingSyncDeps, SyncSession, timeAfter } from './session.ts'
import { findStranded, healTranscripts } from './side-passes.ts'

const AUTO_PULL_INTERVAL_MS = 25_000
const DELETION_LEAD_MS = 2000

export interface ActiveSync {
  session: SyncSession
  media: RecordingMediaSync
}

/**
 * Keeps the meetings of the signed-in account the same on all of its devices. A changed meeting is sealed and
 * upserted whole, after it was merged with what others changed. It hears of changes from the library itself, so
 * nobody who edits a meeting has to call it.
 */
export class MeetingCloudSync {
  readonly #deps: MeetingSyncDeps
  readonly #pendingByUser = new Map<string, PendingChanges>()
  readonly #pushedListeners = new Listeners<[meetingId: string]>('sync')
  readonly #pulledListeners = new Listeners<[]>('sync')
  /** The next push or soft delete of each meeting. */
  readonly #timers = new Map<string, NodeJS.Timeout>()
  readonly #background = new Set<Promise<unknown>>()
  #active: ActiveSync | null = null
  #pull: Promise<PullResult> | null = null
  #pullBackoff = new Backoff({ random: Math.random })
  #autoSyncTimer: NodeJS.Timeout | null = null

  constructor(deps: MeetingSyncDeps) {
    this.#deps = deps
    deps.recordings.cloud.beforeChange((...change) => this.#noteChange(...change))
    deps.trash.setCloudRestore((...deletion) => this.restoreCloudMeeting(...deletion))
  }

  followAccount({ userId, signal }: AccountScope): void {
    if (signal === this.#active?.session.signal) return
    this.#clearTimers()
    this.#pull = null
    this.#pullBackoff = new Backoff({ random: Math.random })
    const session = userId ? new SyncSession(this.#deps, { userId, signal }, this.#pendingOf(userId)) : null
    this.#active = session && { session, media: new RecordingMediaSync(session) }
  }

  /** Null while signed out or switched off. */
  active(): ActiveSync | null {
    return cloudSyncDisabled() ? null : this.#active
  }

  readonly onMeetingPushed = this.#pushedListeners.add

  /** Hears of every pull that has reached the backend. */
  readonly onPulled = this.#pulledListeners.add

  /** For a meeting that didn't come about by an edit or a save, such as an imported share. */
  queuePush(meetingId: string): Promise<void> {
    return this.#noteChange(meetingId, this.#active?.session.userId ?? null, 'edit')
  }

  /** One try, whose failure is thrown. */
  async pushOnce(meetingId: string): Promise<void> {
    if (cloudSyncDisabled()) throw new PushSkipped('meeting cloud sync disabled for isolated testing')
    if (!this.#active) throw new PushSkipped('not signed in — push did not run')
    const { session } = this.#active
    await session.pending.mark(meetingId, 'edit', Date.now())
    await this.#push(this.#active, meetingId)
  }

  /** Runs a pull, or joins the one in progress. */
  pullAll(): Promise<PullResult> {
    const active = this.active()
    if (!active) return Promise.resolve({ pulled: 0, total: 0 })
    if (this.#pull) return this.#pull
    const pull = this.#runPull(active, this.#pullBackoff).finally(() => {
      if (this.#pull === pull) this.#pull = null
    })
    this.#pull = pull
    return pull
  }

  /** A pull that begins after this call: the running one may have listed while the keys were locked. */
  async pullAfresh(): Promise<PullResult> {
    await this.#pull?.catch(() => {})
    return this.pullAll()
  }

  autoPullAllowed(): boolean {
    return this.#pullBackoff.canAttempt()
  }

  startAutoSync(onFailure: (error: unknown) => void, intervalMs = AUTO_PULL_INTERVAL_MS): void {
    if (cloudSyncDisabled()) return
    this.#autoSyncTimer ??= setInterval(() => {
      if (!this.#pull && this.autoPullAllowed()) this.pullAll().catch(onFailure)
    }, intervalMs).unref()
  }

  async deleteCloudMeeting(meetingId: string): Promise<void> {
    const active = this.active()
    if (active)
      await this.#withRetries(active, meetingId, 'cloud delete', () =>
        softDeleteRow(active.session, meetingId),
      )
  }

  async restoreCloudMeeting(meetingId: string, deletedAt?: string): Promise<void> {
    if (cloudSyncDisabled()) return
    const active = this.#active
    if (!active) throw new Error(mainText('trash.signInToRestore'))
    await restoreRow(active.session, meetingId, deletedAt)
    this.#schedulePush(active, meetingId)
  }

  /** When the work that pulls and pushes left running has ended. */
  async idle(): Promise<void> {
    while (this.#background.size) await Promise.all(this.#background)
  }

  /** Unsent changes are on disk and go up after the next start. */
  stop(): void {
    this.#clearTimers()
    clearInterval(this.#autoSyncTimer ?? undefined)
    this.#autoSyncTimer = null
  }

  async #noteChange(
    meetingId: string,
    userId: string | null,
    kind: PendingChange['kind'],
    { parts = ['*'], isAutomatic = false }: ChangedParts = {},
  ): Promise<void> {
    if (!userId || cloudSyncDisabled()) return
    const active = this.#active?.session.userId === userId ? this.#active : null
    const version = await active?.session.versionOf(meetingId)
    const pending = this.#pendingOf(userId)
    await pending.load()
    // what waits to be sent may be later than the row, if the server was put back to an older copy
    const latest = Math.max(Date.parse(version ?? '') || 0, pending.get(meetingId)?.at ?? 0)
    // a deletion also beats whatever other devices send by themselves meanwhile, such as a summary
    const at = timeAfter(latest) + (kind === 'delete' ? DELETION_LEAD_MS : 0)
    // another device may change the same part in the same millisecond
    const partAt = isAutomatic ? justAfter(version) : at + Math.random()
    await pending.mark(
      meetingId,
      kind,
      isAutomatic ? Math.ceil(partAt + Math.random() * 999) : at,
      Object.fromEntries(parts.map(part => [part, partAt])),
    )
    if (active && kind === 'edit') this.#schedulePush(active, meetingId)
  }

  #schedulePush(active: ActiveSync, meetingId: string): void {
    this.#schedule(meetingId, PUSH_DEBOUNCE_MS, async () => {
      if (active.session.pending.get(meetingId)?.kind !== 'edit') return
      await this.#withRetries(active, meetingId, 'push', () => this.#push(active, meetingId))
    })
  }

  async #push({ session, media }: ActiveSync, meetingId: string): Promise<void> {
    await pushMeeting(session, meetingId)
    session.notify('sync:pushed', { meetingId })
    this.#pushedListeners.tell(meetingId)
    this.#later(`[RecSync] reconcileOne failed for ${meetingId}`, () => media.reconcileOne(meetingId))
  }

  /** After the last attempt the change stays pending, and the next pull that gets through sends it. */
  async #withRetries(
    active: ActiveSync,
    meetingId: string,
    what: string,
    work: () => Promise<void>,
    attempt = 1,
  ): Promise<void> {
    try {
      await work()
    } catch (error) {
      if (active.session.signal.aborted) return
      if (error instanceof PushSkipped)
        return console.warn(`[Sync] push skipped (${error.message}):`, meetingId)
      if (attempt >= PUSH_ATTEMPTS) throw error
      const delay = pushRetryDelay(attempt)
      console.warn(
        `[Sync] ${what} failed (attempt ${attempt}/${PUSH_ATTEMPTS}) — retry in ${delay}ms: ${messageOf(error)}`,
      )
      this.#schedule(meetingId, delay, async () => {
        if (active.session.pending.get(meetingId))
          await this.#withRetries(active, meetingId, what, work, attempt + 1)
      })
    }
  }

  async #runPull(active: ActiveSync, backoff: Backoff): Promise<PullResult> {
    try {
      const outcome = await doPull(active.session)
      this.#followUp(active, outcome)
      if (outcome.fetchError) throw outcome.fetchError
      backoff.recordSuccess()
      this.#pulledListeners.tell()
      return { pulled: outcome.pulled, total: outcome.total }
    } catch (error) {
      active.session.signal.throwIfAborted()
      const seconds = Math.round(backoff.recordFailure() / 1000)
      console.warn(
        `[Sync] pull failed (${backoff.failures} in a row); next automatic pull in ${seconds}s: ${messageOf(error)}`,
      )
      throw error
    }
  }

  #followUp(active: ActiveSync, outcome: PullOutcome): void {
    const { session, media } = active
    this.#later('[Sync] cloud delete failed:', async () => {
      for (const [id, at] of outcome.toDelete) await softDeleteRow(session, id, at)
    })
    this.#later('[Sync] pending pushes failed:', async () => {
      for (const id of outcome.toPush) {
        if (!session.masterKey() || session.signal.aborted) return
        await this.#push(active, id).catch(error => console.warn('[Sync] push failed:', id, messageOf(error)))
      }
    })
    this.#later('[Sync] stranded check failed:', () => this.#pushStranded(active, outcome))
    this.#later('[Sync] transcript heal failed:', () => healTranscripts(session, outcome.toHeal))
    this.#later('[Sync] recording reconcile failed:', async () => {
      await media.downloadNewRecordings(outcome.created)
      if (outcome.fetchError) return
      const { downloaded, uploaded } = await media.reconcileAll()
      if (downloaded || uploaded)
        console.log(`[Sync] recordings: ${downloaded} downloaded, ${uploaded} uploaded`)
    })
  }

  async #pushStranded(active: ActiveSync, { local, listedIds }: PullOutcome): Promise<void> {
    const { session } = active
    for (const id of await findStranded(session, local, listedIds)) {
      if (!(await session.library.findMeeting(id))) continue
      console.log('[Sync] pushing stranded meeting', id)
      // the row that the server lost must not come back as a new edit
      const push = session.syncedAt.get(id)
        ? this.#push(active, id)
        : this.#noteChange(id, session.userId, 'edit')
      await push.catch(error => console.warn('[Sync] push failed:', id, messageOf(error)))
    }
  }

  #schedule(meetingId: string, delayMs: number, work: () => Promise<void>): void {
    clearTimeout(this.#timers.get(meetingId))
    const run = () => {
      this.#timers.delete(meetingId)
      this.#later('[Sync] push failed:', work)
    }
    this.#timers.set(meetingId, setTimeout(run, delayMs).unref())
  }

  #clearTimers(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
  }

  /** Being offline is no error, so these failures stay out of the error log. */
  #later(failure: string, work: () => Promise<unknown>): void {
    const done = work()
      .catch(error => isAbort(error) || console.warn(failure, messageOf(error)))
      .finally(() => this.#background.delete(done))
    this.#background.add(done)
  }

  #pendingOf(userId: string): PendingChanges {
    const file = `meeting-sync-pending-${checkedAccountId(userId)}.json`
    const pending = this.#pendingByUser.get(userId) ?? new PendingChanges(join(this.#deps.userData, file))
    this.#pendingByUser.set(userId, pending)
    return pending
  }
}
