/*
 * Carries out the requests that create, edit, rename, archive and delete vault entities, changing
 * the store in place. An operation first finds or creates its entity, then reads the old value
 * before writing, so that the outcome can carry it as `prev`. Entities that stay in the store get
 * a new `updatedAt` once something was written. `upsertEntity` and `setAttribute` share
 * `writeAttribute`, which refuses a value from a source that ranks below the stored one. The self
 * entity has its own rules: it can be neither archived nor deleted, and its aliases keep a fixed
 * set of words.
 */
import { deepCopy, distinctValues, jsonEqual, ownValue } from '../../values.ts'
import {
  addMeetingId,
  createEntity,
  findEntityNamed,
  getOrCreateEntity,
  resolveEntity,
  SELF_WORDS,
  withMember,
} from '../entities.ts'
import { takeOut } from '../merge/move-references.ts'
import { normalizeNameKey } from '../name-key.ts'
import { sourceRank } from '../source-rank.ts'
import type { VaultOpOf } from '../vault-op.ts'
import { SELF_ID, type VaultEntity, type VaultStore } from '../vault-store.ts'
import { applied, noMatch, type Operation, unchanged } from './outcome.ts'

export const upsertEntity: Operation<'upsertEntity'> = (store, op, context) => {
  // With `another` the user means a second entity of that name, so the lookup is skipped and a new
  // one is created even though a namesake exists.
  const named = op.another ? undefined : findEntityNamed(store, op.name, op.kind)
  // With `exactly`, a match that shares neither kind nor a normalized name or alias is dropped,
  // and a new entity is created instead.
  const known = named && op.exactly && !isExactly(named, op) ? undefined : named
  const entity = known ?? createEntity(store, op.name, context, op.kind)
  if (op.another) tellApart(store, entity)
  const before = deepCopy(entity)
  // An upsert does not rename a known entity. For self, the name that was used is therefore kept
  // as an alias.
  const names = [...(entity.id === SELF_ID ? [op.name.trim()] : []), ...(op.aliases ?? [])]
  entity.aliases.push(...distinctValues(names).filter(name => !entity.aliases.includes(name)))
  for (const [key, value] of Object.entries(op.attributes ?? {}))
    writeAttribute(entity, key, value, context.source)
  addMeetingId(entity, op.meetingId ?? context.meetingId)
  // This comparison has to come before `updatedAt` is set, or a repeated upsert would never count
  // as unchanged. A new entity counts as applied even when the request held nothing but a name.
  if (known && jsonEqual(entity, before)) return unchanged(`Kept ${op.kind} "${entity.name}" unchanged`)
  entity.updatedAt = context.now
  return applied(`Upserted ${op.kind} "${entity.name}"`, {
    attributes: before.attributes,
    aliases: before.aliases,
  })
}

/** The user has just said so. */
function tellApart(store: VaultStore, newcomer: VaultEntity): void {
  // Names alone decide here: a newcomer whose name is only an alias of another entity is not
  // marked as different from it.
  const isNamesake = ({ id, kind, name }: VaultEntity) =>
    id !== newcomer.id && kind === newcomer.kind && normalizeNameKey(name) === normalizeNameKey(newcomer.name)
  for (const namesake of Object.values(store.entities).filter(isNamesake)) {
    // The mark is written on both sides, so it can be read from either entity.
    namesake.notSameAs = withMember(namesake.notSameAs, newcomer.id, true)
    newcomer.notSameAs = withMember(newcomer.notSameAs, namesake.id, true)
  }
}

/**
 * Self passes under whatever name was asked for, as long as the kind agrees.
 */
function isExactly({ id, kind, name, aliases }: VaultEntity, asked: VaultOpOf<'upsertEntity'>): boolean {
  const key = normalizeNameKey(asked.name)
  return (
    kind === asked.kind && (id === SELF_ID || [name, ...aliases].some(own => normalizeNameKey(own) === key))
  )
}

export const setAttribute: Operation<'setAttribute'> = (
  store,
  { entity: name, key, value, kind },
  context,
) => {
  const entity = getOrCreateEntity(store, name, context, kind)
  const old = ownValue(entity.attributes, key)
  // A refusal leaves the meeting list and `updatedAt` as they were. An equal rank is no refusal,
  // so a later meeting may replace what an earlier one said.
  if (!writeAttribute(entity, key, value, context.source)) {
    return unchanged(`Kept ${entity.name} ${key} "${old}" (your edit outranks meetings)`, old)
  }
  addMeetingId(entity, context.meetingId)
  entity.updatedAt = context.now
  const change = `${entity.name} ${key} to "${value}"`
  return applied(old === undefined ? `Set ${change}` : `Changed ${change} (was "${old}")`, old)
}

export const deleteAttribute: Operation<'deleteAttribute'> = (store, op, { now }) => {
  const entity = resolveEntity(store, op.entity)
  if (!entity) return applied(noMatch(op.entity))
  const old = ownValue(entity.attributes, op.key)
  delete entity.attributes[op.key]
  // The source has to go with the value. If it stayed, its rank would still block a lower source
  // from setting this key again.
  delete entity.attributeSources?.[op.key]
  entity.updatedAt = now
  return applied(`Removed ${op.key} from ${entity.name}`, old)
}

