import type { MemoryDb } from '../db/memory-db.ts'
import { replaceIdInWaitingChanges } from '../review/waiting-changes.ts'

/** Moving one of these counts as a change of the record. */
const ENDS = [
  ['items', 'subject_id'],
  ['relations', 'from_id'],
  ['relations', 'to_id'],
] as const

/** The project or organisation that a record belongs to. */
export const CONTEXT_COLUMNS = [
  ['items', 'context_project_id'],
  ['items', 'context_org_id'],
  ['relations', 'context_id'],
  ['notes', 'project_id'],
] as const

const OTHER_REFERENCES = [
  ['items', 'object_entity_id'],
  ['items', 'owner_id'],
  ['items', 'counterparty_id'],
  ['evidence', 'speaker_entity_id'],
  ['meeting_speakers', 'entity_id'],
  ['notes', 'entity_id'],
  ['proposals', 'entity_id'],
  ...CONTEXT_COLUMNS,
] as const

/** Moves everything that refers to a merged entity to the one that survives. */
export function rewireMergedEntity(db: MemoryDb, fromId: string, intoId: string, now: string): void {
  if (fromId === intoId) return
  db.tx(() => {
    for (const [table, column] of ENDS)
      db.run(`UPDATE ${table} SET ${column} = ?, updated_at = ? WHERE ${column} = ?`, intoId, now, fromId)
    for (const [table, column] of OTHER_REFERENCES)
      db.run(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`, intoId, fromId)
    for (const table of ['meeting_entities', 'segment_entities']) {
      db.run(`UPDATE OR IGNORE ${table} SET entity_id = ? WHERE entity_id = ?`, intoId, fromId)
      db.run(`DELETE FROM ${table} WHERE entity_id = ?`, fromId)
    }
    db.run('UPDATE OR IGNORE meeting_projects SET project_id = ? WHERE project_id = ?', intoId, fromId)
    db.run('DELETE FROM relations WHERE from_id = to_id')
    // else a change that is accepted later would be stored for a contact that is gone
    replaceIdInWaitingChanges(db, fromId, intoId)
  })
}

/** Moves back the items and relation ends that were first recorded for the merged entity. */
export function unwireMergedEntity(db: MemoryDb, fromId: string, intoId: string, now: string): void {
  db.tx(() => {
    for (const [table, column] of ENDS)
      db.run(
        `UPDATE ${table} SET ${column} = ?, updated_at = ? WHERE ${column} = ? AND original_${column} = ?`,
        fromId,
        now,
        intoId,
        fromId,
      )
    db.run(
      'UPDATE items SET object_entity_id = ? WHERE object_entity_id = ? AND original_object_entity_id = ?',
      fromId,
      intoId,
      fromId,
    )
  })
}
