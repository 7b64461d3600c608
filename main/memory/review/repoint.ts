import type { MemoryDb } from '../db/memory-db.ts'

/** Puts an entity in a placeholder's place; among items, only in those of `sourceMeetingId` if given. Returns the item fields changed. */
export function repointEntity(
  db: MemoryDb,
  oldId: string,
  newId: string,
  now: string,
  sourceMeetingId?: string | null,
): number {
  let changed = 0
  for (const column of ['subject_id', 'owner_id', 'counterparty_id']) {
    changed += db.run(
      `UPDATE items SET ${column} = ?, updated_at = ?
       WHERE ${column} = ? AND source_meeting_id IS COALESCE(?, source_meeting_id)`,
      newId,
      now,
      oldId,
      sourceMeetingId,
    ).changes
  }
  for (const column of ['from_id', 'to_id']) {
    db.run(`UPDATE relations SET ${column} = ?, updated_at = ? WHERE ${column} = ?`, newId, now, oldId)
  }
  return changed
}
