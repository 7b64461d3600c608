/*
 * Reads segments from the database and turns them into the passages that a search returns. Some
 * functions look up a single segment, by row id or by moment, and add its neighbours or speakers.
 * `fetchSegments` serves the signals that start from a list of meetings: it reads them in batches,
 * gives way between these, and restores the order of the list.
 */
import type { Passage, SearchSignal } from '../../../../common/memory/search.ts'
import { parseJson } from '../../../../common/values.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import type { MemoryDb, SqlValue } from '../../db/memory-db.ts'
import type { MeetingRow, SegmentRow } from '../../db/row-types.ts'
import { timeSlices } from '../../db/time-slices.ts'
import { meetingProjectIds } from '../../rows/meetings.ts'

export type SegmentRef = { rid: number; meeting_id: string }

/** A passage with the row id of its segment, by which two searches recognise it. */
export interface SegmentPassage {
  rid: number
  passage: Passage
}

/**
 * Counted over all batches together. The last batch may overshoot it, hence the final slice.
 */
const MOST_FETCHED = 4_000

export function segmentById(db: MemoryDb, rid: number): SegmentRow | undefined {
  return db.get<SegmentRow>('SELECT * FROM segments WHERE rid = ?', rid)
}

/** The first segment that holds this moment of a meeting. */
export function segmentAt(db: MemoryDb, meetingId: string, second: number): SegmentRow | undefined {
  // BETWEEN includes both ends, so a moment on a border can belong to two segments. With 0–30 and
  // 30–60, second 30 gives the one with the lower `seq`.
  return db.get<SegmentRow>(
    'SELECT * FROM segments WHERE meeting_id = ? AND ? BETWEEN start_sec AND end_sec ORDER BY seq LIMIT 1',
    meetingId,
    second,
  )
}

/** A segment's lines with those of the segments before and after it. */
export function segmentWithNeighbours(db: MemoryDb, rid: number): string {
  // The range of `seq` includes the segment itself. At the start or end of a meeting the join just
  // finds fewer rows.
  const texts = db.column(
    `SELECT n.text FROM segments s
     JOIN segments n ON n.meeting_id = s.meeting_id AND n.seq BETWEEN s.seq - 1 AND s.seq + 1
     WHERE s.rid = ? ORDER BY n.seq`,
    rid,
  )
  // Of equal lines the first is kept, so what neighbouring segments share appears once, but so
  // does a line that was said twice.
  return [...new Set(texts.flatMap(text => text.split('\n')))].join('\n')
}

export function segmentSpeakerIds(db: MemoryDb, rid: number): string[] {
  return db.column(`SELECT entity_id FROM segment_entities WHERE segment_rid = ? AND role = 'speaker'`, rid)
}

/**
 * The score is rounded to four decimals, 0.012345 to 0.0123, so order passages before this step.
 * Labels that aren't stored as an array become an empty list.
 */
export function passageFromSegment(
  db: MemoryDb,
  segment: SegmentRow,
  meeting: Pick<MeetingRow, 'title' | 'date'> | undefined,
  key: string,
  score: number,
  signals: SearchSignal[],
): Passage {
  const labels = parseJson(segment.speaker_labels_json)
  return {
    key,
    meetingId: segment.meeting_id,
    meetingTitle: meeting?.title ?? '',
    meetingDate: meeting?.date ?? '',
    utteranceId: segment.start_utterance_id,
    endUtteranceId: segment.end_utterance_id,
    startSec: segment.start_sec,
    endSec: segment.end_sec,
    speakerLabels: Array.isArray(labels) ? labels : [],
    speakerEntityIds: segmentSpeakerIds(db, segment.rid),
    text: segment.text,
    score: Math.round(score * 10_000) / 10_000,
    signals,
    projectIds: meetingProjectIds(db, segment.meeting_id),
  }
}

/** Rows about the segments of these meetings, in the order of the meetings. `select` is given the list for its `IN`. */
export async function fetchSegments<T extends SegmentRef>(
  db: MemoryDb,
  meetingIds: readonly string[],
  select: (meetings: string) => string,
  ...values: SqlValue[]
): Promise<T[]> {
  const giveWay = timeSlices(db, 10)
  const rows: T[] = []
  // Stops once enough rows are there, so meetings late in the list may go unread: callers put the
  // most important first.
  for (let at = 0; at < meetingIds.length && rows.length < MOST_FETCHED; at += 40) {
    await giveWay()
    const batch = meetingIds.slice(at, at + 40)
    // The batch is bound first, so in `select` the list of meetings must come before any other
    // placeholder. It must not bring its own ORDER BY either.
    const found = await db.allAsync<T>(
      `${select(ID_LIST)} ORDER BY meeting_id, seq`,
      idList(batch),
      ...values,
    )
    // The query sorts by meeting id, which is not the order of the list. Grouping lets the rows be
    // added meeting by meeting as the caller ranked them.
    const byMeeting = Map.groupBy(found, row => row.meeting_id)
    for (const id of batch) rows.push(...(byMeeting.get(id) ?? []))
  }
  return rows.slice(0, MOST_FETCHED)
}
