import { aadContentKey } from '../../../common/key-labels.ts'
import { UNTITLED } from '../../../common/meeting-title.ts'
import { messageOf } from '../../../common/values.ts'
import { base64UrlEncode } from '../../accounts/sealing/encodings.ts'
import { unwrapKey } from '../../accounts/sealing/sealed.ts'
import { detailsOf } from '../../library/edit-meeting.ts'
import { writtenSummary } from '../../library/meeting-folder.ts'
import { takeRowIn } from './apply-row.ts'
import { localVersions } from './merge-row.ts'
import { withChanges } from './part-versions.ts'
import { isSameInstant } from './pull-rules.ts'
import {
  type CloudMeetingRow,
  isEncryptedRow,
  type MeetingContent,
  openMeetingRow,
  sealMeetingRow,
} from './rows.ts'
import { type SyncSession, timeAfter } from './session.ts'

const DELETION_MARK_MS = 60_000

/** A precondition of a push is missing; trying again right away wouldn't help. */
export class PushSkipped extends Error {}

/**
 * Seals the meeting and upserts its row, after taking in what others changed there meanwhile. "updated_at" is the time
 * of the change, not of the push: a change that waited offline must not pass for newer than another device's later one.
 */
export function pushMeeting(session: SyncSession, meetingId: string): Promise<void> {
  return session.rowLock.run(meetingId, async () => {
    const masterKey = session.masterKey()
    if (!masterKey) throw new PushSkipped('encryption locked — push did not run')
    const listed = await session.table.read(meetingId, 'updated_at')
    const hasNews = listed && (await takeNewsIn(session, meetingId, masterKey, listed))
    if (hasNews && !session.pending.get(meetingId)) return
    const { content, updatedAt, change } = await session.library.withMeetingLock(meetingId, () =>
      snapshot(session, meetingId),
    )
    const contentKey = await resolveContentKey(session, meetingId, masterKey)
    const row = await sealMeetingRow(meetingId, session.userId, masterKey, contentKey, content, updatedAt)
    // the server may have been put back to an older copy: who could read the meeting still may, and nobody else
    if (!listed) await session.library.announceNewMeeting(meetingId, [meetingId])
    // from here on the meeting may have a row, which another device may delete
    await session.table.upsert(row).finally(() => {
      session.lastDeletedCheckKey = null
    })
    await session.library.cloud.setSyncedAt(meetingId, updatedAt, content.part_versions ?? {})
    session.syncedAt.set(meetingId, updatedAt)
    await session.pending.clear(meetingId, change)
  })
}

/** True when the meeting now has everything that a sealed row had. */
async function takeNewsIn(
  session: SyncSession,
  meetingId: string,
  masterKey: Uint8Array,
  listed: CloudMeetingRow,
): Promise<boolean> {
  if (isSameInstant(listed.updated_at, await session.versionOf(meetingId))) return false
  const sealed = await session.table.read(meetingId)
  if (!sealed || !isEncryptedRow(sealed)) return false
  try {
    const { row } = await openMeetingRow(masterKey, sealed)
    if (await takeRowIn(session, row)) session.notify('sync:updated', { ids: [meetingId] })
    return true
  } catch (error) {
    session.signal.throwIfAborted()
    console.warn('[Sync] replacing a row that is of no use:', meetingId, messageOf(error))
    return false
  }
}

async function snapshot(session: SyncSession, meetingId: string) {
  const data = await session.library.getMeetingData(meetingId)
  if (!data) throw new PushSkipped('meeting data unreadable — push did not run')
  const { title, speakers, synced_at } = data.metadata
  const share = await session.library.getShareInfo(meetingId)
  const content: MeetingContent = {
    ...detailsOf(data.metadata),
    title: title || UNTITLED,
    speakers,
    title_source: data.metadata.title_source === 'user' ? 'user' : undefined,
    utterances: data.utterances,
    summary: writtenSummary(data.summary),
    chat: await session.library.loadChat(meetingId),
    notes: data.notes,
    share_id: share?.share_id,
    share_url: share?.url,
  } satisfies MeetingContent & Record<Exclude<keyof MeetingContent, 'part_versions'>, unknown>
  await session.pending.load()
  let change = session.pending.get(meetingId)
  content.part_versions = withChanges(localVersions(data.metadata), change?.parts)
  if (synced_at && !change) return { content, updatedAt: synced_at, change }
  if (change?.kind !== 'edit' || change.at <= Date.parse(synced_at ?? '')) {
    change = await session.pending.mark(meetingId, 'edit', timeAfter(synced_at))
  }
  return { content, updatedAt: new Date(change.at).toISOString(), change }
}

/** One key for ever, on every device: it also opens the meeting's recordings. */
async function resolveContentKey(
  session: SyncSession,
  meetingId: string,
  masterKey: Uint8Array,
): Promise<Uint8Array> {
  const local = await session.library.cloud.getContentKey(meetingId)
  if (local) return local
  const row = await session.table.read(meetingId, 'enc_key').catch(error => {
    throw new Error(`content-key lookup failed: ${messageOf(error)}`)
  })
  if (row?.enc_key) {
    const key = await unwrapKey(masterKey, row.enc_key, aadContentKey(meetingId))
    await session.library.cloud.setContentKey(meetingId, base64UrlEncode(key))
  }
  return session.library.cloud.getOrCreateContentKey(meetingId)
}

export function softDeleteRow(
  session: SyncSession,
  meetingId: string,
  deletedAt = Date.now(),
): Promise<void> {
  return session.rowLock.run(meetingId, async () => {
    const change = session.pending.get(meetingId)
    // a retry may come after the meeting was restored
    if (await session.library.findMeeting(meetingId)) return
    // the time of the user's act: whatever was done to the meeting since is later, and the next pull brings it back
    const at = change?.kind === 'delete' ? change.at : deletedAt
    if (!(await session.table.softDelete(meetingId, new Date(at).toISOString()))) return
    // what waits stays noted: an edit for the day that the meeting comes back from the trash, and a deletion for its time
    console.log('[Sync] cloud meeting soft-deleted:', meetingId)
  })
}

/** The new "updated_at" tells the device that deleted it that its tombstone is out of date. */
export function restoreRow(session: SyncSession, meetingId: string, deletedAt?: string): Promise<void> {
  return session.rowLock.run(meetingId, async () => {
    const row = await session.table.read(meetingId, 'updated_at, deleted_at')
    // a server that was put back may have forgotten the deletion
    const deletions = [row?.deleted_at, deletedAt].map(time => Date.parse(time ?? '') || 0)
    // the memory of the device that deleted it marks that a little later than the row does
    const markedAt = Math.max(...deletions) + DELETION_MARK_MS
    const known = [await session.versionOf(meetingId), row?.updated_at, session.deps.tombstonedAt(meetingId)]
    const latest = Math.max(...known.map(time => Date.parse(time ?? '') || 0), markedAt)
    const at = timeAfter(new Date(latest).toISOString())
    // the push that follows is a version of its own, and is owed even if this request's answer gets lost
    await session.pending.mark(meetingId, 'edit', at + 1)
    await session.table.update(meetingId, { deleted_at: null, updated_at: new Date(at).toISOString() })
    session.strandedChecked.delete(meetingId)
    session.lastDeletedCheckKey = null
  })
}
