import { distinctValues } from '../../values.ts'
import { factIdFor, relationshipIdFor } from '../entity-ids.ts'
import { preferBySource } from '../source-rank.ts'
import type { VaultStore } from '../vault-store.ts'

export interface SourcedRecord {
  id: string
  source: string
  updatedAt: string
}

/** Stores a record; of two under one id the better source stays. */
export function putRecord<T extends SourcedRecord>(records: Record<string, T>, record: T): void {
  const present = records[record.id]
  records[record.id] = present ? preferBySource(present, record) : record
}

/** Files the facts of all `ids` under `targetId`, in their former order. */
export function moveFacts(store: VaultStore, ids: readonly string[], targetId: string): void {
  for (const fact of takeOut(store.facts, ({ subjectId }) => ids.includes(subjectId))) {
    putRecord(store.facts, { ...fact, id: factIdFor(targetId, fact.predicate), subjectId: targetId })
  }
}

/** The same for relationships; one that would join an entity to itself is dropped. */
export function moveRelationships(store: VaultStore, ids: readonly string[], targetId: string): void {
  const moved = (id: string) => (ids.includes(id) ? targetId : id)
  for (const link of takeOut(
    store.relationships,
    ({ fromId, toId }) => ids.includes(fromId) || ids.includes(toId),
  )) {
    const [fromId, toId] = [moved(link.fromId), moved(link.toId)]
    if (fromId !== toId)
      putRecord(store.relationships, {
        ...link,
        id: relationshipIdFor(fromId, link.type, toId),
        fromId,
        toId,
      })
  }
}

export function moveNotSameAs(store: VaultStore, oldId: string, newId: string): void {
  for (const entity of Object.values(store.entities)) {
    if (!entity.notSameAs) continue
    entity.notSameAs = distinctValues(entity.notSameAs.map(id => (id === oldId ? newId : id))).filter(
      id => id !== entity.id,
    )
  }
}

/** Removes the matching records and returns them. */
export function takeOut<T>(records: Record<string, T>, matches: (record: T) => boolean): T[] {
  const taken = Object.entries(records).filter(([, record]) => matches(record))
  for (const [id] of taken) delete records[id]
  return taken.map(([, record]) => record)
}
