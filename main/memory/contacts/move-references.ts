import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { distinctValues } from '../../../common/values.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingSpeakerRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { entityNames } from '../rows/entities.ts'
import { EXTRACT_AGAIN } from '../rows/meetings.ts'
import { ENDS, OTHER_REFERENCES } from '../rows/references.ts'
import { relinkMeetingSpeakers } from '../rows/relink-speakers.ts'
import { replaceIdInWaitingChanges } from '../rows/waiting-changes.ts'
import { containsName, isSearchableKey } from '../rules/name-in-text.ts'
import { moveRowsBack, recordMovedRows } from './moved-rows.ts'

/** Moves everything that refers to a merged entity to the one that survives. */
export function rewireMergedEntity(db: MemoryDb, fromId: string, intoId: string): void {
  if (fromId === intoId) return
  db.tx(() => {
    recordMovedRows(db, fromId, intoId)
    for (const [table, column] of ENDS)
      db.run(
        `UPDATE ${table} SET ${column} = ?, updated_at = ? WHERE ${column} = ?`,
        intoId,
        nowIso(),
        fromId,
      )
    for (const [table, column] of OTHER_REFERENCES)
      db.run(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`, intoId, fromId)
    db.run('UPDATE meeting_speakers SET entity_id = ? WHERE entity_id = ?', intoId, fromId)
    for (const table of ['meeting_entities', 'segment_entities']) {
      db.run(`UPDATE OR IGNORE ${table} SET entity_id = ? WHERE entity_id = ?`, intoId, fromId)
      db.run(`DELETE FROM ${table} WHERE entity_id = ?`, fromId)
    }
    // a meeting of either project is one of both
    db.run(
      `DELETE FROM meeting_projects WHERE project_id = ? AND status <> 'active' AND meeting_id IN (
         SELECT meeting_id FROM meeting_projects WHERE project_id = ? AND status = 'active')`,
      intoId,
      fromId,
    )
    db.run('UPDATE OR IGNORE meeting_projects SET project_id = ? WHERE project_id = ?', intoId, fromId)
    db.run('DELETE FROM meeting_projects WHERE project_id = ?', fromId)
    db.run('DELETE FROM relations WHERE from_id = to_id')
    // else a change that is accepted later would be stored for a contact that is gone
    replaceIdInWaitingChanges(db, fromId, intoId)
  })
}

/**
 * Gives a merged entity back what was its own. Of a merge from another device only names and first subjects tell.
 * Returns whether meetings have to be read again: in those held since the merge, the two were taken for one.
 */
export function unwireMergedEntity(
  db: MemoryDb,
  fromId: string,
  intoId: string,
  mayReadAgain = true,
): boolean {
  return db.tx(() => {
    const isRecorded = moveRowsBack(db, fromId, intoId)
    for (const [table, column] of ENDS)
      db.run(
        `UPDATE ${table} SET ${column} = ?, updated_at = ? WHERE ${column} = ? AND original_${column} = ?`,
        fromId,
        nowIso(),
        intoId,
        fromId,
      )
    db.run(
      'UPDATE items SET object_entity_id = ? WHERE object_entity_id = ? AND original_object_entity_id = ?',
      fromId,
      intoId,
      fromId,
    )
    const spokeIn = takeSpeakersBack(db, fromId, intoId)
    const mixedUp = [...(isRecorded ? spokeIn : []), ...readAsOne(db, fromId, intoId)]
    if (!mayReadAgain || mixedUp.length === 0) return false
    db.run(
      `UPDATE meetings SET extracted_hash = ? WHERE id IN ${ID_LIST}`,
      EXTRACT_AGAIN,
      idList(distinctValues(mixedUp)),
    )
    return true
  })
}

/**
 * The meetings that said something of the one, or by them, which stands with the other. What was read before the merge
 * has returned by now.
 */
function readAsOne(db: MemoryDb, fromId: string, intoId: string): string[] {
  const keys = nameKeys(db, fromId).filter(isSearchableKey)
  return db
    .all<{ meeting_id: string; text: string; said: number }>(
      `WITH known AS (
         SELECT id, 'item' AS type, statement AS text FROM items WHERE subject_id = ?1 AND origin <> 'user_stated'
         UNION ALL SELECT id, 'relation', '' FROM relations WHERE from_id = ?1 AND origin <> 'user_stated')
       SELECT e.meeting_id, known.text || ' ' || e.quote AS text, s.entity_id IS ?2 AS said
       FROM known JOIN evidence e ON e.target_type = known.type AND e.target_id = known.id
       LEFT JOIN meeting_speakers s ON s.meeting_id = e.meeting_id AND s.speaker_id = e.speaker_id
       WHERE e.meeting_id IS NOT NULL`,
      intoId,
      fromId,
    )
    .filter(({ text, said }) => said || keys.some(key => containsName(normalizeNameKey(text), key)))
    .map(({ meeting_id }) => meeting_id)
}

const nameKeys = (db: MemoryDb, id: string) => entityNames(db, id).map(normalizeNameKey)

/** Returns the meetings in which they spoke. */
function takeSpeakersBack(db: MemoryDb, fromId: string, intoId: string): string[] {
  const keys = nameKeys(db, fromId)
  return db
    .all<MeetingSpeakerRow>('SELECT * FROM meeting_speakers WHERE entity_id = ?', intoId)
    .filter(
      ({ meeting_id, speaker_id, label }) =>
        keys.includes(normalizeNameKey(label)) &&
        relinkMeetingSpeakers(db, meeting_id, [{ speakerId: speaker_id, entityId: fromId }]),
    )
    .map(row => row.meeting_id)
}
