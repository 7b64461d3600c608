/*
 * Takes an account's cloud meetings that are still readable and turns them, one after another,
 * into their encrypted form, while a journal on disk records what is done, failed or waiting for
 * deletion. A run pulls first, lists the rows, retries old deletions and then works through the
 * pending meetings: seal or adopt the row, replace its media, delete the old objects, mark it
 * done. That order matters, because an object may go only once its encrypted successor is in the
 * row. An error stays with its meeting and the loop goes on, unless the session was aborted.
 */
import { join } from 'node:path'
import type { MigrationFailure, MigrationProgress } from '../../../bridge/e2ee.ts'
import { isRecord, messageOf } from '../../../common/values.ts'
import { checkedAccountId } from '../../basics/account-scope.ts'
import { readJsonFile, replaceJsonFile } from '../../basics/atomic-file.ts'
import { isEncryptedMediaUrl } from '../../library/media-url.ts'
import type { ActiveSync, MeetingCloudSync } from '../meetings/meeting-cloud-sync.ts'
import type { MigrationRow } from '../meetings/meeting-table.ts'
import { withoutTranslations } from '../meetings/merge-row.ts'
import { findMediaFile, MEDIA_KINDS } from '../meetings/recording-media-sync.ts'
import { isEncryptedRow, openMeetingRow } from '../meetings/rows.ts'
import type { SyncSession } from '../meetings/session.ts'
import {
  addCleanup,
  type Cleanup,
  clearCleanup,
  complete,
  hasLeftovers,
  isJournalOf,
  type MigrationJournal,
  markDone,
  markFailed,
  newJournal,
  pendingMigrationIds,
  pruneFailures,
} from './journal.ts'

/** Earlier builds had this one file for whichever account ran last. */
const SHARED_JOURNAL = 'e2ee-migration.json'
const DELETE_TIMEOUT_MS = 60_000

/**
 * Converts one account's cloud meetings from before the encryption: seals their rows, uploads their recordings
 * encrypted and deletes the readable ones. A journal lets an interrupted run resume.
 */
export class E2eeMigration {
  readonly #sync: Pick<MeetingCloudSync, 'pullAfresh' | 'pushOnce'>
  readonly #active: ActiveSync
  readonly #session: SyncSession
  /**
   * Keeps runs from overlapping; two of them would each hold their own copy of the journal and
   * overwrite the other's entries.
   */
  #running = false
  #lastProgress: MigrationProgress = NO_PROGRESS

  constructor(sync: Pick<MeetingCloudSync, 'pullAfresh' | 'pushOnce'>, active: ActiveSync) {
    this.#sync = sync
    this.#active = active
    this.#session = active.session
  }

  getProgress(): MigrationProgress {
    return this.#lastProgress
  }

