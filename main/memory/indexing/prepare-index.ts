/*
 * Works out what a meeting's index should contain, without writing any of it. The transcript is
 * reduced to its final lines, hashed, compared with the stored row and, if it has to be indexed,
 * cut into segments with search tokens and mention counts. The result goes to indexMeeting, where
 * null means that the stored segments stay.
 */
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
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

/** With its meeting's title, by which people ask for what was said there. */
export const segmentTokens = (title: string, text: string) => ftsTokenText(`${title}\n${text}`)

/** The slow half of indexing, done in slices so that the transaction only has rows to insert. Null: nothing to do. */
export async function prepareMeetingIndex(
  db: MemoryDb,
  request: IndexRequest & { force: boolean },
): Promise<PreparedIndex | null> {
  const { item, data, store, force } = request
  if (!data || hasTombstone(db, 'meeting', item.id)) return null
  const giveWay = timeSlices(db, 12)
  const utterances = finalUtterances(data)
  const hash = transcriptContentHash(utterances)
  const row = getMeetingRow(db, item.id)
  // A changed exclusion is reason enough to prepare the same transcript again. A new meeting has
  // no row, so its hash can't match.
  if (!force && row?.indexed_hash === hash && Boolean(row.excluded) === isExcluded(request)) return null
  const { attendees, bySpeaker } = meetingPeople(db, store, item.id, data.metadata)
  const erased = erasedSpeakerIds(db, data)
  // Labels are replaced after hashing, so the hash describes the transcript as stored. A change in
  // who a speaker is therefore leaves the hash equal and needs `force` to reach the segments.
  const lines = utterances.map(line => {
    if (bySpeaker.get(line.speakerId) === SELF_ID) return { ...line, label: 'Me' }
    return erased.has(line.speakerId) ? { ...line, label: defaultSpeakerLabel(line.speakerId) } : line
  })
  const segments: PreparedSegment[] = []
  try {
    await giveWay()
    const keys = mentionKeys(db)
    for (const segment of segmentTranscript(lines)) {
      segments.push({
        ...segment,
        tokens: segmentTokens(data.metadata.title, segment.text),
        mentions: findMentions(spokenText(segment.text), keys, attendees),
      })
      // Other work can run here, and the database may even be closed meanwhile.
      await giveWay()
    }
  } catch (error) {
    // An error after closing is expected and ends in null below; with an open database it is a
    // real failure and must reach the caller.
    if (db.isOpen) throw error
  }
  // the transaction gets a turn of its own
  await yieldToEventLoop()
  return db.isOpen ? { hash, segments } : null
}
