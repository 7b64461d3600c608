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

/** `merge` makes the two one. */
export function mergeSnapshot(
  store: VaultStore,
  into: VaultEntity,
  from: VaultEntity,
  now: string,
  merge: () => void,
): EntityMergeSnapshot {
  const entities = deepCopy({ intoEntity: into, fromEntity: from })
  const [intoId, fromId] = [into.id, from.id]
  return { kind: 'merge', intoId, fromId, ...entities, ...around(store, intoId, fromId, now, merge) }
}

/** `invert` gives the entity its other id. */
export function inversionSnapshot(
  store: VaultStore,
  entity: VaultEntity,
  afterId: string,
  now: string,
  invert: () => void,
): InversionSnapshot {
  const [beforeId, beforeEntity] = [entity.id, deepCopy(entity)]
  return {
    kind: 'inversion',
    beforeId,
    afterId,
    beforeEntity,
    ...around(store, afterId, beforeId, now, invert),
  }
}

function around(
  store: VaultStore,
  survivorId: string,
  goneId: string,
  now: string,
  change: () => void,
): SnapshotBase {
  const before = recordsAround(store, [survivorId, goneId])
  change()
  const after = recordsAround(store, [survivorId, goneId])
  return {
    mergedAt: now,
    afterEntity: deepCopy(store.entities[survivorId]!),
    ...before,
    factsAfter: after.facts,
    relationshipsAfter: after.relationships,
    notSameAsAfter: after.notSameAs,
  }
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

function notSameAsMap(store: VaultStore): NotSameAsMap {
  return Object.fromEntries(
    Object.values(store.entities).flatMap(({ id, notSameAs }) => (notSameAs ? [[id, [...notSameAs]]] : [])),
  )
}

function copiesOf<T>(records: Record<string, T>, isWanted: (record: T) => boolean): Record<string, T> {
  return deepCopy(Object.fromEntries(Object.entries(records).filter(([, record]) => isWanted(record))))
}
