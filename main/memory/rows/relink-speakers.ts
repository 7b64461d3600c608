/*
 * Moves a meeting's links to other entities when its speakers are matched anew. A relink first
 * drops the links that would change nothing; the rest run in one transaction that updates the
 * speaker rows, rebuilds the speaker links of the meeting's segments and then adjusts its
 * attendees. One map carries the state through these steps: it is read from the table, updated
 * with each change, and then used for segments and attendees.
 */
import { distinctValues, parseJson } from '../../../common/values.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingSpeakerRow, SegmentRow } from '../db/row-types.ts'
import { hasTombstone } from './tombstones.ts'
import { insertRow } from './write-row.ts'

interface SpeakerLink {
  speakerId: number
  entityId: string
}

export type SpeakerEntities = ReadonlyMap<number, string | null>

export function storedSpeakerEntities(db: MemoryDb, meetingId: string): Map<number, string | null> {
  const rows = db.all<MeetingSpeakerRow>('SELECT * FROM meeting_speakers WHERE meeting_id = ?', meetingId)
  return new Map(rows.map(row => [row.speaker_id, row.entity_id]))
}

/**
 * On a conflict the stored row keeps its role and origin, and a new gist only fills one that is
 * null.
 */
export function addAttendee(db: MemoryDb, meetingId: string, entityId: string, gist?: string | null): void {
  db.run(
    `INSERT INTO meeting_entities (meeting_id, entity_id, role, gist, origin) VALUES (?, ?, 'attendee', ?, 'speaker')
     ON CONFLICT DO UPDATE SET gist = COALESCE(gist, excluded.gist)`,
    meetingId,
    entityId,
    gist,
  )
}

export function linkSegmentSpeakers(
  db: MemoryDb,
  rid: number,
  speakerIds: readonly number[],
  bySpeaker: SpeakerEntities,
): void {
  // Two speakers matched to the same entity give a segment one row, not two.
  for (const id of distinctValues(speakerIds.map(speakerId => bySpeaker.get(speakerId)))) {
    insertRow(db, 'segment_entities', { segment_rid: rid, entity_id: id, role: 'speaker' }, 'OR IGNORE')
  }
}

/** Follows the naming of speakers without indexing the meeting again. False when nothing changed. */
export function relinkMeetingSpeakers(
  db: MemoryDb,
  meetingId: string,
  links: readonly SpeakerLink[],
): boolean {
  const bySpeaker = storedSpeakerEntities(db, meetingId)
  // A speaker that the meeting doesn't have, a link that is already stored and a deleted entity
  // are all passed over.
  const changes = links.filter(
    ({ speakerId, entityId }) =>
      bySpeaker.has(speakerId) &&
      bySpeaker.get(speakerId) !== entityId &&
      !hasTombstone(db, 'entity', entityId),
  )
  if (changes.length === 0) return false
  // Must be read before the loop below changes the map, or the comparison with `speaking` would
  // find no difference.
  const spoke = distinctValues(bySpeaker.values())
  db.tx(() => {
    for (const { speakerId, entityId } of changes) {
      db.run(
        'UPDATE meeting_speakers SET entity_id = ? WHERE meeting_id = ? AND speaker_id = ?',
        entityId,
        meetingId,
        speakerId,
      )
      bySpeaker.set(speakerId, entityId)
    }
    const segments = db.all<Pick<SegmentRow, 'rid' | 'speaker_ids_json'>>(
      'SELECT rid, speaker_ids_json FROM segments WHERE meeting_id = ?',
      meetingId,
    )
    for (const { rid, speaker_ids_json } of segments) {
      const speakerIds = parseJson(speaker_ids_json)
      // Links with other roles stay. If the stored ids are no array, the segment is left without
      // speaker links.
      db.run(`DELETE FROM segment_entities WHERE segment_rid = ? AND role = 'speaker'`, rid)
      if (Array.isArray(speakerIds)) linkSegmentSpeakers(db, rid, speakerIds, bySpeaker)
    }
    const speaking = distinctValues(bySpeaker.values())
    // With speaker 0 as Ann and 1 as Bob, matching 0 to Bob removes Ann, unless a third speaker is
    // still Ann.
    db.run(
      `DELETE FROM meeting_entities
       WHERE meeting_id = ? AND role = 'attendee' AND origin = 'speaker' AND entity_id IN ${ID_LIST}`,
      meetingId,
      // Others attended without a word, as the user said.
      idList(spoke.filter(id => !speaking.includes(id))),
    )
    for (const id of speaking) if (!spoke.includes(id)) addAttendee(db, meetingId, id)
  })
  return true
}
