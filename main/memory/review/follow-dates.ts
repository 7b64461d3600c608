import { isOverOn } from '../../../common/memory/validity.ts'
import type { MemoryContext } from '../context/context.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { dayOf } from '../db/times.ts'
import { getEntityRow } from '../rows/entities.ts'
import { updateItemRow } from '../rows/items.ts'
import { updateRelationRow } from '../rows/relations.ts'
import { queueEntitySummary } from '../summaries/entity-summary.ts'
import { syncEmploymentAttributes } from './employment-attributes.ts'

const FOLLOWED_UNTIL = 'dates_followed_until'

/** What was announced for a day begins or ends on it: a new employer, the price from November. */
export async function followDates(ctx: MemoryContext): Promise<void> {
  const { db } = ctx
  const now = ctx.nowIso()
  const today = dayOf(now)
  const since = getMeta(db, FOLLOWED_UNTIL) ?? today
  const due = (table: 'items' | 'relations') =>
    `SELECT * FROM ${table} WHERE status = 'active'
     AND ((valid_from > ?2 AND valid_from <= ?1) OR (valid_to > ?2 AND valid_to <= ?1))`
  const items = db.all<ItemRow>(due('items'), today, since)
  const relations = db.all<RelationRow>(due('relations'), today, since)
  db.tx(() => {
    const isOver = (row: ItemRow | RelationRow) => isOverOn(today, row.valid_to)
    for (const { id } of items.filter(isOver)) updateItemRow(db, id, { status: 'superseded' }, now)
    for (const { id } of relations.filter(isOver)) updateRelationRow(db, id, { status: 'ended' }, now)
    setMeta(db, FOLLOWED_UNTIL, today)
  })
  if (items.length + relations.length === 0) return
  const people = new Set([
    ...items.map(({ subject_id }) => subject_id),
    ...relations.map(({ from_id }) => from_id),
  ])
  for (const id of people) if (getEntityRow(db, id)) queueEntitySummary(ctx, id, 70)
  await syncEmploymentAttributes(ctx, items, relations)
  ctx.emitChanged()
}
