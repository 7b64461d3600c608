import { stat } from 'node:fs/promises'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { namedParticipants } from '../../common/speaker-labels.ts'
import { readMetadata } from './meeting-folder.ts'

export function isFromOlderBuild(entry: MeetingIndexEntry): boolean {
  return !entry.participants || !entry.created_at
}

/** Rows of older builds lack the names of who took part and the day on which the meeting came. */
export async function backfilled(entry: MeetingIndexEntry): Promise<MeetingIndexEntry> {
  if (!isFromOlderBuild(entry)) return entry
  const metadata = await readMetadata(entry.folder_path)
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
  return new Date(stats?.birthtimeMs || stats?.mtimeMs || Date.now()).toISOString()
}
