import type { MemoryDb } from '../db/memory-db.ts'
import { nowIso } from '../db/times.ts'
import { replaceIdInWaitingChanges } from './waiting-changes.ts'

/**
 * Puts an entity in a placeholder's place, also in what waits for review; among items and proposals, only in those of
 * the meeting or note `sourceRef` if given. Returns the item fields changed.
 */
export function repointEntity(db: MemoryDb, oldId: string, newId: string, sourceRef?: string | null): number {
  let changed = 0
  const now = nowIso()
  for (const column of ['subject_id', 'owner_id', 'counterparty_id']) {
    changed += db.run(
      `UPDATE items SET ${column} = ?, updated_at = ?
       WHERE ${column} = ? AND (? IS NULL OR source_meeting_id = ?
         OR id IN (SELECT target_id FROM evidence WHERE target_id = items.id AND target_type = 'item' AND note_id = ?))`,
      newId,
      now,
      oldId,
      sourceRef,
      sourceRef,
      sourceRef,
    ).changes
  }
  for (const column of ['from_id', 'to_id']) {
    db.run(`UPDATE relations SET ${column} = ?, updated_at = ? WHERE ${column} = ?`, newId, now, oldId)
  }
  replaceIdInWaitingChanges(db, oldId, newId, sourceRef)
  return changed
}
