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

export function mergeSnapshot(
  store: VaultStore,
  intoId: string,
  fromId: string,
  now: string,
): EntityMergeSnapshot {
  const intoEntity = deepCopy(store.entities[intoId]!)
  const fromEntity = deepCopy(store.entities[fromId]!)
  return { kind: 'merge', intoId, fromId, intoEntity, fromEntity, ...before(store, intoId, fromId, now) }
}

export function inversionSnapshot(
  store: VaultStore,
  beforeId: string,
  afterId: string,
  now: string,
): InversionSnapshot {
  const beforeEntity = deepCopy(store.entities[beforeId]!)
  return { kind: 'inversion', beforeId, afterId, beforeEntity, ...before(store, beforeId, afterId, now) }
}

export function completeMergeSnapshot(store: VaultStore, snapshot: EntityMergeSnapshot): void {
  Object.assign(snapshot, after(store, snapshot.intoId, snapshot.fromId))
}

export function completeInversionSnapshot(store: VaultStore, snapshot: InversionSnapshot): void {
  Object.assign(snapshot, after(store, snapshot.afterId, snapshot.beforeId))
}

/** Copies of all that points at these entities. */
export function recordsAround(store: VaultStore, ids: readonly string[]) {
  return {
    facts: factsOf(store, ids),
    relationships: relationshipsOf(store, ids),
    notSameAs: notSameAsMap(store),
  }
}

function before(store: VaultStore, id: string, otherId: string, now: string): SnapshotBase {
  return {
    mergedAt: now,
    afterEntity: deepCopy(store.entities[id]!),
    ...recordsAround(store, [id, otherId]),
    factsAfter: {},
    relationshipsAfter: {},
    notSameAsAfter: {},
  }
}

function after(store: VaultStore, survivorId: string, goneId: string): Partial<SnapshotBase> {
  const { facts, relationships, notSameAs } = recordsAround(store, [survivorId, goneId])
  return {
    afterEntity: deepCopy(store.entities[survivorId]!),
    factsAfter: facts,
    relationshipsAfter: relationships,
    notSameAsAfter: notSameAs,
  }
}

function factsOf(store: VaultStore, ids: readonly string[]): Record<string, VaultFact> {
  return copiesOf(store.facts, ({ subjectId }) => ids.includes(subjectId))
}

function relationshipsOf(store: VaultStore, ids: readonly string[]): Record<string, VaultRelationship> {
  return copiesOf(store.relationships, ({ fromId, toId }) => ids.includes(fromId) || ids.includes(toId))
}

function notSameAsMap(store: VaultStore): NotSameAsMap {
  return Object.fromEntries(
    Object.values(store.entities).flatMap(({ id, notSameAs }) => (notSameAs ? [[id, [...notSameAs]]] : [])),
  )
}

function copiesOf<T>(records: Record<string, T>, isWanted: (record: T) => boolean): Record<string, T> {
  return deepCopy(Object.fromEntries(Object.entries(records).filter(([, record]) => isWanted(record))))
}
