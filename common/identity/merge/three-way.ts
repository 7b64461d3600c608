/**
 * Takes a merge back without losing what was edited since. `base` is the state before the merge, `merged` the
 * state right after it and `current` the state now.
 */
import { deepCopy, jsonEqual, ownValue } from '../../values.ts'
import type { VaultEntity } from '../vault-store.ts'
import { putRecord, type SourcedRecord } from './move-references.ts'

function threeWayList<T>(base: readonly T[], merged: readonly T[], current: readonly T[]): T[] {
  if (jsonEqual(current, merged)) return deepCopy([...base])
  const holds = (list: readonly T[]) => {
    const texts = new Set(list.map(member => JSON.stringify(member)))
    return (member: T) => texts.has(JSON.stringify(member))
  }
  const [wasMerged, isCurrent] = [holds(merged), holds(current)]
  const kept = base.filter(member => !wasMerged(member) || isCurrent(member))
  const isKept = holds(kept)
  return deepCopy([...kept, ...current.filter(member => !wasMerged(member) && !isKept(member))])
}

/** Undefined when the field should be absent again. */
export function threeWayOptionalList<T>(
  base?: readonly T[],
  merged?: readonly T[],
  current?: readonly T[],
): T[] | undefined {
  const list = threeWayList(base ?? [], merged ?? [], current ?? [])
  return list.length > 0 || base || (current && !jsonEqual(current, merged)) ? list : undefined
}

/** Restores facts or relationships in `current`. One that was deleted since the merge stays deleted. */
export function restoreRecords<T extends SourcedRecord>(
  current: Record<string, T>,
  base: Record<string, T>,
  merged: Record<string, T>,
): void {
  const untouched = dropUntouched(current, merged)
  for (const [id, record] of Object.entries(base)) {
    if (untouched.has(id) || current[id] || !merged[id]) putRecord(current, deepCopy(record))
  }
}

/** Removes the records that are still as the merge left them, and returns their ids. */
export function dropUntouched<T>(current: Record<string, T>, merged: Record<string, T>): Set<string> {
  const untouched = Object.keys(merged).filter(id => jsonEqual(current[id], merged[id]))
  for (const id of untouched) delete current[id]
  return new Set(untouched)
}

export function threeWayEntity(
  base: VaultEntity,
  merged: VaultEntity,
  current: VaultEntity,
  id: string,
): VaultEntity {
  const field = <K extends keyof VaultEntity>(key: K) =>
    current[key] === merged[key] ? base[key] : current[key]
  const ids = (key: 'attendedMeetingIds' | 'notSameAs' | 'confirmedSelfAliases') =>
    threeWayOptionalList(base[key], merged[key], current[key])
  return deepCopy({
    ...current,
    id,
    kind: field('kind'),
    name: field('name'),
    notes: field('notes'),
    createdAt: field('createdAt'),
    updatedAt: field('updatedAt'),
    aliases: threeWayList(base.aliases, merged.aliases, current.aliases),
    meetingIds: threeWayList(base.meetingIds, merged.meetingIds, current.meetingIds),
    attendedMeetingIds: ids('attendedMeetingIds'),
    notSameAs: ids('notSameAs'),
    confirmedSelfAliases: ids('confirmedSelfAliases'),
    mergedFrom: threeWayOptionalList(base.mergedFrom, merged.mergedFrom, current.mergedFrom),
    ...threeWayAttributes(base, merged, current),
  })
}

function threeWayAttributes(base: VaultEntity, merged: VaultEntity, current: VaultEntity) {
  const attributes: VaultEntity['attributes'] = {}
  const sources: Record<string, string> = {}
  for (const key of new Set([base, merged, current].flatMap(entity => Object.keys(entity.attributes)))) {
    const read = (entity: VaultEntity) => ({
      value: ownValue(entity.attributes, key),
      source: ownValue(entity.attributeSources, key),
    })
    const { value, source } = read(jsonEqual(read(current), read(merged)) ? base : current)
    if (value === undefined) continue
    attributes[key] = value
    if (source !== undefined) sources[key] = source
  }
  return {
    attributes,
    attributeSources: base.attributeSources || current.attributeSources ? sources : undefined,
  }
}
