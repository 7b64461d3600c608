/*
 * Merges one contact into another and takes such a merge back. In both directions the identity
 * store changes first, outside the transaction, because applyOps must not run inside one. A merge
 * leaves an undo token whose payload holds the store's snapshot and both ids; undoing it restores
 * the entity from that snapshot, then returns the rows and spends the token in one transaction.
 */
import type { MergeSnapshot } from '../../../common/identity/merge/snapshot.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MergeRequest, MergeResult, Undoable } from '../../../common/memory/edits.ts'
import type { MemoryContext } from '../context/context.ts'
import { insertAudit } from '../rows/audit.ts'
import { readUndo, spendUndo } from '../rows/undo-records.ts'
import { holdersOfFormerIds } from './follow-identity.ts'
import { unwireMergedEntity } from './move-references.ts'

/** The identity store merges; the references follow as they do after every change of the store. */
export async function merge(ctx: MemoryContext, request: MergeRequest): Promise<MergeResult> {
  const { db, identity } = ctx
  const { fromId } = request
  if (fromId === SELF_ID) throw new Error('self-cannot-merge')
  const from = entityById(identity.store, fromId)
  if (!from) throw new Error('entity-not-found')
  // Both counts have to be taken before applyOps, since the references move to the survivor with
  // it.
  const movedItems = db.scalar('SELECT COUNT(*) FROM items WHERE subject_id = ?', fromId) ?? 0
  const movedRelations =
    db.scalar('SELECT COUNT(*) FROM relations WHERE from_id = ? OR to_id = ?', fromId, fromId) ?? 0

  const store = await identity.applyOps([{ op: 'mergeEntities', into: request.intoId, from: fromId }])
  // The survivor is looked up in the new store instead of being taken from the request. If nobody
  // holds fromId as a former id, or fromId still exists, the merge did not happen.
  const intoId = holdersOfFormerIds(store).get(fromId)
  if (!intoId || entityById(store, fromId)) throw new Error('merge-refused')
  const entry = store.audit.at(-1)
  const snapshot = entry?.op.op === 'mergeEntities' ? (entry.prev as MergeSnapshot) : null

  const { undoToken } = insertAudit(db, {
    op: 'merge_entities',
    targetType: 'entity',
    targetId: intoId,
    before: { fromId },
    summary: `Merged ${from.name} into ${entityById(store, intoId)?.name}`,
    undo: { kind: 'unmerge', payload: { snapshot, fromId, intoId } },
  })
  ctx.emitChanged([intoId, fromId])
  return { intoId, undoToken, movedItems, movedRelations }
}

export async function unmerge(ctx: MemoryContext, { undoToken }: Undoable): Promise<boolean> {
  const { db, identity } = ctx
  const record = readUndo(db, undoToken)
  if (record?.kind !== 'unmerge') return false
  const { snapshot, fromId } = record.payload
  // The survivor may have been merged in turn.
  const intoId = holdersOfFormerIds(identity.store).get(fromId) ?? record.payload.intoId
  if (snapshot) {
    const store = await identity.applyOps([{ op: 'unmergeEntities', snapshot }])
    if (!entityById(store, fromId)) return false
  }
  // A token that is already spent stops here, before any row moves, so one merge is not unwired
  // twice with the same token.
  const reversed = db.tx(() => {
    if (!spendUndo(db, undoToken)) return false
    unwireMergedEntity(db, fromId, intoId)
    return true
  })
  if (reversed) ctx.emitChanged([intoId, fromId])
  return reversed
}
