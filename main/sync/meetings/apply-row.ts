import { writtenSummary } from '../../library/meeting-folder.ts'
import { type CloudMeetingRow, isEncryptedRow } from './rows.ts'
import { hasContent, isNewerTimestamp } from './rules.ts'
import type { SyncSession } from './session.ts'

type Applied = { kind: 'created'; folder: string } | { kind: 'updated' | 'kept' }

/** Writes an opened row into the library, unless what is there is newer. */
export async function applyRow(session: SyncSession, row: CloudMeetingRow): Promise<Applied> {
  // restored on another device: the folder in the trash has what no row carries, such as the screen video
  const isBack = !(await session.library.findMeeting(row.id)) && (await session.deps.trash.takeBack(row.id))
  return session.rowLock.run(row.id, async () => {
    if (await session.library.findMeeting(row.id)) {
      return { kind: (await overwrite(session, row)) || isBack ? 'updated' : 'kept' }
    }
    const change = session.pending.get(row.id)
    if (change?.kind === 'delete' && !isAfter(row, change.at)) return { kind: 'kept' }
    // it may have been deleted here, and in the cloud, since the row was read
    if (session.syncedAt.has(row.id) && (await session.table.read(row.id, 'deleted_at'))?.deleted_at)
      return { kind: 'kept' }
    const folder = await session.library.cloud.materializeCloudMeeting(row)
    session.syncedAt.set(row.id, row.updated_at ?? undefined)
    await session.pending.clear(row.id, change)
    return { kind: 'created', folder }
  })
}

async function overwrite(session: SyncSession, row: CloudMeetingRow): Promise<boolean> {
  const { id, updated_at, content_key } = row
  if (content_key) await session.library.cloud.setContentKey(id, content_key)
  const isGhost = await session.library.cloud.isGhostMeeting(id)
  if (isGhost && !hasContent(row) && updated_at) await session.library.cloud.setGhostCheckedAt(id, updated_at)
  // the absence of a sealed value is the one change of a row that opening it can't detect
  const isStripped = isEncryptedRow(row) && !row.enc_blob
  if (isStripped && (await session.library.getMeetingData(id))?.utterances.length) {
    throw new Error('the row has lost its content; the local transcript stays')
  }
  // nothing vouches for a plain row, and no device turns a sealed one back into it
  if (!isEncryptedRow(row) && (await session.library.cloud.getContentKey(id))) {
    throw new Error('the row is no longer sealed; the local meeting stays')
  }

  const before = session.pending.get(id)
  let areSpeakersChanged = false
  const isWritten = await session.library.cloud.reconcileMeetingFromCloud(row, ({ synced_at, speakers }) => {
    // its folder may have been out of reach when the cache was filled
    session.syncedAt.set(id, synced_at)
    areSpeakersChanged = JSON.stringify(speakers) !== JSON.stringify(row.speakers)
    if (session.pending.get(id) !== before) return false
    if (isGhost && hasContent(row)) return true
    return isNewerTimestamp(updated_at, synced_at) && (!before || isAfter(row, before.at))
  })
  if (!isWritten) return false
  session.syncedAt.set(id, updated_at ?? undefined)
  await session.pending.clear(id, before)
  session.signal.throwIfAborted()
  session.deps.onOverwritten(areSpeakersChanged ? 'speakersChanged' : 'transcriptChanged', id)
  // the earliest possible time, so that it beats no real edit
  if (!session.pending.get(id) && (await hasMoreThan(session, row)))
    await session.pending.mark(id, 'edit', (Date.parse(updated_at ?? '') || 0) + 1)
  return true
}

/** What a row lacks stays in the folder. Its writer never saw that, and no other device would without a push. */
async function hasMoreThan({ library }: SyncSession, row: CloudMeetingRow): Promise<boolean> {
  const local = await library.getMeetingData(row.id)
  return Boolean(
    (!row.summary && writtenSummary(local?.summary ?? null)) ||
      (!row.notes && local?.notes) ||
      (!row.chat?.length && (await library.loadChat(row.id)).length) ||
      (!row.share_id && (await library.getShareInfo(row.id))),
  )
}

function isAfter(row: CloudMeetingRow, time: number): boolean {
  return Date.parse(row.updated_at ?? '') > time
}
