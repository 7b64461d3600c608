/*
 * Deletes automatic items and relations whose newest evidence comes from a meeting dated before a
 * cutoff day. The cutoff is worked out first; selection, removal and the audit entry then share
 * one transaction, so the log can't disagree with what was deleted.
 */
import { DAY_MS } from '../../../common/clock.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceTarget } from '../db/row-types.ts'
import { utcDayOf } from '../db/times.ts'
import { insertAudit } from '../rows/audit.ts'
import { AUTOMATIC, type Removal, removeLearned } from './meeting-memory.ts'

/** Removes what the AI learned and no meeting has repeated within the retention period. */
export function retentionSweep(db: MemoryDb, retentionDays: number | null): Removal {
  if (!retentionDays || retentionDays <= 0)
    return { removedItems: 0, removedRelations: 0, staleSummaries: [] }
  // Without the clamp, a huge retention period would give a Date out of range, on which
  // toISOString throws.
  const cutoff = utcDayOf(new Date(Math.max(0, Date.now() - retentionDays * DAY_MS)).toISOString())
  // MAX over no rows is NULL, and comparing with NULL selects nothing, so a target without
  // evidence stays.
  const agedOut = (type: EvidenceTarget) =>
    db.column(
      `SELECT id FROM ${type}s target WHERE ${AUTOMATIC} AND ? > (
         SELECT MAX(m.date) FROM evidence e JOIN meetings m ON m.id = e.meeting_id
         WHERE e.target_type = ? AND e.target_id = target.id)`,
      cutoff,
      type,
    )
  return db.tx(() => {
    const removal = removeLearned(db, agedOut('item'), agedOut('relation'))
    const { removedItems, removedRelations } = removal
    if (removedItems + removedRelations > 0)
      insertAudit(db, {
        actor: 'system',
        op: 'retention_sweep',
        targetType: 'item',
        targetId: 'retention',
        summary: `Aged out ${removedItems} AI memories older than ${retentionDays} days`,
      })
    return removal
  })
}
