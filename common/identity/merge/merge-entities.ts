/*
 * Joins two entities of a store into one, or gives an entity back an id it absorbed earlier. Both
 * work in place on the store: first the entity record is rewritten and the old id removed, then
 * the facts, relationships and notSameAs marks are pointed at the id that remains. mergedFrom
 * keeps the ids and names given up, so that old references can still be followed.
 */
import { distinctValues, ownValue } from '../../values.ts'
import { entityById } from '../resolve-entity.ts'
import { sourceRank } from '../source-rank.ts'
import type { VaultOpContext } from '../vault-op.ts'
import { type FormerIdentity, SELF_ID, type VaultEntity, type VaultStore } from '../vault-store.ts'
import { moveFacts, moveNotSameAs, moveRelationships } from './move-references.ts'

/** One entity absorbs another, with its names, details, meetings, facts and relationships. Changes `store`. */
export function mergeEntityInto(
  store: VaultStore,
  intoId: string,
  fromId: string,
  { now }: VaultOpContext,
): void {
  const into = entityById(store, intoId)
  const from = entityById(store, fromId)
  if (!into || !from || into === from) return
  const union = (a: string[] = [], b: string[] = []) => distinctValues([...a, ...b])

  const names = [from.name, ...from.aliases]
  into.aliases = union(into.aliases, names)
  // Confirmed aliases count as certainly meaning the user, so whoever is merged into the user
  // hands over all their names.
  if (intoId === SELF_ID) into.confirmedSelfAliases = union(into.confirmedSelfAliases, names)
  // Has to run before updatedAt is set below, because it compares the two dates to settle ties.
  mergeAttributes(into, from)
  into.meetingIds = union(into.meetingIds, from.meetingIds)
  into.attendedMeetingIds = union(into.attendedMeetingIds, from.attendedMeetingIds)
  if (from.notes && !into.notes.includes(from.notes)) {
    into.notes = into.notes ? `${into.notes}\n\n[Merged from ${from.name}]\n${from.notes}` : from.notes
  }
  const former = [
    ...(into.mergedFrom ?? []),
    { id: fromId, name: from.name, at: now },
    ...(from.mergedFrom ?? []),
  ]
  // One record for each id: a later record replaces an earlier one but keeps its place.
  into.mergedFrom = [...new Map(former.map(record => [record.id, record])).values()]
  into.notSameAs = union(into.notSameAs, from.notSameAs)
  into.updatedAt = now

  delete store.entities[fromId]
  moveFacts(store, [intoId, fromId], intoId)
  moveRelationships(store, [intoId, fromId], intoId)
  moveNotSameAs(store, fromId, intoId)
}

/** Gives an entity the id and name of one that it absorbed earlier. Changes `store`. */
export function invertEntityIdentity(
  store: VaultStore,
  currentId: string,
  former: FormerIdentity,
  { now }: VaultOpContext,
): void {
  // The caller passes the former record; here nothing checks that the entity really absorbed it.
  const entity = entityById(store, currentId)
  if (!entity || currentId === former.id) return
  delete store.entities[currentId]
  store.entities[former.id] = {
    ...entity,
    id: former.id,
    name: former.name,
    aliases: distinctValues([...entity.aliases, entity.name]),
    mergedFrom: [
      ...(entity.mergedFrom ?? []).filter(({ id }) => id !== former.id),
      { id: currentId, name: entity.name, at: now },
    ],
    updatedAt: now,
  }
  moveFacts(store, [currentId], former.id)
  moveRelationships(store, [currentId], former.id)
  moveNotSameAs(store, currentId, former.id)
}

function mergeAttributes(into: VaultEntity, from: VaultEntity): void {
  const sourceOf = (entity: VaultEntity, key: string) => ownValue(entity.attributeSources, key) ?? 'meeting'
  for (const [key, value] of Object.entries(from.attributes)) {
    // The higher source rank wins, and with equal ranks the entity updated last. A value without a
    // source counts as coming from a meeting.
    const lead = sourceRank(sourceOf(from, key)) - sourceRank(sourceOf(into, key))
    const wins = lead > 0 || (lead === 0 && from.updatedAt > into.updatedAt)
    // A key that the absorbing entity lacks is taken over whatever its rank.
    if (ownValue(into.attributes, key) !== undefined && !wins) continue
    into.attributes[key] = value
    into.attributeSources = { ...into.attributeSources, [key]: sourceOf(from, key) }
  }
}