  /**
   * Reads the journal from disk and not the last progress, so failures from before a restart show
   * up too. The times are ISO strings of one format, so comparing them as text puts the latest
   * first.
   */
  async getFailedDetails(): Promise<MigrationFailure[]> {
    return Object.entries((await this.#load()).failed)
      .map(([meetingId, failure]) => ({ meetingId, ...failure }))
      .sort((a, b) => b.at.localeCompare(a.at))
  }

  /**
   * Without a master key, or while another run is going, this starts nothing and returns the last
   * progress. An error that ends the run reaches the caller, but only after the finally block has
   * reported the run as stopped.
   */
  async run(): Promise<MigrationProgress> {
    if (this.#running || !this.#session.masterKey()) return this.#lastProgress
    this.#running = true
    try {
      await this.#migrateAll()
    } finally {
      this.#running = false
      this.#report({ ...this.#lastProgress, running: false })
    }
    return this.#lastProgress
  }

  async #migrateAll(): Promise<void> {
    const { table, signal } = this.#session
    // #adoptExistingCiphertext counts on this pull: an edit still pending after it is taken to be
    // newer than the cloud row.
    await this.#sync.pullAfresh()
    const rows = await table.listForMigration()
    const candidates = new Map(rows.filter(needsMigration).map(row => [row.id, row]))
    // A row can hold ciphertext without showing an enc_key, and either sign sends the meeting down
    // the adopting path. With no candidates the query is skipped.
    const withCiphertext = new Set(
      candidates.size ? (await table.listWithCiphertext()).map(({ id }) => id) : [],
    )
    const total = candidates.size
    const loaded = await this.#load()
    let journal = pruneFailures(loaded, [...candidates.keys()])
    const pending = pendingMigrationIds(journal, [...candidates.keys()])
    journal = await this.#cleanUpLeftovers(journal, rows, pending)
    // The same object as was loaded means that neither pruning nor clean-up changed anything, so
    // there is nothing to write. An account with nothing to migrate and no journal therefore gets
    // no file.
    if (journal === loaded && pending.length === 0 && !hasLeftovers(journal)) {
      this.#lastProgress = { running: false, total, done: total, failed: 0, completedAt: journal.completedAt }
      return
    }

    // Reads the journal variable at each call, so the numbers follow every reassignment below.
    const count = () => ({
      total,
      done: Object.keys(journal.done).length,
      failed: Object.keys(journal.failed).length,
    })
    this.#report({ running: true, ...count() })
    for (const row of pending.flatMap(id => candidates.get(id) ?? [])) {
      const plain = plainObjects(row)
      // Must be on disk before #migrateMeeting overwrites the urls in the cloud row; after a crash
      // in between, the journal is what still names the old objects.
      if (plain.urls.length) journal = await this.#save(addCleanup(journal, row.id, plain))
      try {
        await this.#migrateMeeting(row, withCiphertext.has(row.id))
        // Taken from the journal and not from plain, because it may hold more. If the audio was
        // replaced last time and the video failed, the row now yields the video alone, while the
        // entry has both urls.
        const cleanup = journal.cleanup?.[row.id]
        if (cleanup) await this.#deleteOldBlobs(row.id, cleanup)
        // Reached only if the deletion went through or there was none to do. A failed deletion
        // lands in the catch, which keeps the clean-up entry.
        journal = markDone(clearCleanup(journal, row.id), row.id)
      } catch (error) {
        // Throws if the session was aborted, so that the interruption isn't recorded as this
        // meeting's failure.
        signal.throwIfAborted()
        console.error('[E2EE-Migration] meeting failed:', row.id, messageOf(error))
        journal = markFailed(journal, row.id, messageOf(error))
      }
      await this.#save(journal)
      this.#report({ running: true, ...count() })
    }
    journal = await this.#save(complete(journal))
    const { done, failed } = count()
    this.#lastProgress = { running: false, total, done, failed, completedAt: journal.completedAt }
    console.log(`[E2EE-Migration] run complete: ${done}/${total} migrated, ${failed} failed`)
  }

  /**
   * Retries deletions for meetings that aren't pending. The pending ones are left to the main
   * loop, which deletes after replacing. A deletion that fails here is logged, and its entry stays
   * for the next run.
   */
  async #cleanUpLeftovers(
    given: MigrationJournal,
    rows: MigrationRow[],
    pending: string[],
  ): Promise<MigrationJournal> {
    let journal = given
    // A url that a row still points at is not deleted here, even if the journal lists it. An entry
    // with nothing but such urls is cleared without a request.
    const inUse = new Set(rows.flatMap(row => [row.audio_url, row.video_url]))
    for (const [id, { kinds, urls }] of Object.entries(given.cleanup ?? {})) {
      if (pending.includes(id)) continue
      try {
        const unused = urls.filter(url => !inUse.has(url))
        if (unused.length) await this.#deleteOldBlobs(id, { kinds, urls: unused })
        journal = await this.#save(clearCleanup(journal, id))
      } catch (error) {
        console.warn('[E2EE-Migration] stale plaintext cleanup failed:', id, messageOf(error))
      }
    }
    return journal
  }

  async #migrateMeeting(row: MigrationRow, hasCiphertext: boolean): Promise<void> {
    const { session, media } = this.#active
    const { id } = row
    const folder = await session.library.meetingFolder(id)
    if (!folder) throw new Error('meeting not materialized locally')
    if (row.enc_key || hasCiphertext) await this.#adoptExistingCiphertext(id)
    else await this.#sync.pushOnce(id)
    for (const kind of plainObjects(row).kinds) {
      const column = `${kind}_url` as const
      await media.downloadCloudRecordings({ id, [column]: row[column] }, folder)
      const file = await findMediaFile(folder, kind)
      // Stops before the upload and before any deletion, so the readable cloud copy stays while
      // there is no local file to replace it from.
      if (!file) throw new Error(`plaintext cloud ${kind} could not be localized`)
      const url = await media.uploadEncrypted(id, kind, file, folder)
      if (!url) throw new Error(`encrypted ${kind} re-upload failed`)
      // Written after each medium and not once at the end: if the audio succeeds and the video
      // fails, the next run finds only the video left to do.
      await session.table.update(id, { [column]: url })
    }
  }

