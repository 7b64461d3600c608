import { isJobAttribute } from '../../common/identity/entities.ts'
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
    key => key && !remaining.some(other => holdsName(other, key)),
  )
  const namesIt = (value: unknown): boolean => {
    if (typeof value === 'string') {
      return value.split('|').includes(gone.id) || keys.some(key => holdsName(normalizeNameKey(value), key))
    }
    if (Array.isArray(value)) return value.some(namesIt)
    return isRecord(value) && (Object.hasOwn(value, gone.id) || Object.values(value).some(namesIt))
  }
  const isFormerEmployer = ([key, value]: [string, unknown]) => isJobAttribute(key) && namesIt(value)
  const entities = Object.values(store.entities).map(entity => {
    const attributes = Object.entries(entity.attributes)
    if (!entity.notSameAs?.includes(gone.id) && !attributes.some(isFormerEmployer)) return entity
    return {
      ...entity,
      notSameAs: entity.notSameAs?.filter(id => id !== gone.id),
      attributes: Object.fromEntries(attributes.filter(entry => !isFormerEmployer(entry))),
    }
  })
  return {
    ...store,
    entities: Object.fromEntries(entities.map(entity => [entity.id, entity])),
    audit: store.audit.filter(entry => !namesIt(entry)),
  }
}

/**
 * "Ann" is not in "Anna", but ann2@example.com is hers, and マリナ is in "マリナsan": a name goes on only where two Latin
 * letters meet.
 */
function holdsName(text: string, key: string): boolean {
  const goesOn = (...pair: Array<string | undefined>) =>
    pair.every(letter => /\p{Script=Latin}/u.test(letter ?? ''))
  for (let at = text.indexOf(key); at >= 0; at = text.indexOf(key, at + 1)) {
    const end = at + key.length
    if (!goesOn(text[at - 1], text[at]) && !goesOn(text[end - 1], text[end])) return true
  }
  return false
}
