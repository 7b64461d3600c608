/*
 * Closes active items and relations whose end date has passed, and has the summaries of the people
 * concerned renewed when something begins or ends. A stored day marks how far this has got, so
 * days without a run are caught up on.
 */
import { isOver } from '../../../common/memory/validity.ts'
import type { MemoryContext } from '../context/context.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { today } from '../db/times.ts'
import { getEntityRow } from '../rows/entities.ts'
import { updateItemRow } from '../rows/items.ts'
import { updateRelationRow } from '../rows/relations.ts'
import { queueEntitySummary } from '../summaries/entity-summary.ts'

const FOLLOWED_UNTIL = 'dates_followed_until'

/** What was announced for a day begins or ends on it: a new employer, the price from November. */
export function followDates(ctx: MemoryContext): void {
  const { db } = ctx
  const day = today()
  // The first run starts from today, which makes the window empty. Later, a mark on the 1st and a
  // run on the 4th cover the 2nd to the 4th.
  const since = getMeta(db, FOLLOWED_UNTIL) ?? day
  const due = (table: 'items' | 'relations') =>
    `SELECT * FROM ${table} WHERE status = 'active'
     AND ((valid_from > ?2 AND valid_from <= ?1) OR (valid_to > ?2 AND valid_to <= ?1))`
  const items = db.all<ItemRow>(due('items'), day, since)
  const relations = db.all<RelationRow>(due('relations'), day, since)
  // The mark moves together with the statuses; if a write fails, the next run covers the same days
  // again.
  db.tx(() => {
    const hasEnded = (row: ItemRow | RelationRow) => isOver(row.valid_to)
    for (const { id } of items.filter(hasEnded)) updateItemRow(db, id, { status: 'superseded' })
    for (const { id } of relations.filter(hasEnded)) updateRelationRow(db, id, { status: 'ended' })
    setMeta(db, FOLLOWED_UNTIL, day)
  })
  if (items.length + relations.length === 0) return
  const people = new Set([
    ...items.map(({ subject_id }) => subject_id),
    ...relations.map(({ from_id }) => from_id),
  ])
  for (const id of people) if (getEntityRow(db, id)) queueEntitySummary(ctx, id, 70)
  ctx.emitChanged()
}
