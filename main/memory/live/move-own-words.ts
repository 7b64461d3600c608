import { itemDedupeKey } from '../../../common/memory/keys.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { leaveEmployment, leaveRole, syncEmploymentAttributes } from '../review/employment-attributes.ts'
import { rowValue } from '../review/ended-value.ts'
import { getItemRow, updateItemRow } from '../rows/items.ts'
import { getRelationRow, updateRelationRow } from '../rows/relations.ts'

interface Correction {
  meetingId: string
  speakerId: number
  /** Who was taken for the speaker. */
  fromId: string
  toId: string
}

/**
 * A speaker turned out to be somebody else. What was learned from their words is learned anew, but what the user
 * confirmed or edited stays as it is, and so has to move here. What other lines say, too, stays with the first one.
 */
export async function moveOwnWords(ctx: MemoryContext, correction: Correction): Promise<void> {
  const { db } = ctx
  const { meetingId, speakerId, fromId, toId } = correction
  const names = ctx.names()
  const saidOnlyHere = <Row>(table: 'item' | 'relation', column: string) =>
    db.all<Row>(
      `SELECT * FROM ${table}s target WHERE sticky AND ${column} = ? AND (
         SELECT MIN(meeting_id IS ? AND speaker_id IS ?) FROM evidence WHERE target_type = '${table}' AND target_id = target.id)`,
      fromId,
      meetingId,
      speakerId,
    )
  const items = saidOnlyHere<ItemRow>('item', 'subject_id')
  const relations = saidOnlyHere<RelationRow>('relation', 'from_id')
  db.tx(() => {
    for (const row of items) {
      const statement = row.statement.replaceAll(names.name(fromId), () => names.name(toId))
      updateItemRow(db, row.id, {
        statement,
        subjectId: toId,
        ownerId: row.owner_id === fromId ? toId : undefined,
        dedupeKey: itemDedupeKey(toId, row.predicate, rowValue({ ...row, statement })),
      })
    }
    for (const { id } of relations) updateRelationRow(db, id, { fromId: toId })
  })
  for (const row of items) await leaveRole(ctx, row)
  for (const row of relations) await leaveEmployment(ctx, row)
  await syncEmploymentAttributes(
    ctx,
    distinctValues(items.map(({ id }) => getItemRow(db, id))),
    distinctValues(relations.map(({ id }) => getRelationRow(db, id))),
  )
}