  /** Another device has sealed the row already; it is never written from here. */
  async #adoptExistingCiphertext(id: string): Promise<void> {
    const session = this.#session
    const masterKey = session.masterKey()
    if (!masterKey) throw new Error('encryption locked — cannot adopt existing ciphertext')
    const sealed = await session.table.read(id)
    if (!sealed) throw new Error('cloud row missing during ciphertext adopt')
    if (!isEncryptedRow(sealed))
      throw new Error('ciphertext-bearing row failed v2 classification — refusing to touch it')
    const { row } = await openMeetingRow(masterKey, sealed)
    await session.library.cloud.setContentKey(id, row.content_key ?? '')
    // an edit that waits for its push is newer than the row, or the pull would have replaced it
    const isWritten = await session.library.cloud.reconcileMeetingFromCloud(id, () =>
      session.pending.get(id) ? null : withoutTranslations(row),
    )
    // Skipped when the local meeting wasn't written, so that the row's time isn't recorded for
    // content that was not taken over.
    if (isWritten) session.syncedAt.set(id, row.updated_at ?? undefined)
  }

  /**
   * Throws on a response that isn't ok; both callers then keep the journal entry, and a later run
   * tries again.
   */
  async #deleteOldBlobs(meetingId: string, cleanup: Cleanup): Promise<void> {
    const { deps, signal } = this.#session
    const response = await deps.backend.request('/api/blob/delete', {
      body: { meetingId, ...cleanup, sweepParts: true },
      account: signal,
      timeoutMs: DELETE_TIMEOUT_MS,
    })
    if (!response.ok) throw new Error(`plaintext blob delete failed (${response.status})`)
  }

  #report(progress: MigrationProgress): void {
    this.#lastProgress = progress
    this.#session.notify('e2ee:migration', progress)
  }

  #path(): string {
    const { deps, userId } = this.#session
    return join(deps.userData, `e2ee-migration-${checkedAccountId(userId)}.json`)
  }

  /**
   * The account's own file comes first, and the shared one counts only if it names this user.
   * Saving goes to the own file alone, so once that exists and is valid the shared one is no
   * longer consulted.
   */
  async #load(): Promise<MigrationJournal> {
    const { deps, userId } = this.#session
    for (const path of [this.#path(), join(deps.userData, SHARED_JOURNAL)]) {
      const stored = await readJsonFile(path, isRecord)
      if (isJournalOf(stored, userId)) return stored
    }
    return newJournal(userId)
  }

  /**
   * Returns the journal even when the write failed, so the run goes on with the state in memory. A
   * restart would then resume from the last version that reached the disk.
   */
  async #save(journal: MigrationJournal): Promise<MigrationJournal> {
    await replaceJsonFile(this.#path(), journal, { mode: 0o600 }).catch(error =>
      console.warn('[E2EE-Migration] journal write failed:', messageOf(error)),
    )
    return journal
  }
}

/**
 * The class above uses this as a field's initial value, which is evaluated for each new instance
 * and not when the class is defined, so it may be declared later.
 */
export const NO_PROGRESS: MigrationProgress = { running: false, total: 0, done: 0, failed: 0 }

/**
 * A missing url counts as nothing to clean up. A row with a readable audio_url and an encrypted
 * video_url gives the kind audio and that one url.
 */
function plainObjects(row: MigrationRow): Cleanup {
  const urlOf = (kind: (typeof MEDIA_KINDS)[number]) => row[`${kind}_url`] ?? ''
  const kinds = MEDIA_KINDS.filter(kind => urlOf(kind) && !isEncryptedMediaUrl(urlOf(kind)))
  return { kinds, urls: kinds.map(urlOf) }
}

/**
 * A sealed row still counts while one of its media is readable, which brings back a meeting whose
 * upload failed after its row was sealed.
 */
function needsMigration(row: MigrationRow): boolean {
  return !isEncryptedRow(row) || plainObjects(row).urls.length > 0
}
