/*
 * Writes the prepared index of a meeting into the database. The meeting row is brought up to date
 * first, even when the transcript could not be loaded; then corrections are noted, old segments
 * cleared, and speakers, attendees and segments written in that order. It all shares one
 * transaction, so a failure leaves the former index and its hash in place. Without prepared
 * segments, at most the title is renewed in the search rows.
 */
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingData, MeetingIndexEntry, MeetingSpeaker } from '../../../common/meeting.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingEntityRow, SegmentRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { ADDED_BY_LINK, clearMeetingSegments, getMeetingRow } from '../rows/meetings.ts'
import {
  addAttendee,
  linkSegmentSpeakers,
  type SpeakerEntities,
  storedSpeakerEntities,
} from '../rows/relink-speakers.ts'
import { repointEntity } from '../rows/repoint.ts'
import { hasTombstone, noteCorrectedLine } from '../rows/tombstones.ts'
import { insertRow } from '../rows/write-row.ts'
import {
  type IndexRequest,
  isExcluded,
  type PreparedIndex,
  type PreparedSegment,
  segmentTokens,
} from './prepare-index.ts'
import { finalUtterances, firstPiece, lineIdOf, speakerLabelOf, spokenText } from './segments.ts'
import { erasedSpeakerIds, isUnlinked, meetingPeople } from './speakers.ts'

/**
 * Replaces a meeting's segments, links and speakers in one transaction. Without `prepared` they are current, and only
 * what the library tells of the meeting is updated. Returns whether the segments changed.
 */
export function indexMeeting(
  db: MemoryDb,
  request: IndexRequest & { prepared: PreparedIndex | null },
): boolean {
  const { item, data, store, prepared } = request
  const meetingId = item.id
  // A deleted meeting must not come back through a job that was still waiting.
  if (hasTombstone(db, 'meeting', meetingId)) return false
  return db.tx(() => {
    // Has to be read before the upsert, which overwrites the title it is compared with.
    const titleBefore = getMeetingRow(db, meetingId)?.title
    upsertMeetingRow(db, item, data, isExcluded(request))
    if (!data) return false
    const { metadata } = data
    if (!prepared) {
      if (titleBefore !== metadata.title) retitleSegments(db, meetingId, metadata.title)
      return false
    }
    // Compares with the old segments, so it must run before they are cleared.
    noteCorrectedLines(db, meetingId, data)
    clearMeetingSegments(db, meetingId)
    const { bySpeaker, attendees } = meetingPeople(db, store, meetingId, metadata)
    const erased = erasedSpeakerIds(db, data)
    // An empty label makes speakerLabelOf fall back to the default one, the same that
    // prepareMeetingIndex put into the segment texts.
    const speakers = metadata.speakers.map(speaker =>
      erased.has(speaker.id) ? { ...speaker, label: '' } : speaker,
    )
    writeSpeakers(db, meetingId, speakers, bySpeaker)
    writeAttendees(db, meetingId, attendees)
    writeSegments(db, meetingId, prepared.segments, bySpeaker, store)
    // Storing the hash lets the next unforced run skip this meeting. The embedding hash is emptied
    // because the segments it stood for have just been replaced.
    db.run(
      'UPDATE meetings SET content_hash = ?1, indexed_hash = ?1, embedded_hash = NULL WHERE id = ?2',
      prepared.hash,
      meetingId,
    )
    return true
  })
}

/** What is said stays as it is, so the meeting need not be embedded or read again. */
export function retitleSegments(db: MemoryDb, meetingId: string, title: string): void {
  for (const { rid, text } of db.all<Pick<SegmentRow, 'rid' | 'text'>>(
    'SELECT rid, text FROM segments WHERE meeting_id = ?',
    meetingId,
  )) {
    // The row is replaced under the same rowid, so the segment keeps its id and whatever is linked
    // to it.
    db.run('DELETE FROM segments_fts WHERE rowid = ?', rid)
    db.run('INSERT INTO segments_fts (rowid, tok) VALUES (?, ?)', rid, segmentTokens(title, text))
  }
}

