import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { PullResult } from '../../../bridge/sync.ts'
import { DAY_MS } from '../../../common/clock.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { isUntitledTitle } from '../../../common/meeting-title.ts'
import { messageOf } from '../../../common/values.ts'
import { exists, readMetadata } from '../../library/meeting-folder.ts'
import { inBatches } from '../../library/meeting-index.ts'
import { applyRow } from './apply-row.ts'
import type { ListedRow } from './meeting-table.ts'
import {
  fetchableRows,
  isNewerTimestamp,
  type LocalVersions,
  rowsSetBack,
  rowsToFetch,
} from './pull-rules.ts'
import { batchIdsByDuration, type CloudMeetingRow, isEncryptedRow, openMeetingRow } from './rows.ts'
import type { SyncSession } from './session.ts'
import { deletedHere, needsTranscriptHeal, trashDeletedElsewhere } from './side-passes.ts'

const PULLED_EVENT_INTERVAL_MS = 200

/** What a pull did, and what it leaves to be done in the background. */
export interface PullOutcome extends PullResult {
  local: MeetingIndexEntry[]
  listedIds: Set<string>
  /** And when they were deleted. */
  toDelete: Map<string, number>
  /** Without those whose newer row couldn't be looked at. */
  toPush: string[]
  toHeal: CloudMeetingRow[]
  created: Array<{ row: CloudMeetingRow; folder: string }>
  /** The rows read before it were still applied. */
  fetchError?: Error
}

export async function doPull(session: SyncSession): Promise<PullOutcome> {
  await session.pending.load()
  // read before the listing, so that a push in between doesn't look like a row that was set back
  const local = await session.library.getMeetingsList()
  const versions = await localVersions(session, local)
  // a copy of its folder has come into the list since, and goes to the trash below
  for (const { id, found } of local) {
    const change = found && session.pending.get(id)
    if (change && change.kind === 'delete')
      await session.table.softDelete(id, new Date(change.at).toISOString())
  }
  const listed = await session.table.listLive()
  const listedIds = new Set(listed.map(({ id }) => id))
  const localIds = new Set(versions.syncedAt.keys())

  const toDelete = await deletedHere(
    session,
    listed.filter(({ id }) => !localIds.has(id)),
  )
  const trashed = await trashDeletedElsewhere(session, localIds, listedIds).catch(error => {
    console.warn('[Sync] deleted elsewhere check failed:', messageOf(error))
    return []
  })
  await setImmediate()
  const live = listed.filter(({ id }) => !toDelete.has(id))
  const fetchable = fetchableRows(live, session.masterKey() !== null)
  if (fetchable.length < live.length) {
    const reason = 'encryption locked (skipped before download; they appear on unlock)'
    console.log(`[Sync] ${live.length - fetchable.length} encrypted meetings not fetched — ${reason}`)
  }
  const wanted = await withoutUnreachable(session, rowsToFetch(fetchable, versions), local)
  const { unread, ...fetched } = await fetchFullRows(session, wanted, fetchable)

  for (const id of trashed) localIds.delete(id)
  const toPush = new Set(rowsSetBack(fetchable, versions))
  for (const [id, change] of session.pending.entries()) {
    if (localIds.has(id)) toPush.add(id)
    else if (change.kind === 'delete' && !listedIds.has(id) && change.at < Date.now() - RESTORABLE_MS) {
      await session.pending.clear(id, change)
    }
  }
  return {
    ...fetched,
    pulled: fetched.created.length,
    total: fetchable.length,
    local,
    listedIds,
    toDelete,
    toPush: [...toPush].filter(id => !unread.has(id)),
  }
}

/** So long after a deletion no other device has the meeting in its trash any more. */
const RESTORABLE_MS = 31 * DAY_MS

async function localVersions(session: SyncSession, local: MeetingIndexEntry[]): Promise<LocalVersions> {
  const ghosts = new Map<string, string | undefined>()
  const unknown = local.filter(({ id, title }) => !session.syncedAt.has(id) || isUntitledTitle(title))
  await inBatches(unknown, async ({ id, folder_path, synced_at }) => {
    const metadata = await readMetadata(folder_path)
    const isWhole = await exists(join(folder_path, 'transcript.json'))
    // another program may have brought the files while Tavrine was closed
    const isBrought = synced_at && isNewerTimestamp(metadata?.synced_at, synced_at)
    const version = isBrought ? synced_at : metadata?.synced_at
    if (!session.syncedAt.has(id)) session.syncedAt.set(id, isWhole ? version : undefined)
    if (await session.library.cloud.isGhostFolder(folder_path, metadata))
      ghosts.set(id, metadata?.ghost_checked_at)
  })
  await setImmediate()
  const gone = await removedFolders(session, local)
  // the rows of found meetings are read once, to learn what they lack
  const versions = local.map(
    ({ id, found, folder_path }) =>
      [id, found || gone.has(folder_path) ? undefined : session.syncedAt.get(id)] as const,
  )
  return { syncedAt: new Map(versions), ghosts }
}