export const addNote: Operation<'addNote'> = (store, op, context) => {
  const entity = getOrCreateEntity(store, op.entity, context)
  const old = entity.notes
  // Notes add up line by line: "a" followed by "b" gives "a\nb". The first note stands alone,
  // without a leading line break.
  entity.notes = old ? `${old}\n${op.note}` : op.note
  entity.updatedAt = context.now
  return applied(`Added a note to ${entity.name}`, old)
}

export const setNote: Operation<'setNote'> = (store, op, context) => {
  const entity = getOrCreateEntity(store, op.entity, context)
  const old = entity.notes
  entity.notes = op.note
  entity.updatedAt = context.now
  return applied(`Edited note on ${entity.name}`, old)
}

export const renameEntity: Operation<'renameEntity'> = (store, op, { now }) => {
  const entity = resolveEntity(store, op.entity)
  if (!entity) return applied(noMatch(op.entity))
  const old = entity.name
  // The new name is set before the audit is searched, so that an earlier request which named the
  // entity by this name can resolve to it again.
  entity.name = op.name.trim()
  // Case is ignored here, so a rename from "ann lee" to "Ann Lee" leaves no alias behind.
  const isKept = [entity.name, ...entity.aliases].some(name => name.toLowerCase() === old.toLowerCase())
  // a slip that the user puts right was never a name
  const takesBack = store.audit.some(
    ({ op, prev }) =>
      op.op === 'renameEntity' &&
      op.name.trim() === old &&
      prev === entity.name &&
      resolveEntity(store, op.entity) === entity,
  )
  // Say "Ann Lee" was renamed to "Ann Leo", which made "Ann Lee" an alias, and is now renamed
  // back. The audit holds a rename to "Ann Leo" with `prev` "Ann Lee", so "Ann Leo" is not added
  // and "Ann Lee" leaves the aliases, being the name again.
  if (takesBack) entity.aliases = entity.aliases.filter(alias => alias !== entity.name)
  else if (old && !isKept) entity.aliases.push(old)
  entity.updatedAt = now
  return applied(`Renamed "${old}" to "${entity.name}"`, old)
}

export const setAliases: Operation<'setAliases'> = (store, op, { now }) => {
  const entity = resolveEntity(store, op.entity)
  if (!entity) return unchanged(noMatch(op.entity))
  const isSelf = entity.id === SELF_ID
  // An alias that equals the entity's name after normalizing adds nothing and is dropped.
  const given = op.aliases
    .map(alias => alias.trim())
    .filter(alias => normalizeNameKey(alias) !== normalizeNameKey(entity.name))
  // Self gets its name and the self words back whatever the user left out, so these cannot be
  // removed by editing the list.
  const aliases = distinctValues(isSelf ? [...given, entity.name, ...SELF_WORDS] : given)
  if (jsonEqual(aliases, entity.aliases)) return unchanged(`Kept aliases for ${entity.name} unchanged`)
  const prev = { aliases: entity.aliases }
  entity.aliases = aliases
  // A copy, because `upsertEntity` pushes into `aliases` in place and would otherwise add names
  // here that the user did not confirm.
  if (isSelf) entity.confirmedSelfAliases = [...aliases]
  entity.updatedAt = now
  return applied(`Updated aliases for ${entity.name}`, prev)
}

export const deleteEntity: Operation<'deleteEntity'> = (store, op) => {
  const entity = resolveEntity(store, op.entity)
  if (!entity) return applied(noMatch(op.entity))
  if (entity.id === SELF_ID) return unchanged('Self is pinned and cannot be deleted')
  delete store.entities[entity.id]
  // Facts about the entity and relationships at either end go too, as they would point to an id
  // that is no longer in the store.
  takeOut(store.facts, ({ subjectId }) => subjectId === entity.id)
  takeOut(store.relationships, ({ fromId, toId }) => fromId === entity.id || toId === entity.id)
  return applied(`Deleted ${entity.name}`, entity)
}

export const setEntityArchived: Operation<'setEntityArchived'> = (store, op, { now }) => {
  const entity = resolveEntity(store, op.entity)
  if (!entity) return unchanged(noMatch(op.entity))
  if (entity.id === SELF_ID) return unchanged('Self cannot be removed')
  // A missing flag means not archived. Both sides are made boolean, so that undefined and false
  // compare as equal.
  const archived = Boolean(entity.archived)
  if (archived === Boolean(op.archived)) {
    return unchanged(`${entity.name} is already ${archived ? 'removed from Contacts' : 'in Contacts'}`)
  }
  // Restoring deletes the flag instead of storing false, so the entity looks the same as one that
  // was never archived.
  if (op.archived) entity.archived = true
  else delete entity.archived
  entity.updatedAt = now
  return applied(
    op.archived ? `Removed ${entity.name} from Contacts` : `Restored ${entity.name} to Contacts`,
    { archived },
  )
}

/** False when the value that is there came from a better source. */
function writeAttribute(entity: VaultEntity, key: string, value: unknown, source: string): boolean {
  // A value without a recorded source is treated as coming from a meeting.
  if (sourceRank(ownValue(entity.attributeSources, key) ?? 'meeting') > sourceRank(source)) return false
  // The spread also copes with a missing map. A computed key in a literal defines an own property
  // even for "__proto__", where an assignment would set the prototype.
  entity.attributes = { ...entity.attributes, [key]: value }
  entity.attributeSources = { ...entity.attributeSources, [key]: source }
  return true
}
