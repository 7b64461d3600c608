import { aadContentKey } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { base64UrlEncode } from '../../accounts/sealing/encodings.ts'
import { unwrapKey } from '../../accounts/sealing/sealed.ts'
import { UNTITLED } from '../../library/cloud-copies.ts'
import { writtenSummary } from '../../library/meeting-folder.ts'
import { type MeetingContent, sealMeetingRow } from './rows.ts'
import { type SyncSession, timeAfter } from './session.ts'

/** A precondition of a push is missing; trying again right away wouldn't help. */
export class PushSkipped extends Error {}

/**
 * Seals the meeting and upserts its row. "updated_at" is the time of the change, not of the push: a change that
 * waited offline must not pass for newer than another device's later one.
 */
export function pushMeeting(session: SyncSession, meetingId: string): Promise<void> {
  return session.rowLock.run(meetingId, async () => {
    const masterKey = session.masterKey()
    if (!masterKey) throw new PushSkipped('encryption locked — push did not run')
    const { content, updatedAt, change } = await session.library.withMeetingLock(meetingId, () =>
      snapshot(session, meetingId),
    )
    const contentKey = await resolveContentKey(session, meetingId, masterKey)
    const row = await sealMeetingRow(meetingId, session.userId, masterKey, contentKey, content, updatedAt)
    // from here on the meeting may have a row, which another device may delete
    await session.table.upsert(row).finally(() => {
      session.lastDeletedCheckKey = null
    })
    await session.library.cloud.setSyncedAt(meetingId, updatedAt)
    session.syncedAt.set(meetingId, updatedAt)
    await session.pending.clear(meetingId, change)
  })
}

async function snapshot(session: SyncSession, meetingId: string) {
  const data = await session.library.getMeetingData(meetingId)
  if (!data) throw new PushSkipped('meeting data unreadable — push did not run')
  const { title, date, duration_seconds, languages_detected, origin, speakers, synced_at } = data.metadata
  const share = await session.library.getShareInfo(meetingId)
  const content: MeetingContent = {
    ...{ title: title || UNTITLED, date, duration_seconds, languages_detected, origin, speakers },
    title_source: data.metadata.title_source === 'user' ? 'user' : undefined,
    utterances: data.utterances,
    summary: writtenSummary(data.summary),
    chat: await session.library.loadChat(meetingId),
    notes: data.notes,
    share_id: share?.share_id,
    share_url: share?.url,
  }
  await session.pending.loaded
  let change = session.pending.get(meetingId)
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

export function softDeleteRow(session: SyncSession, meetingId: string): Promise<void> {
  return session.rowLock.run(meetingId, async () => {
    const change = session.pending.get(meetingId)
    // a retry may come after the meeting was restored
    if (await session.library.findMeeting(meetingId)) return
    await session.table.update(meetingId, { deleted_at: new Date().toISOString() })
    await session.pending.clear(meetingId, change)
    console.log('[Sync] cloud meeting soft-deleted:', meetingId)
  })
}

/** The new "updated_at" tells the device that deleted it that its tombstone is out of date. */
export function restoreRow(session: SyncSession, meetingId: string): Promise<void> {
  return session.rowLock.run(meetingId, async () => {
    const at = timeAfter(session.syncedAt.get(meetingId))
    // the push that follows is a version of its own, and is owed even if this request's answer gets lost
    await session.pending.mark(meetingId, 'edit', at + 1)
    await session.table.update(meetingId, { deleted_at: null, updated_at: new Date(at).toISOString() })
    session.strandedChecked.delete(meetingId)
    session.lastDeletedCheckKey = null
  })
}
