import type { MemoryItem } from '../../../common/memory/records.ts'
import type { ReadContext } from '../context/context.ts'
import type { SqlValue } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { itemView } from '../rows/record-views.ts'

/** Items that an entity (the first parameter) owes, is owed or is the subject of. */
export const INVOLVING = '(subject_id = ?1 OR owner_id = ?1 OR counterparty_id = ?1)'

export function queryItemViews({ db, names }: ReadContext, sql: string, ...values: SqlValue[]): MemoryItem[] {
  return db.all<ItemRow>(sql, ...values).map(row => itemView(db, row, names))
}

/** For a `limit` from a page. */
export function heldBetween(limit: number, most: number): number {
  return Math.min(most, Math.max(1, Math.floor(limit) || 1))
}
