import { threeWayEntity } from '../../../../common/identity/merge/three-way.ts'
import type { VaultEntity } from '../../../../common/identity/vault-store.ts'
import { deepCopy, ownValue } from '../../../../common/values.ts'
import { canonicalJson } from '../canonical-json.ts'
import { instant } from '../kinds.ts'
import type { ProfileRecord } from './fingerprints.ts'

const union = (first: string[] = [], second: string[] = []) => [...new Set([...first, ...second])]

/** An entity from elsewhere may lack fields, and the version last synchronised has its keys in another order. */
const whole = (entity: VaultEntity): VaultEntity => ({
  ...{ aliases: [], attributes: {}, notes: '', meetingIds: [] },
  ...entity,
  mergedFrom: entity.mergedFrom?.map(({ id, name, at, ...more }) => ({ id, name, at, ...more })),
})

/**
 * Keeps what either device added. The order of the two makes no difference, or devices would never agree. With the
 * version that both were made from, the newer one wins only what it changed, and what either removed stays away.
 */
export function mergeEntityVersions(a: VaultEntity, b: VaultEntity, origin?: VaultEntity): VaultEntity {
  const lead = instant(a.updatedAt) - instant(b.updatedAt)
  const isNewerFirst = lead ? lead > 0 : canonicalJson(a) > canonicalJson(b)
  const [first, second] = isNewerFirst ? [whole(a), whole(b)] : [whole(b), whole(a)]
  const withOthersChanges = (version: VaultEntity, other: VaultEntity) =>
    origin ? threeWayEntity(other, whole(origin), version, version.id) : version
  const [newer, older] = [withOthersChanges(first, second), withOthersChanges(second, first)]
  const formerIds = new Set(newer.mergedFrom?.map(({ id }) => id))
  const mergedFrom = [
    ...(newer.mergedFrom ?? []),
    ...(older.mergedFrom ?? []).filter(({ id }) => !formerIds.has(id)),
  ]
  const isOlderBorn = Date.parse(older.createdAt) < (Date.parse(newer.createdAt) || Infinity)
  const united = { ...newer, ...mergeLists(newer, older) }
  const there = united.attendedMeetingIds
  // where one device was told that somebody came to a meeting and the other the opposite, the later one holds
  const absent = united.notAttendedMeetingIds?.filter(
    id => !there?.includes(id) || first.notAttendedMeetingIds?.includes(id),
  )
  return deepCopy({
    ...united,
    ...(there && { attendedMeetingIds: there.filter(id => !absent?.includes(id)) }),
    ...(absent && { notAttendedMeetingIds: absent }),
    ...mergeAttributes(newer, older),
    aliases: union(newer.aliases, [...older.aliases, older.name]).filter(alias => alias !== newer.name),
    notes: mergeNotes(newer.notes, older.notes),
    mergedFrom: mergedFrom.length ? mergedFrom : undefined,
    createdAt: isOlderBorn ? older.createdAt : newer.createdAt,
  })
}

/** Whichever there are: a new one needs nothing here. */
function mergeLists(newer: VaultEntity, older: VaultEntity): Partial<VaultEntity> {
  const fields = new Map(Object.entries(newer))
  const lists = Object.entries(older).filter(([, value]) => Array.isArray(value))
  return Object.fromEntries(lists.map(([key, list]) => [key, union(fields.get(key), list)]))
}

/** What the user said outranks what was heard in a meeting, however old it is. */
function mergeAttributes(
  newer: VaultEntity,
  older: VaultEntity,
): Pick<VaultEntity, 'attributes' | 'attributeSources'> {
  const attributes = new Map(Object.entries(newer.attributes))
  const sources = new Map(Object.entries(newer.attributeSources ?? {}))
  for (const [key, value] of Object.entries(older.attributes)) {
    const source = ownValue(older.attributeSources, key)
    if (attributes.has(key) && (sources.get(key) !== 'meeting' || source === 'meeting')) continue
    attributes.set(key, value)
    if (source) sources.set(key, source)
    else sources.delete(key)
  }
  return {
    attributes: Object.fromEntries(attributes),
    attributeSources: sources.size ? Object.fromEntries(sources) : undefined,
  }
}

function mergeNotes(newer: string, older: string): string {
  if (newer.trim().includes(older.trim())) return newer
  return newer.trim() ? `${newer.trim()}\n\n${older.trim()}` : older
}

/** For an entity that this device has merged into `target`. */
export function foldEntity(target: VaultEntity, other: VaultEntity): VaultEntity {
  const { id, kind, name, createdAt, updatedAt } = target
  const aliases = union(other.aliases, [other.name])
  const mergedFrom = other.mergedFrom?.filter(former => former.id !== id)
  return mergeEntityVersions(target, { ...other, id, kind, name, aliases, mergedFrom, createdAt, updatedAt })
}

export function mergeProfiles(local: ProfileRecord, remote: ProfileRecord): ProfileRecord {
  const fields = [local, remote]
    .flatMap(({ profile }) => Object.entries(profile ?? {}))
    .filter(([, value]) => typeof value === 'string' && value.trim())
  return {
    profile: fields.length ? Object.fromEntries(fields) : null,
    excludedMeetingIds: union(local.excludedMeetingIds, remote.excludedMeetingIds),
  }
}
