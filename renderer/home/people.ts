import { SELF_ID, type VaultStore } from '../../common/identity/vault-store.ts'

/** The page of the person whom a participant's name means, if there is one. */
export type PersonIdForName = (name: string) => string | undefined

export function personFinder(store: Pick<VaultStore, 'entities'> | undefined): PersonIdForName {
  const ids = new Map([
    ['me', SELF_ID],
    ['myself', SELF_ID],
  ])
  for (const { id, kind, name, aliases } of Object.values(store?.entities ?? {})) {
    if (kind !== 'person') continue
    for (const each of [name, ...aliases].map(nameKey)) if (each && !ids.has(each)) ids.set(each, id)
  }
  return name => ids.get(nameKey(name))
}

function nameKey(name: string): string {
  return name.trim().toLowerCase()
}
