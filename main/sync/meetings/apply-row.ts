import type { ChatMessage, MeetingData } from '../../../common/meeting.ts'
import { namedParticipants } from '../../../common/speakers/speaker-labels.ts'
import { haveSameWording } from '../../../common/transcript/meeting-text.ts'
import { jsonEqual } from '../../../common/values.ts'
import { writtenSummary } from '../../library/meeting-folder.ts'
import { mergeRow, withoutTranslations } from './merge-row.ts'
import type { PendingChange } from './pending-changes.ts'
import { hasContent, isNewerTimestamp, isSameInstant } from './pull-rules.ts'
import { type CloudMeetingRow, isEncryptedRow } from './rows.ts'
import { justAfter, type SyncSession, stampAfter } from './session.ts'

type Applied = { kind: 'created'; folder: string } | { kind: 'updated' | 'kept' }

/** Writes an opened row into the library, unless what is there is newer. */
export async function applyRow(session: SyncSession, row: CloudMeetingRow): Promise<Applied> {
  // restored on another device: the folder in the trash has what no row carries, such as the screen video
  const isBack = !(await session.library.findMeeting(row.id)) && (await session.deps.trash.takeBack(row.id))
  return session.rowLock.run(row.id, async () => {
    const here = await session.library.findMeeting(row.id)
    // one whose folder was removed by hand comes back
    if (here && !(await session.library.isFolderGone(here.folder_path))) {
      return { kind: (await takeRowIn(session, row)) || isBack ? 'updated' : 'kept' }
    }
    const change = session.pending.get(row.id)
    if (change?.kind === 'delete' && !isAfter(row, change.at)) return { kind: 'kept' }
    // it may have been deleted here, and in the cloud, since the row was read
    if (session.syncedAt.has(row.id) && (await session.table.read(row.id, 'deleted_at'))?.deleted_at)
      return { kind: 'kept' }
    // a later change has beaten the deletion, which the memory must forget as after a restore
    const isRevived = change?.kind === 'delete' || session.deps.tombstonedAt(row.id) !== null
    const event = isRevived ? 'restored' : 'materialized'
    const found = await session.library.cloud.takeFolderIn(row, event)
    if (found) await takeRowIn(session, row)
    const folder = found ?? (await session.library.cloud.materializeCloudMeeting(row, {}, event))
    if (!found) session.syncedAt.set(row.id, row.updated_at ?? undefined)
    await session.pending.clear(row.id, change)
    return { kind: 'created', folder }
  })
}

/** Returns whether the local meeting was written. The caller holds the lock of the meeting's row. */
export async function takeRowIn(session: SyncSession, row: CloudMeetingRow): Promise<boolean> {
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

  const rowAt = Date.parse(updated_at ?? '')
  let change: PendingChange | undefined
  let isAhead = false
  let areSpeakersChanged = false
  let isBrought = false
  const listed = await session.library.findMeeting(id)
  if (row.utterances?.length)
    await session.library.cloud.putTranscriptBack(id, withoutTranslations(row).utterances ?? [])
  const isWritten = await session.library.cloud.reconcileMeetingFromCloud(id, async metadata => {
    // another program may have brought the same version, of which this device hasn't heard
    isBrought =
      session.syncedAt.has(id) &&
      isSameInstant(updated_at, metadata.synced_at) &&
      !isSameInstant(updated_at, session.syncedAt.get(id))
    areSpeakersChanged = isBrought && !jsonEqual(listed?.participants, namedParticipants(metadata.speakers))
    // its folder may have been out of reach when the cache was filled
    session.syncedAt.set(id, metadata.synced_at)
    change = session.pending.get(id)
    if (isGhost && hasContent(row)) return withoutTranslations(row)
    const data = await session.library.getMeetingData(id)
    const chat = await session.library.loadChat(id)
    if (listed?.found && !change && data && !isPushedAs(row, data, chat)) {
      // whatever was changed here came after the last push, but must not beat what others changed since
      const at = justAfter(metadata.synced_at) + 1
      change = await session.pending.mark(id, 'edit', Math.ceil(at), { '*': at })
    }
    if (!data || !rowAt || isSameInstant(updated_at, metadata.synced_at)) return null
    const merge = mergeRow({ ...data, metadata, chat, changes: change?.parts }, row)
    // a late request may also set back only the row's time, and then other devices would take it for an older version
    isAhead = merge.isAhead || isNewerTimestamp(metadata.synced_at, updated_at)
    // noted first: once the row counts as taken in, nothing else tells that the meeting has more
    const at = change?.at ?? (Date.parse(metadata.synced_at ?? '') || 0)
    if (isAhead) change = await session.pending.mark(id, 'edit', Math.max(at, stampAfter(rowAt)))
    areSpeakersChanged = !jsonEqual(metadata.speakers, merge.merged.speakers)
    return merge.merged
  })
  if (!isWritten && !isBrought) return false
  session.signal.throwIfAborted()
  session.deps.onOverwritten(areSpeakersChanged ? 'speakersChanged' : 'transcriptChanged', id)
  if (!isWritten) return true
  session.syncedAt.set(id, updated_at ?? undefined)
  if (!isAhead) await session.pending.clear(id, change)
  // hardly later, so that it beats no real edit
  if (!session.pending.get(id) && (await hasMoreThan(session, row)))
    await session.pending.mark(id, 'edit', stampAfter(rowAt || 0))
  return true
}

function isPushedAs(row: CloudMeetingRow, { metadata, ...data }: MeetingData, chat: ChatMessage[]): boolean {
  return (
    row.title === metadata.title &&
    haveSameWording(row.utterances ?? [], data.utterances) &&
    jsonEqual(row.speakers, metadata.speakers) &&
    (row.summary ?? null) === writtenSummary(data.summary) &&
    jsonEqual(row.notes ?? null, data.notes) &&
    jsonEqual(row.chat ?? [], chat)
  )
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
