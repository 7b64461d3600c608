/*
 * Applies the user's own edits to memory items: create, reword, retract and delete, plus the
 * superseding of older values. Each edit resolves or loads its row first, then does its writes and
 * its audit entry in one db.tx, so that they stand or fall together. The audit entry carries the
 * data from which the edit can be undone, and all but creation hand its token back to the caller.
 * Change events go out after the transaction has returned, so listeners don't hear of an edit that
 * was rolled back. Rows written here from the user's words carry USER_STATED.
 */
import type { ItemPatch, RetractReason, Undoable } from '../../../common/memory/edits.ts'
import { itemDedupeKey } from '../../../common/memory/keys.ts'
import { isSingleValuedPredicate, likePredicates } from '../../../common/memory/predicates.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { isOver } from '../../../common/memory/validity.ts'
import { ensureEntityByName } from '../contacts/ensure-entity.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueItemEmbedding } from '../context/queue-work.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { nowIso, today } from '../db/times.ts'
import { insertAudit } from '../rows/audit.ts'
import { evidenceForTarget } from '../rows/evidence.ts'
import {
  deleteItemRows,
  entitiesIn,
  getItemRow,
  type ItemRowPatch,
  insertItem,
  updateItemRow,
} from '../rows/items.ts'
import { itemView, shownStatement } from '../rows/record-views.ts'
import { addTombstone, closeLines, tombstoneItemEvidence } from '../rows/tombstones.ts'
import { withdrawChangesOf } from '../rows/waiting-changes.ts'
import { dateAfterRewording } from '../rules/date-after-rewording.ts'
import { areForOtherYears } from '../rules/each-year.ts'
import { objectAfterRewording } from '../rules/object-text.ts'
import { USER_STATED } from './stated.ts'

export async function createItem(ctx: MemoryContext, { item }: { item: ProposedItem }): Promise<MemoryItem> {
  const { db } = ctx
  // Resolving a name is asynchronous and may create the person, so it is awaited before the
  // synchronous transaction starts. An id wins over a name; with neither, or with two empty
  // strings, the result is falsy and the next line throws.
  const subjectId =
    item.subjectId || (item.subjectName && (await ensureEntityByName(ctx, item.subjectName, 'person')))
  if (!subjectId) throw new Error('subject-required')
  const row = db.tx(() => {
    // The proposal is spread first so that the fields after it win: a proposal can't set its own
    // origin, status or creator. An empty predicate falls back to the kind, while a confidence of
    // 0 is kept because ?? replaces only null and undefined.
    const row = insertItem(db, {
      ...item,
      ...USER_STATED,
      subjectId,
      status: 'active',
      predicate: item.predicate || item.kind,
      confidence: item.confidence ?? 0.95,
      observedAt: nowIso(),
      createdBy: 'user',
    })
    // Needs the inserted row, since the earlier items are made to point at its id. The undo record
    // holds just that id: taking the item back finds what it replaced through superseded_by.
    supersedeSingleValuedItems(db, row)
    insertAudit(db, {
      ...itemAudit(row, 'create_item'),
      after: { statement: row.statement },
      undo: { kind: 'delete_item', payload: { id: row.id } },
    })
    return row
  })
  return announced(ctx, row, [row.context_project_id])
}

export function updateItem(
  ctx: MemoryContext,
  { id, patch }: { id: string; patch: ItemPatch },
): MemoryItem & Undoable {
  const { db } = ctx
  const before = existingItem(db, id)
  // the user edits the words of the page
  const shown = { statement: shownStatement(before, ctx.lang()), objectText: before.object_text }
  const { statement: typed = shown.statement } = patch
  // The typed text is compared with the statement as shown, which can differ from the stored one.
  // If the user left it alone, the stored statement is kept, so saving another field doesn't write
  // the displayed wording into the row.
  const isReworded = typed !== shown.statement
  const statement = isReworded ? typed : before.statement
  // An undefined object means the patch didn't mention it, so it is derived from the rewording. An
  // explicit null or empty string is taken as given, and the dedupe key then falls back to the
  // statement.
  const objectText = patch.objectText === undefined ? objectAfterRewording(shown, typed) : patch.objectText
  const dedupeKey = itemDedupeKey(
    before.subject_id,
    patch.predicate ?? before.predicate,
    objectText || statement,
  )
  const { statement: shownText } = shown
  const moved = (date: string | null) =>
    dateAfterRewording({ statement: shownText, date, observedAt: before.observed_at }, typed)
  const dates = {
    dueDate: moved(before.due_date),
    validFrom: moved(before.valid_from),
    validTo: moved(before.valid_to),
  }
  const { row, undoToken } = db.tx(() => {
    if (isReworded || objectText !== before.object_text) closeLines(db, before)
    // Later spreads win. A patch with a status and its own validTo first gets today's date from
    // endOf, then the user's date replaces it; likewise a due date in the patch beats the one
    // moved by the rewording. The computed statement, object and key come last, so the raw patch
    // can't undo them.
    const all = {
      ...(isReworded && dates),
      ...endOf(patch),
      ...patch,
      ...USER_STATED,
      statement,
      objectText,
      dedupeKey,
    }
    return rewriteWithUndo(ctx, 'update_item', before, all, patch)
  })
  return { ...announced(ctx, row, entitiesIn(before)), undoToken }
}

