import { nameWords, normalizeNameKey, spokenCompany } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { QueryEntity } from '../../../../common/memory/search.ts'
import { distinctValues } from '../../../../common/values.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { containsFirstName, containsName, isSearchableKey } from '../../rules/name-in-text.ts'

const firstName = (name: string) => nameWords(name)[0]!

/** Somebody or something that a question is about; several ids while it isn't known which of them is meant. */
export interface AskedEntity {
  ids: string[]
  /** The keys of all names that can only mean it. */
  names: string[]
}

/**
 * A passage that holds the name counts like a linked one: links are made when a meeting is indexed, which may be
 * before the contact existed, and only for full names.
 */
export function isAnyNamed(asked: readonly AskedEntity[], text: string): boolean {
  const normalized = normalizeNameKey(text)
  return asked.some(({ ids, names }) => {
    const isPerson = ids.some(id => id.startsWith('person:'))
    return names.some(name =>
      isPerson && !name.includes(' ')
        ? containsFirstName(text, normalized, name)
        : containsName(normalized, name),
    )
  })
}

export function askedEntities(
  db: MemoryDb,
  named: readonly QueryEntity[],
  otherIds: readonly string[],
): AskedEntity[] {
  const groups = [
    // of several people with the name, it can only mean the one whom the conversation is about
    ...named.map(({ ids, setAside, name }) => ({ ids, shared: setAside?.length ? null : name })),
    ...otherIds.map(id => ({ ids: [id], shared: null })),
  ]
  if (groups.length === 0) return []
  const firstNames = db
    .column(`SELECT name FROM entity_index WHERE kind = 'person' AND NOT archived AND id <> ?`, SELF_ID)
    .map(firstName)
  const isTelling = (first: string) => firstNames.indexOf(first) === firstNames.lastIndexOf(first)
  return groups.map(({ ids, shared }) => {
    const list = idList(ids)
    const keys = db.column(`SELECT key FROM entity_keys WHERE entity_id IN ${ID_LIST}`, list)
    const first = db
      .column(`SELECT name FROM entity_index WHERE kind = 'person' AND id IN ${ID_LIST}`, list)
      .map(firstName)
      .filter(isTelling)
    const names = distinctValues([
      ...keys,
      ...keys.map(spokenCompany),
      ...first,
      shared && normalizeNameKey(shared),
    ])
    return { ids, names: names.filter(isSearchableKey) }
  })
}
