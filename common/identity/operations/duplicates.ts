/*
 * Merges duplicates, takes merges back and marks entities as different. An operation first checks
 * whether there is anything to do and answers with unchanged if not; otherwise it alters the store
 * and returns a summary with the data for the audit entry. For a merge that data is the snapshot
 * which unmergeEntities later expects, whose kind decides between undoing a merge and an
 * inversion.
 */
import { resolveEntity, withMember } from '../entities.ts'
import { compareIds } from '../entity-ids.ts'
import { invertEntityIdentity, mergeEntityInto } from '../merge/merge-entities.ts'
import { inversionSnapshot, mergeSnapshot, recordsAround } from '../merge/snapshot.ts'
import { restoreMergeSnapshot, undoIdentityInversion } from '../merge/unmerge.ts'
import { entityById } from '../resolve-entity.ts'
import { SELF_ID, type VaultEntity, type VaultStore } from '../vault-store.ts'
import { applied, type Operation, type Outcome, unchanged } from './outcome.ts'

export const mergeEntities: Operation<'mergeEntities'> = (store, op, context) => {
  const into = resolveEntity(store, op.into)
  const from = resolveEntity(store, op.from)
  if (from?.id === SELF_ID) return unchanged('Self cannot be merged away')
  if (!into || !from) return unchanged('Entities could not be resolved')
  // Both names lead to one entity when one side has already absorbed the other, which may be a
  // merge in the opposite direction.
  if (into === from) return invertMerge(store, op, context)
  if (into.kind !== from.kind) return unchanged('Only entities of the same kind can be merged')
  // The merge runs inside mergeSnapshot, between its two copies of the surroundings.
  const snapshot = mergeSnapshot(store, into.id, from.id, context.now, () =>
    mergeEntityInto(store, into.id, from.id, context),
  )
  return applied(`Merged ${from.name} into ${into.name}`, snapshot)
}

/** Two opposite merges of one pair, in either order, leave the entity under the id that sorts first. */
const invertMerge: Operation<'mergeEntities'> = (store, op, context) => {
  // Looks up op.from and op.into as ids, not as names. With Kate absorbed by Katherine, a merge
  // into person:kate from person:katherine finds Kate here; her id has no entity and sorts first,
  // so the identity is inverted. The other way round compareIds refuses, which keeps devices from
  // swapping back and forth.
  const former = entityById(store, op.from)?.mergedFrom?.find(({ id }) => id === op.into)
  if (!former || entityById(store, op.into) || compareIds(former.id, op.from) >= 0) {
    return unchanged('Entities are already merged')
  }
  const snapshot = inversionSnapshot(store, op.from, former.id, context.now, () =>
    invertEntityIdentity(store, op.from, former, context),
  )
  return applied(`Resolved inverse merge to ${former.name}`, snapshot)
}

export const unmergeEntities: Operation<'unmergeEntities'> = (store, { snapshot }) => {
  if (snapshot.kind === 'merge') {
    const { intoId, fromId } = snapshot
    const [intoEntity, fromEntity] = [entityById(store, intoId), entityById(store, fromId)]
    // Both being present isn't enough: if intoId still lists fromId as absorbed, there is
    // something to take back.
    if (intoEntity && fromEntity && !intoEntity.mergedFrom?.some(({ id }) => id === fromId)) {
      return unchanged('Entities are already unmerged')
    }
    // Has to be built before the restore. The entities need no copy, because restoring puts new
    // objects in their places; the records around them are copied.
    const prev = { kind: 'merge', intoEntity, fromEntity, ...recordsAround(store, [intoId, fromId]) }
    restoreMergeSnapshot(store, snapshot)
    return applied(`Restored ${snapshot.intoEntity.name} and ${snapshot.fromEntity.name}`, prev)
  }
  const { beforeId, afterId } = snapshot
  const entity = entityById(store, afterId)
  // With afterId gone and beforeId back, a repeated undo has nothing left to do.
  if (!entity && entityById(store, beforeId)) return unchanged('Identity inversion is already reversed')
  const prev = { kind: 'inversion', entity, ...recordsAround(store, [beforeId, afterId]) }
  undoIdentityInversion(store, snapshot)
  return applied(`Restored canonical identity ${snapshot.beforeEntity.name}`, prev)
}

export const markNotSameAs: Operation<'markNotSameAs'> = (store, op, { now }) =>
  setDifferent(store, op, true, now)

export const unmarkNotSameAs: Operation<'unmarkNotSameAs'> = (store, op, { now }) =>
  setDifferent(store, op, false, now)

function setDifferent(
  store: VaultStore,
  { entity, other }: { entity: string; other: string },
  areDifferent: boolean,
  now: string,
): Outcome {
  const [a, b] = [resolveEntity(store, entity), resolveEntity(store, other)]
  if (!a || !b || a === b) return unchanged('Distinct entities could not be resolved')
  const isMarked = (one: VaultEntity, two: VaultEntity) => one.notSameAs?.includes(two.id) ?? false
  // The mark is kept on both entities. If just one side has it, neither marking nor clearing
  // counts as done, and the lines below bring both into line.
  if (isMarked(a, b) === areDifferent && isMarked(b, a) === areDifferent) {
    return unchanged(`Entities ${areDifferent ? 'are already' : 'were not'} marked as different`)
  }
  // Read before the lists are replaced; undefined stands for an entity that had none.
  const prev = { entity: a.notSameAs, other: b.notSameAs }
  a.notSameAs = withMember(a.notSameAs, b.id, areDifferent)
  b.notSameAs = withMember(b.notSameAs, a.id, areDifferent)
  a.updatedAt = b.updatedAt = now
  return applied(
    areDifferent
      ? `Marked ${a.name} and ${b.name} as different people`
      : `Cleared the difference marker for ${a.name} and ${b.name}`,
    prev,
  )
}
