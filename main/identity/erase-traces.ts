import { containsName } from '../../common/identity/name-in-text.ts'
import { normalizeNameKey } from '../../common/identity/name-key.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { distinctValues, isRecord } from '../../common/values.ts'

/** The store without the audit entries and "different person" marks that name an entity which is gone for good. */
export function withoutTraces(store: VaultStore, gone: { id: string; names: readonly string[] }): VaultStore {
  const remaining = Object.values(store.entities)
    .filter(({ id }) => id !== gone.id)
    .flatMap(({ name, aliases }) => [name, ...aliases].map(normalizeNameKey))
  // "Anna" may well be the Anna Berg who stays.
  const keys = distinctValues(gone.names.map(normalizeNameKey)).filter(
    key => !remaining.some(other => containsName(other, key)),
  )
  const namesIt = (value: unknown): boolean => {
    if (typeof value === 'string') {
      return (
        value.split('|').includes(gone.id) || keys.some(key => containsName(normalizeNameKey(value), key))
      )
    }
    if (Array.isArray(value)) return value.some(namesIt)
    return isRecord(value) && (Object.hasOwn(value, gone.id) || Object.values(value).some(namesIt))
  }
  const entities = Object.values(store.entities).map(entity =>
    entity.notSameAs?.includes(gone.id)
      ? { ...entity, notSameAs: entity.notSameAs.filter(id => id !== gone.id) }
      : entity,
  )
  return {
    ...store,
    entities: Object.fromEntries(entities.map(entity => [entity.id, entity])),
    audit: store.audit.filter(entry => !namesIt(entry)),
  }
}
