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

/** Goes by what a field holds, so a new one needs nothing here. */
export function threeWayEntity(
  base: VaultEntity,
  merged: VaultEntity,
  current: VaultEntity,
  id: string,
): VaultEntity {
  const keys = new Set([base, merged, current].flatMap(Object.keys)) as Set<keyof VaultEntity>
  const fields = Array.from(keys, key => {
    const versions = [base[key], merged[key], current[key]] as const
    if (versions.some(Array.isArray)) {
      const lists = versions.map(value => (Array.isArray(value) ? value : undefined))
      return [key, threeWayOptionalList<unknown>(...lists)]
    }
    return [key, jsonEqual(versions[2], versions[1]) ? versions[0] : versions[2]]
  })
  return deepCopy({ ...Object.fromEntries(fields), ...threeWayAttributes(base, merged, current), id })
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
