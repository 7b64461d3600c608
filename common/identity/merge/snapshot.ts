/*
 * Records what a merge or an inversion does to a store, so that it can be undone later. The change
 * itself comes in as a callback: the surroundings of both ids are copied, the callback runs, and
 * they are copied again. Entities that the change will alter or remove are copied before that, and
 * both states end up in one snapshot object.
 */
import { deepCopy } from '../../values.ts'
import type { VaultEntity, VaultFact, VaultRelationship, VaultStore } from '../vault-store.ts'

type NotSameAsMap = Record<string, string[]>

/** The state around two ids before and right after they became one: enough to take that back after later edits. */
interface SnapshotBase {
  mergedAt: string
  afterEntity: VaultEntity
  facts: Record<string, VaultFact>
  factsAfter: Record<string, VaultFact>
  relationships: Record<string, VaultRelationship>
  relationshipsAfter: Record<string, VaultRelationship>
  /**
   * Covers the whole store, not just the two ids, because a third entity's list can name either of
   * them.
   */
  notSameAs: NotSameAsMap
  notSameAsAfter: NotSameAsMap
}

export interface EntityMergeSnapshot extends SnapshotBase {
  kind: 'merge'
  intoId: string
  fromId: string
  intoEntity: VaultEntity
  fromEntity: VaultEntity
}

/** An entity went back to the id and name of one that it had absorbed. */
export interface InversionSnapshot extends SnapshotBase {
  kind: 'inversion'
  beforeId: string
  afterId: string
  beforeEntity: VaultEntity
}

export type MergeSnapshot = EntityMergeSnapshot | InversionSnapshot

export function mergeSnapshot(
  store: VaultStore,
  intoId: string,
  fromId: string,
  now: string,
  merge: () => void,
): EntityMergeSnapshot {
  // Both copies have to be made before changedAround runs the merge, which alters the store in
  // place. Both ids must still have an entity here.
  const intoEntity = deepCopy(store.entities[intoId]!)
  const fromEntity = deepCopy(store.entities[fromId]!)
  const changed = changedAround(store, intoId, fromId, merge)
  return { kind: 'merge', mergedAt: now, intoId, fromId, intoEntity, fromEntity, ...changed }
}

export function inversionSnapshot(
  store: VaultStore,
  beforeId: string,
  afterId: string,
  now: string,
  invert: () => void,
): InversionSnapshot {
  const beforeEntity = deepCopy(store.entities[beforeId]!)
  // The surviving id goes first, here the one that gets its entity when invert runs. Records are
  // matched by id alone, so the copy before the change works without that entity.
  const changed = changedAround(store, afterId, beforeId, invert)
  return { kind: 'inversion', mergedAt: now, beforeId, afterId, beforeEntity, ...changed }
}

/** Copies of all that points at these entities. */
export function recordsAround(store: VaultStore, ids: readonly string[]) {
  return {
    facts: copiesOf(store.facts, ({ subjectId }) => ids.includes(subjectId)),
    relationships: copiesOf(
      store.relationships,
      ({ fromId, toId }) => ids.includes(fromId) || ids.includes(toId),
    ),
    notSameAs: notSameAsMap(store),
  }
}

function changedAround(store: VaultStore, survivorId: string, goneId: string, change: () => void) {
  const before = recordsAround(store, [survivorId, goneId])
  change()
  const after = recordsAround(store, [survivorId, goneId])
  return {
    ...before,
    afterEntity: deepCopy(store.entities[survivorId]!),
    factsAfter: after.facts,
    relationshipsAfter: after.relationships,
    notSameAsAfter: after.notSameAs,
  }
}

/**
 * Entities without a list are left out instead of getting an empty one, so that an undo can tell
 * an absent field from an emptied one.
 */
function notSameAsMap(store: VaultStore): NotSameAsMap {
  return Object.fromEntries(
    Object.values(store.entities).flatMap(({ id, notSameAs }) => (notSameAs ? [[id, [...notSameAs]]] : [])),
  )
}

function copiesOf<T>(records: Record<string, T>, isWanted: (record: T) => boolean): Record<string, T> {
  return deepCopy(Object.fromEntries(Object.entries(records).filter(([, record]) => isWanted(record))))
}
