/*
 * Undoes a merge or an inversion in the given store, from the snapshot taken around it. Entities
 * and notSameAs lists are compared three ways, so that edits made since outlast the undo, while
 * facts and relationships that are still as the change left them give way to the former ones.
 * Entities are put back first, because the later steps look them up in the store.
 */
import { deepCopy } from '../../values.ts'
import { normalizeNameKey } from '../name-key.ts'
import { entityById } from '../resolve-entity.ts'
import type { VaultStore } from '../vault-store.ts'
import { moveFacts, moveNotSameAs, moveRelationships, putRecord } from './move-references.ts'
import type { EntityMergeSnapshot, InversionSnapshot, MergeSnapshot } from './snapshot.ts'
import { dropUntouched, restoreRecords, threeWayEntity, threeWayOptionalList } from './three-way.ts'

export function restoreMergeSnapshot(store: VaultStore, snapshot: EntityMergeSnapshot): void {
  const { intoId, fromId, intoEntity, fromEntity } = snapshot
  const current = entityById(store, intoId)
  // another device merged the two the other way round, and that merge won
  if (!current && entityById(store, fromId)?.mergedFrom?.some(({ id }) => id === intoId)) {
    // Just the ids and the former entities trade places. In the second call the survivor is found
    // under intoId, so this goes one level deep.
    const reversed = { intoId: fromId, fromId: intoId, intoEntity: fromEntity, fromEntity: intoEntity }
    return restoreMergeSnapshot(store, { ...snapshot, ...reversed })
  }
  if (current)
    store.entities[intoId] = threeWayEntity(snapshot.intoEntity, snapshot.afterEntity, current, intoId)
  store.entities[fromId] = deepCopy(snapshot.fromEntity)
  restoreRecords(store.facts, snapshot.facts, snapshot.factsAfter)
  restoreRecords(store.relationships, snapshot.relationships, snapshot.relationshipsAfter)
  restoreNotSameAs(store, snapshot, [intoId, fromId])
  // Besides fromId this covers the ids which that entity had itself absorbed before the merge, as
  // they come back in its mergedFrom.
  for (const id of [fromId, ...(snapshot.fromEntity.mergedFrom ?? []).map(former => former.id)])
    takeFromLaterHolder(store, id)
}

/** When merges are undone in another order than they were made, a third entity still has the names of one that is back. */
function takeFromLaterHolder(store: VaultStore, id: string): void {
  const returned = entityById(store, id)
  const holder = Object.values(store.entities).find(
    entity => entity !== returned && entity.mergedFrom?.some(former => former.id === id),
  )
  if (!returned || !holder) return
  // Compared by key, so that an alias which differs just in case or honorific goes too.
  const names = [returned.name, ...returned.aliases].map(normalizeNameKey)
  holder.mergedFrom = holder.mergedFrom?.filter(former => former.id !== id)
  holder.aliases = holder.aliases.filter(alias => !names.includes(normalizeNameKey(alias)))
}

export function undoIdentityInversion(store: VaultStore, snapshot: InversionSnapshot): void {
  const { beforeId, afterId } = snapshot
  const current = entityById(store, afterId)
  if (current) {
    delete store.entities[afterId]
    store.entities[beforeId] = threeWayEntity(snapshot.beforeEntity, snapshot.afterEntity, current, beforeId)
  }
  // Has to come before the moves: they give records new ids, under which an untouched one would no
  // longer be recognised. What is left after this was edited or added since.
  dropUntouched(store.facts, snapshot.factsAfter)
  dropUntouched(store.relationships, snapshot.relationshipsAfter)
  moveFacts(store, [afterId], beforeId)
  moveRelationships(store, [afterId], beforeId)
  // An edited record may now have the id of a former one, and putRecord then lets the better
  // source decide.
  for (const fact of Object.values(snapshot.facts)) putRecord(store.facts, deepCopy(fact))
  for (const link of Object.values(snapshot.relationships)) putRecord(store.relationships, deepCopy(link))
  restoreNotSameAs(store, snapshot, [beforeId, afterId])
  // A mark set against afterId since the inversion would otherwise name an id that is gone.
  moveNotSameAs(store, afterId, beforeId)
}

function restoreNotSameAs(
  store: VaultStore,
  { notSameAs, notSameAsAfter }: MergeSnapshot,
  skipped: string[],
): void {
  // Goes through the ids of both maps, as a list may have existed on just one side of the change.
  // The skipped ones had their lists settled together with the entity.
  for (const id of Object.keys({ ...notSameAs, ...notSameAsAfter })) {
    const entity = entityById(store, id)
    if (!entity || skipped.includes(id)) continue
    const list = threeWayOptionalList(notSameAs[id], notSameAsAfter[id], entity.notSameAs)
    if (list) entity.notSameAs = list
    else delete entity.notSameAs
  }
}