/** From the day on which a promise was kept, the same promise is a new one. */
function endOf({ status }: ItemPatch): ItemPatch {
  // No status in the patch gives an empty object, which leaves validTo untouched. Going back to
  // active clears the end date; any other status sets it to today.
  if (!status) return {}
  return { validTo: status === 'active' ? null : today() }
}

export function retractItem(
  ctx: MemoryContext,
  { id, reason }: { id: string; reason: RetractReason },
): MemoryItem & Undoable {
  const { db } = ctx
  const before = existingItem(db, id)
  const { row, undoToken } = db.tx(() => {
    // A wrong item leaves tombstones for its evidence and for itself and becomes retracted. For
    // any other reason it was true once, so it becomes superseded. Both end today.
    if (reason === 'wrong') {
      tombstoneItemEvidence(db, before)
      addTombstone(db, { kind: 'item', ref: id })
    } else closeLines(db, before)
    const status = reason === 'wrong' ? 'retracted' : 'superseded'
    return rewriteWithUndo(ctx, `retract_${reason}`, before, { status, validTo: today() }, { status })
  })
  return { ...announced(ctx, row), undoToken }
}

function rewriteWithUndo(
  ctx: MemoryContext,
  op: string,
  before: ItemRow,
  patch: ItemRowPatch,
  after: ItemPatch,
) {
  // The undo payload is the whole row as it was before, not just the changed fields, so restoring
  // it doesn't depend on what the patch contained. Callers run this inside their transaction.
  const row = rewriteItem(ctx, before, patch)
  const undo = { kind: 'restore_item', payload: { row: before } } as const
  return { row, undoToken: insertAudit(ctx.db, { ...itemAudit(row, op), before, after, undo }).undoToken }
}

export function deleteItem(ctx: MemoryContext, id: string): Undoable {
  const { db } = ctx
  const row = existingItem(db, id)
  const { undoToken } = db.tx(() => {
    // Evidence has to be read before forgetItem deletes the item's rows, because the undo record
    // needs it to put the item back. The withdrawn proposals are saved there for the same reason.
    const evidence = evidenceForTarget(db, 'item', id)
    forgetItem(db, row)
    const proposals = withdrawChangesOf(db, id)
    return insertAudit(db, {
      ...itemAudit(row, 'delete_item'),
      before: row,
      undo: { kind: 'restore_deleted_item', payload: { row, evidence, proposals } },
    })
  })
  ctx.emitChanged(entitiesIn(row))
  return { undoToken }
}

/** Deletes an item so that reading its meetings again doesn't bring it back. */
export function forgetItem(db: MemoryDb, row: ItemRow): void {
  // what the user corrected was still said in a meeting
  if (row.origin !== 'user_stated' || row.source_meeting_id) tombstoneItemEvidence(db, row)
  // Repoints the older rows before this one goes. If A was replaced by B and B by C, deleting B
  // makes A point at C; if nothing replaced B, A's link becomes null but its status stays as it
  // was.
  keepReplaced(db, row)
  deleteItemRows(db, [row.id])
}

/** What an item replaced stays replaced without it. */
export function keepReplaced(db: MemoryDb, { id, superseded_by }: ItemRow): void {
  const sql = 'UPDATE items SET superseded_by = ?, updated_at = ? WHERE superseded_by = ?'
  db.run(sql, superseded_by, nowIso(), id)
}

/** A new role, employer or price ends the earlier ones. */
export function supersedeSingleValuedItems(db: MemoryDb, item: ItemRow): void {
  if (!isSingleValuedPredicate(item.predicate)) return
  const endedOn = item.valid_from ?? today()
  // Looks for active items of the same subject under any like predicate, leaving out the new item
  // itself. Values meant for other years don't compete with it and are filtered out.
  const earlier = db
    .all<ItemRow>(
      `SELECT * FROM items WHERE subject_id = ? AND predicate IN ${ID_LIST} AND status = 'active' AND id != ?`,
      item.subject_id,
      idList(likePredicates(item.predicate)),
      item.id,
    )
    .filter(row => !areForOtherYears(row, item))
  // A start date that is already over makes the earlier items superseded at once. With a start
  // next month they stay active but get that date as valid_to, and superseded_by links them to the
  // new item in both cases.
  db.run(
    `UPDATE items SET status = ?, valid_to = ?, superseded_by = ?, updated_at = ? WHERE id IN ${ID_LIST}`,
    isOver(endedOn) ? 'superseded' : 'active',
    endedOn,
    item.id,
    nowIso(),
    idList(earlier.map(({ id }) => id)),
  )
}

export function rewriteItem(ctx: MemoryContext, before: ItemRow, patch: ItemRowPatch): ItemRow {
  // The non-null assertion relies on the caller having just loaded the row. The embedding is
  // queued on each rewrite, whichever fields changed.
  const row = updateItemRow(ctx.db, before.id, patch)!
  queueItemEmbedding(ctx)
  return row
}

function existingItem(db: MemoryDb, id: string): ItemRow {
  const row = getItemRow(db, id)
  if (!row) throw new Error('item-not-found')
  return row
}

export function itemAudit(row: ItemRow, op: string) {
  return { op, targetType: 'item', targetId: row.id, summary: row.statement }
}

function announced(
  ctx: MemoryContext,
  row: ItemRow,
  alsoChanged: ReturnType<typeof entitiesIn> = [],
): MemoryItem {
  // alsoChanged carries the entities of the row before an edit, so that a page the item has just
  // left is refreshed too.
  ctx.emitChanged([...entitiesIn(row), ...alsoChanged])
  return itemView(ctx.db, row, ctx.names())
}
