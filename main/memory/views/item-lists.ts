import type { MemoryItem } from '../../../common/memory/records.ts'
import type { ReadContext } from '../context/context.ts'
import type { SqlValue } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { dayOf, newestFirst } from '../db/times.ts'
import { itemView } from '../rows/record-views.ts'

/** Items that an entity (the first parameter) owes, is owed or is the subject of. */
export const INVOLVING = '(subject_id = ?1 OR owner_id = ?1 OR counterparty_id = ?1)'

const STATE_RANKS: Partial<Record<string, number>> = { overdue: 0, open: 1, likely_done: 1.5, done: 2 }

export function queryItemViews(
  { db, names, nowIso }: ReadContext,
  sql: string,
  ...values: SqlValue[]
): MemoryItem[] {
  return db.all<ItemRow>(sql, ...values).map(row => itemView(db, row, names, nowIso))
}

function commitmentRank(item: MemoryItem): number {
  return STATE_RANKS[item.commitmentState ?? ''] ?? 3
}

/** Most pressing of all is what was brought up again after it was due. */
export function pressingRank(item: MemoryItem): number {
  if (item.commitmentState !== 'overdue') return commitmentRank(item)
  return item.evidence.some(({ meetingDate }) => meetingDate && dayOf(meetingDate) > item.dueDate!) ? 0 : 0.5
}

/** The most pressing first: by state, then by due date, then the latest. */
export function sortCommitmentViews(items: MemoryItem[], rank = commitmentRank): MemoryItem[] {
  return items.sort(
    (a, b) =>
      rank(a) - rank(b) ||
      newestFirst(b.dueDate ?? '9999', a.dueDate ?? '9999') ||
      newestFirst(a.observedAt, b.observedAt),
  )
}

/** For a `limit` from a page. */
export function heldBetween(limit: number, most: number): number {
  return Math.min(most, Math.max(1, Math.floor(limit) || 1))
}
