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

  const before = session.pending.get(id)
  const isWritten = await session.library.cloud.reconcileMeetingFromCloud(row, ({ synced_at }) => {
    if (session.pending.get(id) !== before) return false
    if (isGhost && hasContent(row)) return true
    return isNewerTimestamp(updated_at, synced_at) && (!before || isAfter(row, before.at))
  })
  if (!isWritten) return false
  session.syncedAt.set(id, updated_at ?? undefined)
  await session.pending.clear(id, before)
  return true
}

function isAfter(row: CloudMeetingRow, time: number): boolean {
  return Date.parse(row.updated_at ?? '') > time
}