/** Those that the user corrected since the meeting was indexed last; all of them when there are more or fewer lines. */
function noteCorrectedLines(db: MemoryDb, meetingId: string, data: MeetingData): void {
  const { utterances } = data
  // The last segment ends with the last line that was indexed. A meeting indexed for the first
  // time has none, and then there is nothing to compare.
  const last = db.scalar<string>(
    'SELECT end_utterance_id FROM segments WHERE meeting_id = ? ORDER BY seq DESC LIMIT 1',
    meetingId,
  )
  // If the old index ended at u9 and the transcript now ends at u10, positions can no longer be
  // trusted to mean the same lines, so null is noted in place of a single line.
  if (last && last !== finalUtterances(data).at(-1)?.id) return noteCorrectedLine(db, meetingId, null)
  if (!utterances.some(({ textEdited }) => textEdited)) return
  const texts = db.column<string>('SELECT text FROM segments WHERE meeting_id = ?', meetingId)
  // A line shared by two segments occurs twice in the texts and once in the set.
  const known = new Set(texts.flatMap(text => spokenText(text).split('\n')))
  if (known.size === 0) return
  utterances.forEach((line, position) => {
    // Long lines are stored in pieces, so the whole text of one would match nothing; its first
    // piece is compared. The position is that in the unfiltered list, as in finalUtterances, so
    // that both give a line the same id.
    if (line.textEdited && !known.has(firstPiece(line.text.trim())))
      noteCorrectedLine(db, meetingId, lineIdOf(line, position))
  })
}

/** An existing row keeps its hashes. */
function upsertMeetingRow(
  db: MemoryDb,
  item: MeetingIndexEntry,
  data: MeetingData | null | undefined,
  excluded: boolean,
): void {
  // The meeting's own metadata goes before the library's entry, which fills in when the file is
  // missing or lacks a value.
  const facts = data?.metadata ?? item
  const row = {
    title: facts.title ?? item.title,
    date: facts.date ?? item.date,
    duration_sec: facts.duration_seconds,
    folder_path: item.folder_path,
    participants_json: JSON.stringify(item.participants ?? []),
    origin: data?.metadata.imported_from_share ? ADDED_BY_LINK : item.origin,
    created_at: item.created_at,
    language: facts.languages_detected?.[0] ?? item.languages_detected?.[0],
    excluded,
    updated_at: nowIso(),
  }
  // Names and values come from the same object, so their order agrees. A column that is missing
  // here, such as a hash, is not touched by the update.
  const columns = Object.keys(row)
  // The ten columns and the id make eleven placeholders. In the update, `excluded.` is SQLite's
  // name for the row that was to be inserted, so the column of that name is set by `excluded =
  // excluded.excluded`.
  db.run(
    `INSERT INTO meetings (id, ${columns.join(', ')}) VALUES (?${', ?'.repeat(columns.length)})
     ON CONFLICT (id) DO UPDATE SET ${columns.map(column => `${column} = excluded.${column}`).join(', ')}`,
    item.id,
    ...Object.values(row),
  )
}

function writeSpeakers(
  db: MemoryDb,
  meetingId: string,
  speakers: MeetingSpeaker[],
  bySpeaker: SpeakerEntities,
): void {
  // Read before the rows are deleted, since it tells who was still unknown.
  const before = storedSpeakerEntities(db, meetingId)
  db.run('DELETE FROM meeting_speakers WHERE meeting_id = ?', meetingId)
  for (const speaker of speakers) {
    db.run(
      'INSERT OR REPLACE INTO meeting_speakers (meeting_id, speaker_id, label, entity_id) VALUES (?, ?, ?, ?)',
      meetingId,
      speaker.id,
      speakerLabelOf(speaker),
      bySpeaker.get(speaker.id),
    )
    // Null means a speaker who was stored without a contact; one who was not stored gives
    // undefined and is passed over. When speaker 2 of meeting m becomes Eve, what was kept under
    // `speaker:m:2` moves to her.
    const entityId = bySpeaker.get(speaker.id)
    // what was learned before anybody knew who spoke; an unchanged transcript isn't read again
    if (entityId && before.get(speaker.id) === null)
      repointEntity(db, `speaker:${meetingId}:${speaker.id}`, entityId)
  }
}

