/*
 * Reverses recorded edits from the undo token that their audit entry returned. The record's kind
 * picks the path: merges and entity scopes have their own asynchronous reversals, while the other
 * kinds run in one transaction through reverse. Saved rows are first adjusted for merges that
 * happened since, then written back, and the tombstones left by the edit are cleared so the
 * restored fact can be learned from its sources again. The entities that come back from reverse
 * are announced once the transaction is done.
 */
import type { Undoable } from '../../../common/memory/edits.ts'
import { holdersOfFormerIds } from '../contacts/follow-identity.ts'
import { unmerge } from '../contacts/merge.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueItemEmbedding } from '../context/queue-work.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceRow, ItemRow, RelationRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { reverseEntityScope } from '../removal/contact-deletion.ts'
import { restoreRejected } from '../review/apply-decisions.ts'
import { evidenceForTarget } from '../rows/evidence.ts'
import {
  deleteItemRows,
  entitiesIn,
  getItemRow,
  itemPatchOf,
  restoreItemRow,
  updateItemRow,
} from '../rows/items.ts'
import { restoreNote, softDeleteNote } from '../rows/notes.ts'
import { deleteRelationRows, getRelationRow, relationPatchOf, updateRelationRow } from '../rows/relations.ts'
import {
  clearItemTombstones,
  clearRelationTombstones,
  closeLines,
  tombstoneItemEvidence,
} from '../rows/tombstones.ts'
import { readUndo, spendUndo, type UndoRecord } from '../rows/undo-records.ts'
import { restoreWithdrawnChanges } from '../rows/waiting-changes.ts'
import { insertRow } from '../rows/write-row.ts'
import { keepReplaced, rewriteItem } from './items.ts'

type RowUndo = Exclude<UndoRecord, { kind: 'entity_scope' | 'unmerge' }>
type Changed = Array<string | null | undefined>

/** Reverses a recorded change, once. A reversal that fails leaves the token usable. */
export async function undo(ctx: MemoryContext, { undoToken }: Undoable): Promise<boolean> {
  const { db } = ctx
  const record = readUndo(db, undoToken)
  if (!record) return false
  if (record.kind === 'unmerge') return unmerge(ctx, { undoToken })
  if (record.kind === 'entity_scope') {
    // This reversal is awaited and can't share the synchronous transaction below. The token is
    // spent afterwards, so if the reversal throws, it can be tried again.
    await reverseEntityScope(ctx, record.payload)
    return db.tx(() => spendUndo(db, undoToken))
  }
  const changed = db.tx(() => {
    const changed = reverse(ctx, record)
    // Null means nothing was reversed, so the token is kept and the caller gets false. An empty
    // array is truthy and still counts as a reversal. A throw inside reverse rolls back the writes
    // and the spending together.
    if (changed) spendUndo(db, undoToken)
    return changed
  })
  if (changed) ctx.emitChanged(changed)
  return changed !== null
}

/** Returns the entities concerned, or null for a kind of record that this version doesn't know. */
function reverse(ctx: MemoryContext, { kind, payload }: RowUndo): Changed | null {
  const { db } = ctx
  switch (kind) {
    case 'delete_item': {
      const row = getItemRow(db, payload.id)
      if (row) takeBackItem(db, row)
      return entitiesIn(row)
    }
    case 'restore_item': {
      const row = getItemRow(db, payload.row.id)
      // The row must still exist to be rewritten; if it has been deleted since, nothing is
      // recreated here. Entities from both the present and the restored row are returned, because
      // the edit may have moved the item between them.
      const restored = row && rewriteItem(ctx, row, itemPatchOf(afterMerges(ctx, payload.row)))
      clearItemTombstones(db, payload.row, evidenceForTarget(db, 'item', payload.row.id))
      return [...entitiesIn(row), ...entitiesIn(restored)]
    }
    case 'restore_deleted_item': {
      const concerned = restoreItem(ctx, payload)
      clearItemTombstones(db, payload.row, payload.evidence)
      // The saved proposals may be absent from a record, in which case there is nothing to put
      // back.
      restoreWithdrawnChanges(db, payload.proposals ?? [])
      return concerned
    }
    case 'restore_rejected':
      restoreRejected(db, payload)
      return payload.items.flatMap(item => restoreItem(ctx, item))
    case 'restore_item_status':
      return entitiesIn(updateItemRow(db, payload.id, { status: payload.status, validTo: null }))
    case 'delete_relation': {
      const row = getRelationRow(db, payload.id)
      if (row) {
        closeLines(db, row)
        deleteRelationRows(db, [row.id])
      }
      // Each role is itself an undo record, made when the job change touched another row, so it
      // goes back through this same function within the same transaction.
      for (const role of payload.roles ?? []) reverse(ctx, role)
      return [row?.from_id, row?.to_id]
    }
    case 'restore_relation':
    case 'restore_deleted_relation': {
      const row = afterMerges(ctx, payload.row)
      if (kind === 'restore_relation') updateRelationRow(db, row.id, relationPatchOf(row))
      else {
        // OR IGNORE leaves a row alone if one with the same key is already there, so restoring
        // can't fail on a duplicate or overwrite it. The evidence lines below follow the same
        // rule.
        insertRow(db, 'relations', { ...row, updated_at: nowIso() }, 'OR IGNORE')
        for (const line of payload.evidence) insertRow(db, 'evidence', line, 'OR IGNORE')
      }
      clearRelationTombstones(db, payload.row)
      for (const role of payload.roles ?? []) reverse(ctx, role)
      return [row.from_id, row.to_id]
    }
    case 'delete_note':
    case 'restore_note': {
      const note = (kind === 'delete_note' ? softDeleteNote : restoreNote)(db, payload.id)
      ctx.onLocalChange()
      return [note?.entity_id]
    }
    default:
      return null
  }
}

/** Deletes a new item. The values that it replaced hold again, unless a still newer one has replaced it in turn. */
function takeBackItem(db: MemoryDb, row: ItemRow): void {
  tombstoneItemEvidence(db, row)
  deleteItemRows(db, [row.id])
  // The row is already deleted, but its values are still in memory. If something newer replaced
  // it, the older values now point at that and stay replaced.
  if (row.superseded_by) return keepReplaced(db, row)
  // An older value that was only learned afterwards went straight into the history, and stays there.
  db.run(
    `UPDATE items SET status = 'active', superseded_by = NULL, valid_to = NULL, updated_at = ?
     WHERE superseded_by = ? AND status IN ('active', 'superseded') AND created_at <= ?`,
    nowIso(),
    row.id,
    row.created_at,
  )
}

/** Returns the entities in it. */
function restoreItem(ctx: MemoryContext, deleted: { row: ItemRow; evidence: EvidenceRow[] }): Changed {
  const row = afterMerges(ctx, deleted.row)
  if (restoreItemRow(ctx.db, row, deleted.evidence)) queueItemEmbedding(ctx)
  return entitiesIn(row)
}

/** A saved row may name an entity that has been merged into another since. */
function afterMerges<Row extends ItemRow | RelationRow>(ctx: MemoryContext, row: Row): Row {
  const holders = holdersOfFormerIds(ctx.identity.store)
  // The row's own id has no underscore before it and so isn't mapped, and neither are the
  // original_ columns. A null value is looked up as the text "null", finds no holder and stays
  // null.
  const followsMerges = (column: string) => column.endsWith('_id') && !column.startsWith('original_')
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => [
      column,
      (followsMerges(column) && holders.get(String(value))) || value,
    ]),
  ) as Row
}
