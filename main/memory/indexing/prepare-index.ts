import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingData, MeetingIndexEntry } from '../../../common/meeting.ts'
import { ftsTokenText } from '../../../common/search/full-text.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { timeSlices, yieldToEventLoop } from '../db/time-slices.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { hasTombstone } from '../rows/tombstones.ts'
import { findMentions, mentionKeys } from './mentions.ts'
import {
  finalUtterances,
  type IndexUtterance,
  segmentTranscript,
  spokenText,
  type TranscriptSegment,
  transcriptContentHash,
} from './segments.ts'
import { erasedSpeakerIds, meetingPeople } from './speakers.ts'

export interface IndexRequest {
  item: MeetingIndexEntry
  data: MeetingData | null | undefined
  store: VaultStore
  force?: boolean
}

export interface PreparedSegment extends TranscriptSegment {
  tokens: string
  mentions: Map<string, number>
}

export interface PreparedIndex {
  hash: string
  segments: PreparedSegment[]
}

export function isExcluded({ item, store }: IndexRequest): boolean {
  return store.excludedMeetingIds?.includes(item.id) ?? false
}

export function isIndexCurrent(db: MemoryDb, request: IndexRequest, hash: string): boolean {
  const row = getMeetingRow(db, request.item.id)
  return !request.force && row?.indexed_hash === hash && Boolean(row.excluded) === isExcluded(request)
}

/** With its meeting's title, by which people ask for what was said there. */
export const segmentTokens = (title: string, text: string) => ftsTokenText(`${title}\n${text}`)

export function* preparedSegments(
  db: MemoryDb,
  utterances: readonly IndexUtterance[],
  attendees: ReadonlySet<string>,
  erased: ReadonlySet<number>,
  title: string,
): Generator<PreparedSegment> {
  const keys = mentionKeys(db)
  const lines = utterances.map(line =>
    erased.has(line.speakerId) ? { ...line, label: defaultSpeakerLabel(line.speakerId) } : line,
  )
  for (const segment of segmentTranscript(lines)) {
    const mentions = findMentions(spokenText(segment.text), keys, attendees)
    yield { ...segment, tokens: segmentTokens(title, segment.text), mentions }
  }
}

/** The slow half of indexing, done in slices so that the transaction only has rows to insert. Null: nothing to do. */
export async function prepareMeetingIndex(
  db: MemoryDb,
  request: IndexRequest,
  sliceMs = 12,
): Promise<PreparedIndex | null> {
  const { item, data, store } = request
  if (!data || hasTombstone(db, 'meeting', item.id)) return null
  const giveWay = timeSlices(db, sliceMs)
  const utterances = finalUtterances(data)
  const hash = transcriptContentHash(utterances)
  if (isIndexCurrent(db, request, hash)) return null
  const { attendees } = meetingPeople(db, store, item.id, data.metadata)
  const segments: PreparedSegment[] = []
  try {
    await giveWay()
    for (const segment of preparedSegments(
      db,
      utterances,
      attendees,
      erasedSpeakerIds(db, data),
      data.metadata.title,
    )) {
      segments.push(segment)
      await giveWay()
    }
  } catch (error) {
    if (db.isOpen) throw error
  }
  // the transaction gets a turn of its own
  await yieldToEventLoop()
  return db.isOpen ? { hash, segments } : null
}
