import type { MemoryDb } from '../db/memory-db.ts'
import { replaceIdInWaitingChanges } from '../review/waiting-changes.ts'

const LEARNED_FROM = `
  SELECT id, dedupe_key AS statement FROM items WHERE source_meeting_id = ?
  UNION ALL
  SELECT r.id, from_id || '|' || type || '|' || to_id FROM evidence e JOIN relations r ON r.id = e.target_id
  WHERE e.meeting_id = ?`

/**
 * Reading a meeting again replaces its items and relations by equal ones with new ids. The changes that later
 * meetings proposed for them ("mark done", "new role") must follow, or accepting them would do nothing.
 */
export function keepingProposalTargets<T>(db: MemoryDb, meetingId: string, readAgain: () => T): T {
  const learned = () => db.all<{ id: string; statement: string }>(LEARNED_FROM, meetingId, meetingId)
  const before = learned()
  const result = readAgain()
  if (before.length === 0) return result
  const after = learned()
  for (const { id, statement } of before) {
    const successor = after.find(row => row.statement === statement)
    if (successor && !after.some(row => row.id === id)) replaceIdInWaitingChanges(db, id, successor.id)
  }
  return result
}
