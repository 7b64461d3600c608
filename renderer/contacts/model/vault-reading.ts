import {
  SELF_ID,
  type VaultEntity,
  type VaultRelationship,
  type VaultStore,
} from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { newestFirst, sortBy } from './text-order.ts'

export type ReferenceTime = number | Date | string

/** Milliseconds, or null for a text that is no date. The engine alone would read 30 February as a day in March. */
export function parseVaultDate(text: string | null | undefined): number | null {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})/.exec(text ?? '') ?? []
  if (
    day &&
    new Date(Date.UTC(Number(year), Number(month) - 1, Number(day))).getUTCMonth() !== Number(month) - 1
  )
    return null
  const time = Date.parse(text ?? '')
  return Number.isNaN(time) ? null : time
}

export function referenceTime(now: ReferenceTime = Date.now()): number {
  const time = typeof now === 'string' ? parseVaultDate(now) : Number(now)
  return time !== null && Number.isFinite(time) ? time : 0
}

/** Newest first, undated last, one row per id. */
export function orderMeetings(meetings: readonly MeetingIndexEntry[]): MeetingIndexEntry[] {
  return firstOfEachId(
    sortBy(
      meetings,
      ({ date }) => newestFirst(parseVaultDate(date)),
      ({ title }) => title,
      ({ id }) => id,
    ),
  )
}

export function withoutExcludedMeetings(
  store: VaultStore,
  meetings: readonly MeetingIndexEntry[],
): MeetingIndexEntry[] {
  const excluded = new Set(store.excludedMeetingIds)
  return meetings.filter(({ id }) => !excluded.has(id))
}

/** The entities that were not merged into another one, by id. */
export function canonicalEntities(store: VaultStore): VaultEntity[] {
  const all = Object.values(store.entities)
  const mergedAway = new Set(all.flatMap(formerIds))
  mergedAway.delete(SELF_ID)
  return firstOfEachId(
    sortBy(
      all.filter(({ id }) => !mergedAway.has(id)),
      ({ id }) => id,
      ({ name }) => name,
    ),
  )
}

/** Finds entities by their id and by the ids of those merged into them. */
export function entityLookup(entities: readonly VaultEntity[]): ReadonlyMap<string, VaultEntity> {
  const lookup = new Map(entities.map(entity => [entity.id, entity]))
  for (const entity of entities) {
    for (const id of formerIds(entity)) if (!lookup.has(id)) lookup.set(id, entity)
  }
  return lookup
}

/** A former id leads to the entity that survived the merge. */
export function resolveVaultEntity(store: VaultStore, id: string): VaultEntity | null {
  return entityLookup(canonicalEntities(store)).get(id) ?? null
}

export function formerIds({ mergedFrom }: VaultEntity): string[] {
  return mergedFrom?.map(({ id }) => id) ?? []
}

/** The relationships that the user stated, as opposed to those learned from meetings. */
export function statedRelationships(store: VaultStore): VaultRelationship[] {
  return Object.values(store.relationships).filter(({ source }) => source !== 'meeting')
}

function firstOfEachId<Row extends { id: string }>(rows: Row[]): Row[] {
  const seen = new Set<string>()
  return rows.filter(({ id }) => !seen.has(id) && seen.add(id))
}