/** The gists come from extraction, which doesn't run again for an unchanged transcript, so they are carried over. */
function writeAttendees(db: MemoryDb, meetingId: string, attendees: ReadonlySet<string>): void {
  // Deletes and returns the old rows in one statement. This also takes the mentions with origin
  // 'index', so it has to run before writeSegments adds the new ones. Rows of other origins stay.
  const before = db.all<MeetingEntityRow>(
    `DELETE FROM meeting_entities WHERE meeting_id = ? AND origin IN ('index', 'speaker', 'attendance') RETURNING *`,
    meetingId,
  )
  for (const id of attendees) {
    // The library may still list a contact who was deleted here.
    if (hasTombstone(db, 'entity', id)) continue
    addAttendee(db, meetingId, id, before.find(row => row.entity_id === id && row.role === 'attendee')?.gist)
  }
}

function writeSegments(
  db: MemoryDb,
  meetingId: string,
  segments: PreparedSegment[],
  bySpeaker: SpeakerEntities,
  store: VaultStore,
): void {
  // Sums up the mentions over the whole meeting. Two in a segment that starts at 30 seconds and
  // one in a segment at 90 give a count of 3 and a first time of 30, because the time is set once
  // and then carried along.
  const totals = new Map<string, { count: number; firstSec: number }>()
  for (const segment of segments) {
    const rid = insertSegment(db, meetingId, segment)
    linkSegmentSpeakers(db, rid, segment.speakerIds, bySpeaker)
    for (const [id, count] of segment.mentions) {
      if (hasTombstone(db, 'entity', id)) continue
      insertRow(db, 'segment_entities', { segment_rid: rid, entity_id: id, role: 'mentioned' }, 'OR IGNORE')
      const total = totals.get(id) ?? { count: 0, firstSec: segment.startSec }
      totals.set(id, { ...total, count: total.count + count })
    }
  }
  for (const [id, { count, firstSec }] of totals) {
    // Someone the user took out of the meeting gets no row for the meeting as a whole, while the
    // links of single segments remain.
    if (isUnlinked(store, id, meetingId)) continue
    // If a row from another origin is in the way, it keeps its origin and other columns and
    // receives just the new numbers.
    db.run(
      `INSERT INTO meeting_entities (meeting_id, entity_id, role, mentions, first_sec, origin)
       VALUES (?, ?, 'mentioned', ?, ?, 'index')
       ON CONFLICT DO UPDATE SET mentions = excluded.mentions, first_sec = excluded.first_sec`,
      meetingId,
      id,
      count,
      firstSec,
    )
  }
}

function insertSegment(db: MemoryDb, meetingId: string, segment: PreparedSegment): number {
  const { lastInsertRowid: rid } = db.run(
    `INSERT INTO segments (meeting_id, seq, start_utterance_id, end_utterance_id, start_sec, end_sec,
       speaker_ids_json, speaker_labels_json, text) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    meetingId,
    segment.seq,
    segment.startUtteranceId,
    segment.endUtteranceId,
    segment.startSec,
    segment.endSec,
    JSON.stringify(segment.speakerIds),
    JSON.stringify(segment.speakerLabels),
    segment.text,
  )
  // Sharing the rowid ties the search row to its segment; retitleSegments relies on it to find the
  // row again.
  db.run('INSERT INTO segments_fts (rowid, tok) VALUES (?, ?)', rid, segment.tokens)
  return rid
}
