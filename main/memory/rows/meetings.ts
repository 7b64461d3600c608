import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingRow } from '../db/row-types.ts'

/** In place of an extracted hash, here or on the backend: whatever was extracted before no longer counts. */
export const EXTRACT_AGAIN = 'again'

/** The origin of a meeting that somebody else shared. */
export const ADDED_BY_LINK = 'share'

export function getMeetingRow(db: MemoryDb, id: string): MeetingRow | undefined {
  return db.get<MeetingRow>('SELECT * FROM meetings WHERE id = ?', id)
}

/** The projects that a meeting is actively linked to. */
export function meetingProjectIds(db: MemoryDb, meetingId: string): string[] {
  return db.column(
    `SELECT project_id FROM meeting_projects WHERE meeting_id = ? AND status = 'active'`,
    meetingId,
  )
}

/** A meeting's segments with their full-text rows, entity links and vectors. */
export function clearMeetingSegments(db: MemoryDb, meetingId: string): void {
  for (const rid of db.column<number>('DELETE FROM segments WHERE meeting_id = ? RETURNING rid', meetingId)) {
    db.run('DELETE FROM segments_fts WHERE rowid = ?', rid)
    db.run('DELETE FROM segment_entities WHERE segment_rid = ?', rid)
  }
  db.run(`DELETE FROM vectors WHERE meeting_id = ? AND +owner_type IN ('segment', 'summary')`, meetingId)
}

/** Meetings of the library that have no row yet, because their index job still waits. */
export function unindexedMeetingIds(db: MemoryDb): string[] {
  return db.column(
    `SELECT substr(key, 7) AS meeting_id FROM jobs
     WHERE key GLOB 'index:*' AND NOT EXISTS (SELECT 1 FROM meetings WHERE id = substr(key, 7))`,
  )
}

/** How many of the others, but for the user, have been in a meeting with this person. */
export function metBefore(db: MemoryDb, personId: string, otherIds: Iterable<string>): number {
  const others = [...otherIds].filter(id => id !== personId && id !== SELF_ID)
  const count = db.scalar(
    `SELECT COUNT(DISTINCT other.entity_id) FROM meeting_entities own JOIN meeting_entities other USING (meeting_id)
     WHERE own.entity_id = ? AND own.role = 'attendee' AND other.role = 'attendee' AND other.entity_id IN ${ID_LIST}`,
    personId,
    idList(others),
  )
  return count ?? 0
}
