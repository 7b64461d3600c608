/*
 * Builds the lists that show contacts and recent items from the identity store and the meetings.
 * Both functions start from canonical entities and leave out excluded meetings, then sort by date
 * with name and id as tie-breakers, so the order is the same each time.
 */
import { SELF_ID, type VaultEntity, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { newestFirst, sortBy } from './text-order.ts'
import { isDated, type TimelineEntry, timelineFinder } from './timeline.ts'
import { canonicalEntities, orderMeetings, parseVaultDate, withoutExcludedMeetings } from './vault-reading.ts'

export type ContactSort = 'lastMet' | 'name'

export interface Contact {
  entity: VaultEntity
  lastMet: TimelineEntry | null
  meetingCount: number
  isSelf: boolean
}

interface ContactOptions {
  sort?: ContactSort
  includeSelf?: boolean
  includeTools?: boolean
}

/** People and organisations with their last meeting. Projects are never contacts. */
export function contactRows(
  store: VaultStore,
  meetings: readonly MeetingIndexEntry[],
  { sort = 'lastMet', includeSelf = true, includeTools = false }: ContactOptions = {},
): Contact[] {
  const entities = canonicalEntities(store)
  const timelineOf = timelineFinder(withoutExcludedMeetings(store, meetings), {}, entities)
  const rows = entities
    .filter(
      ({ id, kind }) =>
        kind !== 'project' && (includeTools || kind !== 'tool') && (includeSelf || id !== SELF_ID),
    )
    .map(entity => {
      // The count includes undated entries, while the last meeting is the first dated one. This
      // relies on the timeline running from newest to oldest.
      const timeline = timelineOf(entity)
      return {
        entity,
        lastMet: timeline.find(isDated) ?? null,
        meetingCount: timeline.length,
        isSelf: entity.id === SELF_ID,
      }
    })
  // The keys apply in turn. Sorting by name makes the first key 0 for every row, so the name
  // decides.
  return sortBy(
    rows,
    row => (sort === 'lastMet' ? newestFirst(row.lastMet?.timestamp) : 0),
    row => row.entity.name,
    row => row.entity.id,
  )
}

/** The newest meetings, and the people who changed last. */
export function recentVaultItems(
  store: VaultStore,
  meetings: readonly MeetingIndexEntry[],
  { meetingLimit = 5, peopleLimit = 5 }: { meetingLimit?: number; peopleLimit?: number } = {},
): { meetings: MeetingIndexEntry[]; people: VaultEntity[] } {
  // A meeting whose date can't be parsed has no place among the newest and is left out.
  const dated = orderMeetings(withoutExcludedMeetings(store, meetings)).filter(
    ({ date }) => parseVaultDate(date) !== null,
  )
  const people = canonicalEntities(store).filter(
    ({ id, kind, updatedAt }) => kind === 'person' && id !== SELF_ID && parseVaultDate(updatedAt) !== null,
  )
  // `slice` would count a negative limit from the end of the list, so -1 is raised to 0 and gives
  // an empty list.
  return {
    meetings: dated.slice(0, Math.max(0, meetingLimit)),
    people: sortBy(
      people,
      person => newestFirst(parseVaultDate(person.updatedAt)),
      person => person.name,
      person => person.id,
    ).slice(0, Math.max(0, peopleLimit)),
  }
}
