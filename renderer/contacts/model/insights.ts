/*
 * Gathers what the vault and the meeting list hold about one person into a single object for
 * display. The requested id is first resolved to the surviving entity, and excluded meetings are
 * dropped once, before the timeline, the facts and the related people are worked out from the same
 * shortened list. Ids inside facts and relationships go through a lookup as well, so records made
 * under a former id count for the survivor. The lookups are rebuilt on each call, so a changed
 * store needs no invalidation here.
 */
import type { VaultEntity, VaultFact, VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { append } from './multimap.ts'
import { distinctSorted, newestFirst, sortBy } from './text-order.ts'
import {
  type ConnectionStrength,
  connectionStrength,
  isDated,
  personMeetingTimeline,
  type Summaries,
  type TimelineEntry,
  timelineFinder,
} from './timeline.ts'
import {
  canonicalEntities,
  entityLookup,
  orderMeetings,
  parseVaultDate,
  type ReferenceTime,
  resolveVaultEntity,
  statedRelationships,
  withoutExcludedMeetings,
} from './vault-reading.ts'

interface PersonFact {
  fact: VaultFact
  sourceMeeting: MeetingIndexEntry | null
}

interface RelatedPerson {
  entity: VaultEntity
  relationshipTypes: string[]
  /** Also holds meetings that only name the person, so it can be longer than the count. */
  sharedMeetings: TimelineEntry[]
  sharedMeetingCount: number
}

export interface ContactInsights {
  entity: VaultEntity
  timeline: TimelineEntry[]
  firstMet: TimelineEntry | null
  lastMet: TimelineEntry | null
  meetingCount: number
  connectionStrength: ConnectionStrength
  facts: PersonFact[]
  relatedPeople: RelatedPerson[]
}

/** What the person page shows; null when the id leads to nobody. */
export function personInsights(
  store: VaultStore,
  id: string,
  allMeetings: readonly MeetingIndexEntry[],
  { summariesByMeetingId, now }: { summariesByMeetingId?: Summaries; now?: ReferenceTime } = {},
): ContactInsights | null {
  // The id passed in may be a former one, so the steps below compare against `entity.id` and not
  // against `id`.
  const entity = resolveVaultEntity(store, id)
  if (!entity) return null
  const meetings = withoutExcludedMeetings(store, allMeetings)
  const timeline = personMeetingTimeline(entity, meetings, summariesByMeetingId, canonicalEntities(store))
  return {
    entity,
    ...meetingFigures(timeline, now),
    facts: personFacts(store, entity.id, meetings),
    relatedPeople: relatedPeople(store, entity, meetings, summariesByMeetingId),
  }
}

/**
 * Relies on the timeline being newest first with undated entries last. For m3, m2, m1 and an
 * undated one, `find` gives m3 as the last meeting and `findLast` steps over the undated one to m1
 * as the first. Undated entries still add to `meetingCount`.
 */
export function meetingFigures(timeline: TimelineEntry[], now?: ReferenceTime) {
  return {
    timeline,
    firstMet: timeline.findLast(isDated) ?? null,
    lastMet: timeline.find(isDated) ?? null,
    meetingCount: timeline.length,
    connectionStrength: connectionStrength(timeline, now),
  }
}

/** Newest first, including those recorded under a former id. */
function personFacts(
  store: VaultStore,
  entityId: string,
  meetings: readonly MeetingIndexEntry[],
): PersonFact[] {
  const lookup = entityLookup(canonicalEntities(store))
  // The caller has already removed excluded meetings, so a fact learned in one of them stays in
  // the list but gets null as its source.
  const rows = new Map(orderMeetings(meetings).map(row => [row.id, row]))
  // A subject that the lookup doesn't know gives undefined, which equals no entity id, so that
  // fact is left out.
  const facts = Object.values(store.facts).filter(({ subjectId }) => lookup.get(subjectId)?.id === entityId)
  return sortBy(
    facts,
    fact => newestFirst(parseVaultDate(fact.updatedAt)),
    fact => fact.predicate,
    fact => fact.object,
    fact => fact.id,
  ).map(fact => ({ fact, sourceMeeting: rows.get(fact.sourceMeetingId ?? '') ?? null }))
}

function relatedPeople(
  store: VaultStore,
  entity: VaultEntity,
  meetings: readonly MeetingIndexEntry[],
  summaries?: Summaries,
): RelatedPerson[] {
  // Attended ids without a row in the list, such as those of excluded meetings, must not count as
  // shared.
  const known = new Set(meetings.map(({ id }) => id))
  const attended = new Set(entity.attendedMeetingIds?.filter(id => known.has(id)))
  const entities = canonicalEntities(store)
  const types = relationshipTypesOf(store, entities, entity.id)
  // Built once for all people; calling `personMeetingTimeline` in the loop would sort and index
  // the meetings again for each person.
  const timelineOf = timelineFinder(meetings, summaries, entities)
  const related = entities.flatMap(person => {
    if (person.kind !== 'person' || person.id === entity.id) return []
    // The set keeps an id listed twice from being counted twice.
    const shared = [...new Set(person.attendedMeetingIds)].filter(id => attended.has(id))
    // A stated relationship is enough to be listed, even with no meeting in common.
    if (shared.length === 0 && !types.has(person.id)) return []
    return {
      entity: person,
      relationshipTypes: distinctSorted(types.get(person.id) ?? []),
      sharedMeetings: timelineOf({ ...person, attendedMeetingIds: shared }),
      sharedMeetingCount: shared.length,
    }
  })
  // Numbers sort ascending, so the negated count puts the person with the most shared meetings
  // first: -3 comes before -1.
  return sortBy(
    related,
    each => -each.sharedMeetingCount,
    each => each.entity.name,
    each => each.entity.id,
  )
}

/** Of the relationships that the user stated, in either direction. */
function relationshipTypesOf(store: VaultStore, entities: VaultEntity[], id: string): Map<string, string[]> {
  const lookup = entityLookup(entities)
  const types = new Map<string, string[]>()
  for (const { fromId, toId, type } of statedRelationships(store)) {
    const [from, to] = [lookup.get(fromId)?.id, lookup.get(toId)?.id]
    // Both ends may resolve to the same person, as when someone knew a contact later merged into
    // them. The type is then filed under the person's own id, which `relatedPeople` skips.
    const other = from === id ? to : to === id ? from : undefined
    if (other) append(types, other, type)
  }
  return types
}