/** Deleted or moved by hand. A folder is read once for all the meetings in it. */
async function removedFolders({ library }: SyncSession, local: MeetingIndexEntry[]): Promise<Set<string>> {
  const folders = new Set(local.map(({ folder_path }) => folder_path))
  for (const parent of new Set(Array.from(folders, dirname)))
    for (const name of await readdir(parent).catch(() => [])) folders.delete(join(parent, name))
  const missing = [...folders]
  const areGone = await inBatches(missing, folder => library.isFolderGone(folder))
  return new Set(missing.filter((_, i) => areGone[i]))
}

/** A local meeting whose disk is away can't take its row in, and every pull would fetch that again. */
async function withoutUnreachable(
  { library }: SyncSession,
  ids: string[],
  local: MeetingIndexEntry[],
): Promise<string[]> {
  const folders = new Map(local.map(({ id, folder_path }) => [id, folder_path]))
  const canTakeIn = await inBatches(ids, async id => {
    const folder = folders.get(id)
    if (!folder || (await exists(folder)) || (await library.isFolderGone(folder))) return true
    return (await library.meetingFolder(id)) !== null
  })
  return ids.filter((_, i) => canTakeIn[i])
}

/** Applies each batch as it arrives, so that a first pull never holds all transcripts in memory. */
async function fetchFullRows(session: SyncSession, ids: string[], listed: ListedRow[]) {
  const created: PullOutcome['created'] = []
  const toHeal: CloudMeetingRow[] = []
  const updated: string[] = []
  const unread = new Set(ids)
  const durations = new Map(ids.length ? listed.map(row => [row.id, row.duration_seconds]) : [])
  let fetchError: Error | undefined
  let lastEventAt = -Infinity
  let locked = 0

  const apply = async (sealed: CloudMeetingRow) => {
    const masterKey = session.masterKey()
    if (isEncryptedRow(sealed) && !masterKey) return void locked++
    // a key that the backend names would be one that it knows
    const plain = { ...sealed, content_key: undefined }
    const row = masterKey && isEncryptedRow(sealed) ? await openOrSkip(masterKey, sealed) : plain
    if (!row) return
    const result = await applyRow(session, row)
    if (result.kind === 'updated') updated.push(row.id)
    const { id, audio_url, video_url } = row
    if (result.kind === 'created') created.push({ row: { id, audio_url, video_url }, folder: result.folder })
    if (result.kind === 'created' && performance.now() - lastEventAt > PULLED_EVENT_INTERVAL_MS) {
      lastEventAt = performance.now()
      session.notify('sync:pulled', { pulled: created.length })
    }
    if (needsTranscriptHeal(session, row)) toHeal.push({ id, audio_url })
  }

  for (const batch of batchIdsByDuration(ids, durations)) {
    const rows = await session.table.readLive(batch).catch(error => {
      const progress = `${ids.length - unread.size} of ${ids.length} rows`
      fetchError = new Error(`full-row fetch stopped after ${progress}: ${messageOf(error)}`)
    })
    if (!rows) break
    for (const id of batch) unread.delete(id)
    for (const row of rows) {
      session.signal.throwIfAborted()
      await apply(row).catch(error => console.error('[Sync] failed to sync', row.id, messageOf(error)))
    }
    // not only at the end: until it hears of them, a page corrects what it had before
    if (updated.length) session.notify('sync:updated', { ids: updated.splice(0) })
  }
  if (locked) console.log(`[Sync] ${locked} encrypted meetings skipped — encryption locked`)
  if (created.length) session.notify('sync:pulled', { pulled: created.length })
  return { created, toHeal, unread, fetchError }
}

async function openOrSkip(masterKey: Uint8Array, row: CloudMeetingRow): Promise<CloudMeetingRow | null> {
  try {
    return (await openMeetingRow(masterKey, row)).row
  } catch (error) {
    console.warn('[Sync] failed to decrypt row', row.id, messageOf(error))
    return null
  }
}
