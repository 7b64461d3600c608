import { normalizeNameKey as nameKey } from '../../common/identity/name-key.ts'
import { SELF_ID, type VaultStore } from '../../common/identity/vault-store.ts'

/** The page of the person whom a participant's name means, if there is one. Namesakes have none: it may be the other's. */
export type PersonIdForName = (name: string) => string | undefined

export function personFinder(store: Pick<VaultStore, 'entities'> | undefined): PersonIdForName {
  const ids = new Map([
    ['me', SELF_ID],
    ['myself', SELF_ID],
  ])
  const [names, shared] = [new Set<string>(), new Set<string>()]
  for (const { id, kind, name, aliases } of Object.values(store?.entities ?? {})) {
    if (kind !== 'person') continue
    if (names.has(nameKey(name))) shared.add(nameKey(name))
    names.add(nameKey(name))
    for (const each of [name, ...aliases].map(nameKey)) if (each && !ids.has(each)) ids.set(each, id)
  }
  return name => (shared.has(nameKey(name)) ? undefined : ids.get(nameKey(name)))
}
