/*
 * Ties the pulling of meetings to the events that call for it: the start, an unlock and a change
 * of account. Each of them runs catchUp, which pulls afresh, then tells the listeners, then lets
 * the account's encryption migration run. followAccount replaces the migration whenever the active
 * session changes, so the handlers and catchUp work on the one that is current when they read it.
 * Until startDeferred has run, a change of account only prepares this state and pulls nothing.
 */
import type { PullResult } from '../../bridge/sync.ts'
import type { MemorySyncStatus } from '../../common/memory/status.ts'
import { messageOf } from '../../common/values.ts'
import { BackendError } from '../accounts/backend-client.ts'
import { UNREACHABLE } from '../accounts/hosted-service.ts'
import type { KeyService } from '../accounts/keys/key-service.ts'
import { logErrorOnce } from '../basics/error-log.ts'
import { inBackground, isAbort } from '../basics/in-background.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import { MeetingCloudSync } from './meetings/meeting-cloud-sync.ts'
import type { MediaRow } from './meetings/meeting-table.ts'
import type { MeetingSyncDeps } from './meetings/session.ts'
import { E2eeMigration, NO_PROGRESS } from './migration/e2ee-migration.ts'

interface SyncDeps extends MeetingSyncDeps {
  keys: MeetingSyncDeps['keys'] & Pick<KeyService, 'onUnlock'>
  /** Runs a cycle of the memory's sync; nothing while no memory is open. */
  syncMemory: () => Promise<MemorySyncStatus | undefined>
  syncIntervalMs: number | undefined
}

interface SyncSubsystem extends Subsystem {
  meetings: MeetingCloudSync
  pullAll: () => Promise<PullResult>
  /** Hears when the pull after a start, an unlock or a change of account has succeeded. */
  onCaughtUp: (listener: () => void) => void
  /** Likewise, once the memory with its contacts has arrived too. */
  onAllCaughtUp: (listener: () => void) => void
  deleteCloudMeeting: (meetingId: string) => Promise<void>
  downloadCloudRecordings: (row: MediaRow, folder: string) => Promise<unknown>
}

/** The meetings and their recordings; the memory has its own sync in "records". */
export function createSyncSubsystem(deps: SyncDeps): SyncSubsystem {
  const meetings = new MeetingCloudSync(deps)
  let migration: E2eeMigration | null = null
  let isStarted = false
  const caughtUpListeners: Array<() => void> = []

  // A failed pull ends here, so neither the listeners nor the migration run on meetings that may
  // be out of date. A failed migration is only logged, as the pull itself has succeeded by then.
  const catchUp = async () => {
    try {
      await meetings.pullAfresh()
    } catch (error) {
      return reportPullFailure(error)
    }
    for (const listener of caughtUpListeners) listener()
    await migration?.run().catch(error => console.warn('[E2EE-Migration] run failed:', messageOf(error)))
  }

  return {
    meetings,
    pullAll: () => meetings.pullAll(),
    onCaughtUp: listener => caughtUpListeners.push(listener),
    // The session is noted before the memory syncs and compared afterwards, so a change of account
    // in between keeps the listener from hearing about the wrong one. An undefined state, as when
    // no memory is open, still counts as caught up; only 'error' and 'locked' hold the call back.
    onAllCaughtUp: listener =>
      caughtUpListeners.push(() =>
        inBackground('sync', 'catching up failed', async () => {
          const before = meetings.active()
          const state = (await deps.syncMemory())?.state
          if (meetings.active() === before && state !== 'error' && state !== 'locked') listener()
        }),
      ),
    deleteCloudMeeting: meetingId => meetings.deleteCloudMeeting(meetingId),
    downloadCloudRecordings: async (row, folder) =>
      meetings.active()?.media.downloadCloudRecordings(row, folder),
    registerHandlers: handle => {
      handle('sync', { pullNow: () => meetings.pullAll() })
      handle('e2ee', {
        // Without an active session there is no migration, and the page gets NO_PROGRESS instead
        // of an error.
        migrate: () => migration?.run() ?? NO_PROGRESS,
        migrationStatus: () => migration?.getProgress() ?? NO_PROGRESS,
        failedDetails: () => migration?.getFailedDetails() ?? [],
      })
    },
    followAccount: scope => {
      const before = meetings.active()
      meetings.followAccount(scope)
      const active = meetings.active()
      // The same session keeps its migration, along with the progress and failures that the
      // handlers read from it.
      if (active === before) return
      migration = active && new E2eeMigration(meetings, active)
      if (isStarted) void catchUp()
    },
    startDeferred: () => {
      isStarted = true
      deps.keys.onUnlock(() => void catchUp())
      meetings.startAutoSync(reportPullFailure, deps.syncIntervalMs)
      return catchUp()
    },
    quit: () => meetings.stop(),
  }
}

/**
 * Being offline or cancelled is ordinary for a pull that nobody asked for, so neither is logged as
 * an error.
 */
function reportPullFailure(error: unknown): void {
  const isOffline = error instanceof BackendError && error.code === UNREACHABLE
  if (!isOffline && !isAbort(error)) logErrorOnce('sync', 'automatic pull failed', error)
}
