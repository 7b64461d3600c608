/*
 * Turns identity store records into plain prompt text. vaultDigest leaves out archived entities
 * and writes the rest as organisation and people sections, with attributeText wording the
 * attributes and outgoingLinks the relationships of a line. ownerProfileBlock words the user's own
 * profile apart from that. Nothing here changes the store.
 */
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultEntity, VaultProfile, VaultStore } from '../../../common/identity/vault-store.ts'

/**
 * Compared by value in personBrief, which leaves out its profile section when it gets this text.
 */
export const EMPTY_VAULT = 'The Vault is empty so far.'

/** The organisations and people of the store, a line each, for prompts. */
export function vaultDigest(store: VaultStore): string {
  const entities = Object.values(store.entities).filter(({ archived }) => !archived)
  if (entities.length === 0) return EMPTY_VAULT
  // Targets are looked up in the whole store, not in the filtered list; one that isn't found shows
  // its raw id.
  const linksOf = outgoingLinks(store, id => id)
  const line = (entity: VaultEntity) =>
    [
      `- ${entity.name}`,
      entity.aliases.length > 0 && `(aka ${entity.aliases.join(', ')})`,
      attributeText(entity.attributes) && `— ${attributeText(entity.attributes)}`,
      linksOf(entity.id) && `[${linksOf(entity.id)}]`,
      entity.notes && `note: ${entity.notes.replace(/\r?\n/g, ' ')}`,
    ]
      .filter(Boolean)
      .join(' ')
  const section = (heading: string, kind: string) => {
    // Entities of another kind get no section, so a store with nothing but those yields an empty
    // string instead of EMPTY_VAULT.
    const lines = entities.filter(entity => entity.kind === kind).map(line)
    return lines.length > 0 ? [heading, ...lines] : []
  }
  return [...section('Organizations:', 'org'), ...section('People:', 'person')].join('\n')
}

export function ownerProfileBlock({ name, role, org, about }: VaultProfile = {}): string {
  const lines = [
    name && `Name: ${name}`,
    role && `Role: ${role}`,
    org && `Company: ${org}`,
    about && `About: ${about}`,
  ]
  return (
    lines.filter(Boolean).join('\n') || '(not provided yet — the user has not told Tavrine about themselves)'
  )
}

export function attributeText(attributes: VaultEntity['attributes']): string {
  return Object.entries(attributes)
    .map(([key, value]) => `${key}: ${value}`)
    .join('; ')
}

/** For an entity id its relationships as "works_at Acme, knows Ben"; `missing` words a target that is gone. */
export function outgoingLinks(store: VaultStore, missing: (id: string) => string): (id: string) => string {
  // Grouped once up front, so wording the links of many entities doesn't scan all relationships
  // again for each.
  const links = Map.groupBy(Object.values(store.relationships), ({ fromId }) => fromId)
  return id =>
    (links.get(id) ?? [])
      .map(({ type, toId }) => `${type} ${entityById(store, toId)?.name ?? missing(toId)}`)
      .join(', ')
}
