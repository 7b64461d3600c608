/*
 * Turns the store's contacts into what a list of them needs: group titles, groups, a search and a
 * one-line subtitle. The search and the subtitle look past the entity itself to its relationships,
 * and the search also reads facts. Texts are translated where the kind or relation type is known,
 * and otherwise made from the raw identifier.
 */
import { firstAttribute } from '../../common/identity/entities.ts'
import { searchKey, searchText } from '../../common/identity/name-key.ts'
import { entityById } from '../../common/identity/resolve-entity.ts'
import { SELF_ID, type VaultEntity, type VaultStore } from '../../common/identity/vault-store.ts'
import { dotted } from '../answers/passage-preview.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { memory } from '../texts/en/memory.ts'
import type { Translate } from '../texts/language.tsx'
import { groupText } from './EntityAvatar.tsx'

const LEADING_KINDS = ['person', 'org', 'tool'] as const

/**
 * An unknown kind gets a capital letter: "place" becomes "Place".
 */
export function kindTitle(kind: string, t: Translate): string {
  const known = [...LEADING_KINDS, 'project' as const].find(each => each === kind)
  return known ? t(groupText(known)) : kind.charAt(0).toUpperCase() + kind.slice(1)
}

/** People, organisations, tools, then other kinds as they come. */
export function groupContacts(
  entities: readonly VaultEntity[],
): Array<[kind: string, entities: VaultEntity[]]> {
  // Seeding the map fixes the order of the leading kinds, whatever comes first in entities. Later
  // kinds follow in order of appearance, and seeded groups that stay empty are dropped at the end.
  const groups = new Map<string, VaultEntity[]>(LEADING_KINDS.map(kind => [kind, []]))
  for (const entity of entities) {
    const kind = entity.kind || 'other'
    if (!groups.has(kind)) groups.set(kind, [])
    groups.get(kind)?.push(entity)
  }
  return [...groups].filter(([, members]) => members.length > 0)
}

/** A search over everything the store knows of its contacts. Its index is built at the first search. */
export function contactFilter(store: VaultStore): (search: string) => VaultEntity[] {
  const contacts = Object.values(store.entities).filter(({ id }) => id !== SELF_ID)
  let texts: string[] | undefined
  return search => {
    const query = searchKey(search)
    if (!query) return contacts
    // texts and contacts share their order, so index i means the same contact in both.
    texts ??= searchTexts(contacts, store)
    return contacts.filter((_, i) => texts?.[i]?.includes(query))
  }
}

function searchTexts(contacts: VaultEntity[], store: VaultStore): string[] {
  const words = new Map(
    contacts.map(({ id, name, aliases, notes, attributes }) => [
      id,
      [name, ...aliases, notes, ...Object.entries(attributes).flat()],
    ]),
  )
  // Facts and relationships of the user find no entry here, because contactFilter left SELF_ID
  // out, and are skipped. A relationship adds to each end the name of the other, so searching for
  // a company also finds the people linked to it.
  for (const { subjectId, predicate, object } of Object.values(store.facts))
    words.get(subjectId)?.push(predicate, object)
  for (const { fromId, toId } of Object.values(store.relationships)) {
    words.get(fromId)?.push(entityById(store, toId)?.name)
    words.get(toId)?.push(entityById(store, fromId)?.name)
  }
  return Array.from(words.values(), each => each.map(text => searchText(String(text ?? ''))).join('\n'))
}

/** The few words that best say who a contact is; empty when nothing is known. */
export function contactSubtitle(entity: VaultEntity, store: VaultStore, t: Translate): string {
  return (
    dotted(
      firstAttribute(entity, 'role', 'title', 'position'),
      firstAttribute(entity, 'org', 'company', 'organization'),
    ) ||
    connectionText(entity, store, t) ||
    firstPlainAttribute(entity)
  )
}

/**
 * Considers relationships that start at the entity, without those to tools. An employer wins, then
 * a link to the user, then the first person or organisation.
 */
function connectionText(entity: VaultEntity, store: VaultStore, t: Translate): string {
  const links = Object.values(store.relationships).flatMap(({ fromId, toId, type }) => {
    const target = fromId === entity.id && entityById(store, toId)
    return target && target.kind !== 'tool' ? { type, target } : []
  })
  const employer = links.find(({ type }) => type === 'works_at')
  if (employer) return employer.target.name

  // The user may also appear as an ordinary entity of the same name. An empty profile name
  // switches this comparison off, or it would match nameless targets.
  const ownName = store.profile?.name?.trim().toLowerCase()
  const toUser = links.find(
    ({ target }) => target.id === SELF_ID || (ownName && target.name.trim().toLowerCase() === ownName),
  )
  if (toUser) return typeLabel(toUser.type, t)

  const other = links.find(({ target }) => target.kind === 'person' || target.kind === 'org')
  return other ? dotted(typeLabel(other.type, t), other.target.name) : ''
}

/**
 * A type without a text of its own is made readable: "a_b::c" becomes "a b c". hasOwn keeps
 * inherited names such as "constructor" from passing as known types.
 */
function typeLabel(type: string, t: Translate): string {
  return Object.hasOwn(memory.relation.types, type)
    ? t(`memory.relation.types.${type}` as TextKey)
    : type.replace(/[_:]+/g, ' ').trim()
}

/** Keys with "_" or ":" were not written for people to read. */
function firstPlainAttribute({ attributes }: VaultEntity): string {
  // For { x_id: "7", city: "Oslo" } this gives "city: Oslo".
  return (
    Object.entries(attributes)
      .find(([key, value]) => value && !/[_:]/.test(key))
      ?.join(': ') ?? ''
  )
}
