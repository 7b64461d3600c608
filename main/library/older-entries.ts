/*
 * Completes list rows that lack participants or a creation time, and passes the others through
 * unchanged. Each incomplete row costs a read of its folder's metadata, so the work runs in
 * batches; values already present are kept.
 */
import { stat } from 'node:fs/promises'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { namedParticipants } from '../../common/speakers/speaker-labels.ts'
import { readMetadata } from './meeting-folder.ts'
import { inBatches } from './meeting-index.ts'

export function isFromOlderBuild(entry: MeetingIndexEntry): boolean {
  return !entry.participants || !entry.created_at
}

/** Rows of older builds lack the names of who took part and the day on which the meeting came. */
export async function backfilled(entries: MeetingIndexEntry[]): Promise<MeetingIndexEntry[]> {
  const count = entries.filter(entry => !entry.participants).length
  const filled = await inBatches(entries, entry => (isFromOlderBuild(entry) ? fill(entry) : entry))
  if (count > 0) console.log(`[RecordingService] backfilled participants for ${count} meetings`)
  return filled
}

async function fill(entry: MeetingIndexEntry): Promise<MeetingIndexEntry> {
  const metadata = await readMetadata(entry.folder_path)
  // An uploaded meeting may be older than its arrival, so its own date is only used when it wasn't
  // uploaded.
  const cameLater = entry.origin === 'uploaded'
  return {
    ...entry,
    participants: entry.participants ?? namedParticipants(metadata?.speakers),
    created_at:
      entry.created_at ||
      (cameLater ? (metadata?.created_at ?? (await folderBirth(entry.folder_path))) : entry.date),
  }
}

async function folderBirth(folder: string): Promise<string> {
  const stats = await stat(folder).catch(() => null)
  // A birth time of 0 falls through to the modification time, and a missing folder gets the
  // present time.
  return new Date(stats?.birthtimeMs || stats?.mtimeMs || Date.now()).toISOString()
}
