import type { MeetingEventKind, MeetingSpeaker, Utterance } from '../../../common/meeting.ts'
import type { BackendApi } from '../../accounts/backend-api.ts'
import type { BackendClient } from '../../accounts/backend-client.ts'
import type { KeyService } from '../../accounts/keys/key-service.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import type { Push } from '../../basics/push.ts'
import { readMetadata } from '../../library/meeting-folder.ts'
import type { MeetingTrash } from '../../library/meeting-trash.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { BlobClient } from '../blobs/blob-client.ts'
import { MeetingTable } from './meeting-table.ts'
import type { PendingChanges } from './pending-changes.ts'

/** Ten long transcripts on a slow line. */
const REQUEST_TIMEOUT_MS = 120_000

export interface MeetingSyncDeps {
  userData: string
  recordings: RecordingService
  trash: MeetingTrash
  keys: Pick<KeyService, 'getSharedKey' | 'currentUserId'>
  getClient: () => Pick<BackendClient, 'scopedTo'>
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>
  blobs: BlobClient
  transcribeBytes: (
    audio: Uint8Array,
  ) => Promise<{ utterances: Utterance[]; speakers: MeetingSpeaker[] } | null | undefined>
  /** When the memory recorded the meeting as deleted, if it did. */
  tombstonedAt: (meetingId: string) => string | null
  /** A row has replaced the local meeting, which the library announces to nobody. */
  onOverwritten: (change: MeetingEventKind, meetingId: string) => void
  /** For a meeting that another device deleted, which may not have known of this link. */
  revokeShare: (shareId: string, userId: string) => Promise<void>
  notify: Push
}

/**
 * What the sync knows of one signed-in account; a change of account starts a new one. The library always works
 * on the current account, so `signal` is checked right before every write to it.
 */
export class SyncSession {
  readonly deps: MeetingSyncDeps
  readonly userId: string
  readonly signal: AbortSignal
  readonly table: MeetingTable
  readonly pending: PendingChanges
  /** Caches each meeting's "synced_at", so that a pull doesn't open thousands of files. */
  readonly syncedAt = new Map<string, string | undefined>()
  /** A push, a soft delete and the applying of a row never overlap for one meeting. */
  readonly rowLock = new KeyedLock()
  readonly healAttempted = new Set<string>()
  readonly strandedChecked = new Set<string>()
  lastDeletedCheckKey: string | null = null

  constructor(
    deps: MeetingSyncDeps,
    scope: { userId: string; signal: AbortSignal },
    pending: PendingChanges,
  ) {
    this.deps = deps
    this.userId = scope.userId
    this.signal = scope.signal
    this.table = new MeetingTable(deps.getClient().scopedTo(scope, REQUEST_TIMEOUT_MS), scope.userId)
    this.pending = pending
  }

  /** The "synced_at" of a meeting, also before the first pull. */
  async versionOf(meetingId: string): Promise<string | undefined> {
    const { recordings } = this.deps
    if (!this.syncedAt.has(meetingId)) {
      const folder = await recordings.getMeetingFolderPath(meetingId)
      const metadata = folder && (await readMetadata(folder))
      if (metadata) this.syncedAt.set(meetingId, metadata.synced_at)
    }
    return this.syncedAt.get(meetingId)
  }

  /** The library, as long as it is this account's. */
  get library(): RecordingService {
    this.signal.throwIfAborted()
    return this.deps.recordings
  }

  masterKey(): Uint8Array | null {
    return this.deps.keys.currentUserId() === this.userId ? this.deps.keys.getSharedKey() : null
  }

  async bearer(): Promise<string> {
    const token = await this.deps.backend.getSupabaseBearer()
    this.signal.throwIfAborted()
    return token
  }

  notify: Push = (channel, ...payload) => {
    if (!this.signal.aborted) this.deps.notify(channel, ...payload)
  }
}

/** Later than the version before, but earlier than anything that a user does to it. */
export function justAfter(version: string | null | undefined): number {
  const before = Date.parse(version ?? '')
  return before ? before + Math.random() : Date.now()
}

/** Now, unless this clock is behind the one that stamped the version before. */
export function timeAfter(version: string | number | null | undefined): number {
  const before = typeof version === 'number' ? version : Date.parse(version ?? '') || 0
  const now = Date.now()
  return now > before ? now : stampAfter(before)
}

/** Two devices that follow the same version must not arrive at the same stamp, or neither would fetch the other's. */
export function stampAfter(before: number): number {
  return before + 1 + Math.floor(Math.random() * 1000)
}
