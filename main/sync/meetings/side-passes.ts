import { buffer } from 'node:stream/consumers'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { isPublishedHere } from '../../../common/share.ts'
import { messageOf } from '../../../common/values.ts'
import { isEncryptedMediaUrl } from '../../library/media-url.ts'
import { plainMedia } from '../media/transfer.ts'
import type { ListedRow } from './meeting-table.ts'
import { isNewerTimestamp, missingIds, strandedCandidates } from './pull-rules.ts'
import { restoreRow } from './push.ts'
import type { CloudMeetingRow } from './rows.ts'
import type { SyncSession } from './session.ts'

const HEAL_AUDIO_MAX_BYTES = 4 * 1024 * 1024

/** Of live rows without a local meeting, those that were deleted after the row last changed; and when that was. */
export async function deletedHere(session: SyncSession, notLocal: ListedRow[]): Promise<Map<string, number>> {
  const deleted = new Map<string, number>()
  for (const { id, updated_at } of notLocal) {
    const change = session.pending.get(id)
    // a tombstone may bear the later time at which another device heard of the deletion
    const deletedAt =
      change?.kind === 'delete' ? change.at : Date.parse(session.deps.tombstonedAt(id) ?? '') || 0
    if (deletedAt === 0) continue
    const changedAt = Date.parse(updated_at ?? '') || 0
    const trashed = await session.deps.trash.versionOf(id)
    // Another device deleted it. A restore gives the row a new time; without one, only the server has forgotten that.
    const isDeleted = trashed ? !isNewerTimestamp(updated_at, trashed.syncedAt) : deletedAt > changedAt
    // a later time would beat a restore that this device hasn't heard of
    if (isDeleted) deleted.set(id, Math.max(Date.parse(trashed?.deletedAt ?? '') || deletedAt, changedAt))
  }
  return deleted
}

/** Moves local meetings whose row another device soft-deleted to the trash; returns their ids. */
export async function trashDeletedElsewhere(
  session: SyncSession,
  localIds: ReadonlySet<string>,
  listedIds: ReadonlySet<string>,
): Promise<string[]> {
  const missing = missingIds(localIds, listedIds)
  const key = missing.sort().join(',')
  if (key === session.lastDeletedCheckKey) return []
  const rows = await session.table.findAmong(missing)
  // only "none of them has a row" stays true until this device does something about it
  session.lastDeletedCheckKey = rows.length ? null : key
  const deleted = new Map<string, string>()
  for (const { id, deleted_at } of rows) {
    const latest = Math.max(Date.parse(session.syncedAt.get(id) ?? '') || 0, session.pending.get(id)?.at ?? 0)
    // changed or restored after that: the deletion came late, or the server has been put back to before the restore
    if (deleted_at && latest > Date.parse(deleted_at)) await restoreRow(session, id)
    else if (deleted_at) deleted.set(id, deleted_at)
  }
  for (const id of deleted.keys()) {
    const share = await session.library.getShareInfo(id)
    if (isPublishedHere(share)) await session.deps.revokeShare(share.share_id, session.userId)
  }
  session.signal.throwIfAborted()
  // what was changed here and not sent stays noted, for the day that the meeting comes back
  const ids = await session.deps.trash.moveToTrash([...deleted.keys()], new Date(), deleted)
  if (ids.length) session.notify('sync:removedElsewhere', { ids })
  return ids
}

/** Young local meetings that have no row at all, and those whose row is lost. Who has one is asked about once. */
export async function findStranded(
  session: SyncSession,
  local: MeetingIndexEntry[],
  listedIds: ReadonlySet<string>,
): Promise<string[]> {
  if (!session.masterKey()) return []
  const { strandedChecked, pending, syncedAt } = session
  const isKnown = (id: string) =>
    listedIds.has(id) || strandedChecked.has(id) || pending.get(id) !== undefined
  const candidates = strandedCandidates(local, isKnown, id => Boolean(syncedAt.get(id)), Date.now())
  for (const id of candidates) strandedChecked.add(id)
  try {
    const rows = await session.table.findAmong(candidates)
    const missing = missingIds(candidates, new Set(rows.map(({ id }) => id)))
    // their push may fail, and the server may lose them again
    for (const id of missing) strandedChecked.delete(id)
    if (missing.length) session.lastDeletedCheckKey = null
    return missing
  } catch (error) {
    for (const id of candidates) strandedChecked.delete(id)
    throw error
  }
}

export function needsTranscriptHeal(session: SyncSession, row: CloudMeetingRow): boolean {
  return Boolean(row.audio_url) && !session.healAttempted.has(row.id) && !row.utterances?.length
}

/** Gives meetings that arrived with a recording but no transcript one from the backend. */
export async function healTranscripts(session: SyncSession, rows: CloudMeetingRow[]): Promise<void> {
  for (const row of rows) {
    if (session.healAttempted.has(row.id) || session.signal.aborted) continue
    session.healAttempted.add(row.id)
    await heal(session, row).catch(error =>
      console.warn('[Sync] transcript heal failed for', row.id, messageOf(error)),
    )
  }
}

async function heal(session: SyncSession, row: CloudMeetingRow): Promise<void> {
  const { id } = row
  const audio = await fetchPlainAudio(session, row)
  const result = audio && (await session.deps.transcribeBytes(audio))
  if (!result?.utterances.length) return
  if ((await session.library.getMeetingData(id))?.utterances.length !== 0) return
  await session.library.updateTranscript(id, result.utterances, result.speakers, {}, { isAutomatic: true })
  session.notify('sync:updated', { ids: [id] })
  console.log(`[Sync] healed missing transcript for ${id} (${result.utterances.length} utterances)`)
}

async function fetchPlainAudio(
  session: SyncSession,
  { id, audio_url }: CloudMeetingRow,
): Promise<Uint8Array | null> {
  const { blobs } = session.deps
  if (!blobs.isAppBlobUrl(audio_url)) return null
  const key = await session.library.cloud.getContentKey(id)
  if (!key && isEncryptedMediaUrl(audio_url)) {
    console.warn('[Sync] cannot decrypt cloud audio for', id, '— no content key')
    return null
  }
  const isTooLarge = (bytes: number) => {
    if (bytes <= HEAL_AUDIO_MAX_BYTES) return false
    const size = `${(bytes / 2 ** 20).toFixed(1)} MB > 4 MB cap`
    console.log(
      `[Sync] skipping background heal for ${id} — audio too large (${size}); will self-heal on next open`,
    )
    return true
  }
  // a long recording isn't downloaded just to be measured; a kilobyte is more than the encryption adds
  if (isTooLarge(((await blobs.cloudObjectBytes(audio_url)) ?? 0) - 1024)) return null
  const audio = await buffer(plainMedia(blobs, audio_url, key, { id, kind: 'audio' }, session.signal))
  session.signal.throwIfAborted()
  return isTooLarge(audio.length) ? null : audio
}
