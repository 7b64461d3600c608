import { compareIds } from './entity-ids.ts'
import { normalizeNameKey } from './name-key.ts'
import { SELF_ID, type VaultEntity, type VaultEntityKind, type VaultStore } from './vault-store.ts'

/** The entity that an id, a name, an alias, a former id or name, or "self" means. An exact name wins over every
 * alias and former identity; among those, the lowest id wins. */
export function resolveEntityId(store: VaultStore, reference: string, kind?: VaultEntityKind): string | null {
  const isAsked = (entity: VaultEntity) => kind === undefined || entity.kind === kind
  const exact = entityById(store, reference)
  if (exact && isAsked(exact)) return reference

  const key = normalizeNameKey(reference)
  if (key === '') return null
  const self = entityById(store, SELF_ID)
  if (key === 'self' && self && isAsked(self)) return SELF_ID

  const isNamed = (name: string) => normalizeNameKey(name) === key
  const entities = Object.values(store.entities).filter(isAsked)
  const lowest = (matches: VaultEntity[]) => matches.sort((a, b) => compareIds(a.id, b.id))[0]?.id ?? null
  return (
    lowest(entities.filter(entity => isNamed(entity.name))) ??
    lowest(
      entities.filter(
        entity =>
          otherNames(entity).some(isNamed) ||
          entity.mergedFrom?.some(former => former.id === reference || isNamed(former.name)),
      ),
    )
  )
}

/** Its id, and those of the contacts that were merged into it: notes and answers may still have them. */
export function idsOf(store: VaultStore, id: string): string[] {
  return [id, ...(entityById(store, id)?.mergedFrom?.map(former => former.id) ?? [])]
}

/** Own keys only: somebody may be called "constructor". */
export function entityById(store: VaultStore, id: string): VaultEntity | undefined {
  return Object.hasOwn(store.entities, id) ? store.entities[id] : undefined
}

/** The user's plain aliases may have come from other people's talk; only the confirmed ones count. */
function otherNames(entity: VaultEntity): string[] {
  if (entity.id !== SELF_ID) return entity.aliases
  return entity.confirmedSelfAliases ?? [entity.name, 'Me', 'Myself']
}
