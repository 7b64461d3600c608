import { distinctValues } from '../values.ts'
import { entityIdFor } from './entity-ids.ts'
import { normalizeNameKey } from './name-key.ts'
import { entityById, resolveEntityId } from './resolve-entity.ts'
import type { VaultOpContext } from './vault-op.ts'
import { SELF_ID, type VaultEntity, type VaultEntityKind, type VaultStore } from './vault-store.ts'

export const SELF_WORDS = ['Me', 'Myself']

export function resolveEntity(
  store: VaultStore,
  reference: string,
  kind?: VaultEntityKind,
): VaultEntity | undefined {
  const id = resolveEntityId(store, reference, kind)
  return id === null ? undefined : entityById(store, id)
}

/** An entity of that name under another kind is found too, and keeps its kind. */
export function findEntityNamed(
  store: VaultStore,
  name: string,
  kind: VaultEntityKind,
): VaultEntity | undefined {
  if (kind === 'person' && selfAliasKeys(store).has(normalizeNameKey(name))) return entityById(store, SELF_ID)
  return resolveEntity(store, name, kind) ?? resolveEntity(store, name)
}

/** Changes `store` when it creates. */
export function getOrCreateEntity(
  store: VaultStore,
  name: string,
  context: VaultOpContext,
  kind: VaultEntityKind = 'person',
): VaultEntity {
  return findEntityNamed(store, name, kind) ?? createEntity(store, name, context, kind)
}

/** Changes `store`. */
export function createEntity(
  store: VaultStore,
  name: string,
  context: VaultOpContext,
  kind: VaultEntityKind,
): VaultEntity {
  const entity = newEntity(newEntityId(store, kind, name), kind, name, context.now)
  addMeetingId(entity, context.meetingId)
  store.entities[entity.id] = entity
  return entity
}

/** Names the user; earlier names stay as aliases. Changes `store`. */
export function upsertSelfEntity(store: VaultStore, name: string, context: VaultOpContext): VaultEntity {
  const self = entityById(store, SELF_ID) ?? newEntity(SELF_ID, 'person', name, context.now)
  self.name = name.trim()
  self.aliases = distinctValues([...self.aliases, self.name, ...SELF_WORDS])
  self.confirmedSelfAliases = distinctValues([...(self.confirmedSelfAliases ?? []), self.name, ...SELF_WORDS])
  self.updatedAt = context.now
  store.entities[SELF_ID] = self
  return self
}

/** The name keys that certainly mean the user. */
export function selfAliasKeys(store: VaultStore): Set<string> {
  return new Set(
    distinctValues(entityById(store, SELF_ID)?.confirmedSelfAliases?.map(normalizeNameKey) ?? []),
  )
}

export function employersOf(store: VaultStore, id: string): string[] {
  return Object.values(store.relationships)
    .filter(({ fromId, type }) => fromId === id && type === 'works_at')
    .map(({ toId }) => toId)
}

export function addMeetingId(entity: VaultEntity, meetingId: string | undefined): void {
  if (meetingId && !entity.meetingIds.includes(meetingId)) entity.meetingIds.push(meetingId)
}

export function withMember(list: readonly string[] = [], id: string, isMember: boolean): string[] {
  return isMember ? distinctValues([...list, id]) : list.filter(member => member !== id)
}

function newEntity(id: string, kind: VaultEntityKind, name: string, now: string): VaultEntity {
  return {
    id,
    kind,
    name: name.trim(),
    aliases: [],
    attributes: {},
    notes: '',
    meetingIds: [],
    createdAt: now,
    updatedAt: now,
  }
}

/** "A.B" and "A B" are two names with one slug. A merged-away id stays taken, since unmerging brings it back. */
export function newEntityId(store: VaultStore, kind: VaultEntityKind, name: string): string {
  const wanted = entityIdFor(kind, name)
  let id = wanted
  for (let n = 2; resolveEntityId(store, id) !== null; n++) id = `${wanted}-${n}`
  return id
}

/** Under which a person's job stands on the card; the first key of each is the one that is written. */
export const JOB_ATTRIBUTES = { role: ['role', 'title'], org: ['org', 'organization'] } as const

export const isJobAttribute = (key: string) =>
  Object.values(JOB_ATTRIBUTES)
    .flat()
    .some(each => each === key)

/** The first of these attributes that holds a text. */
export function firstAttribute({ attributes }: VaultEntity, ...keys: string[]): string {
  return keys.map(key => String(attributes[key] ?? '').trim()).find(Boolean) ?? ''
}
