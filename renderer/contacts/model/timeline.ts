/*
 * Works out which meetings belong to a contact and how strong the connection is. The meetings are
 * sorted and indexed once, and the returned function then handles people as sets of positions in
 * that sorted list, so sorting the positions restores the newest-first order. The resulting
 * timeline is what `connectionStrength` scores, with older meetings counting less.
 */
import { DAY_MS } from '../../../common/clock.ts'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { SELF_ID, type VaultEntity } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { append } from './multimap.ts'
import { orderMeetings, parseVaultDate, type ReferenceTime, referenceTime } from './vault-reading.ts'

export interface TimelineEntry {
  meeting: MeetingIndexEntry
  /**
   * Null when the meeting's date can't be read.
   */
  timestamp: number | null
  summary: string | null
}

export interface ConnectionStrength {
  score: number
  level: 'strong' | 'warm' | 'new'
}

export type Summaries = Readonly<Record<string, string | null | undefined>>

const HALF_LIFE_DAYS = 180

/**
 * Indexes the meetings once, and returns `personMeetingTimeline` for any number of people. Of two contacts with one name,
 * a meeting that one is known to have attended isn't the other's too.
 */
export function timelineFinder(
  meetings: readonly MeetingIndexEntry[],
  summaries: Summaries = {},
  contacts: readonly VaultEntity[] = [],
): (entity: VaultEntity) => TimelineEntry[] {
  // A blank summary becomes null, so readers need to check for one case only.
  const entries = orderMeetings(meetings).map(meeting => ({
    meeting,
    timestamp: parseVaultDate(meeting.date),
    summary: summaries[meeting.id]?.trim() || null,
  }))
  const byId = new Map(entries.map(({ meeting }, position) => [meeting.id, position]))
  const byName = new Map<string, number[]>()
  entries.forEach(({ meeting }, position) => {
    for (const name of meeting.participants ?? [])
      if (normalizeNameKey(name)) append(byName, normalizeNameKey(name), position)
  })

  // Grouped by main name; a shared alias doesn't make two contacts namesakes.
  const namesakes = Map.groupBy(contacts, ({ name }) => normalizeNameKey(name))

  // The order of the steps decides who wins: matches by name come first, then meetings known to be
  // a namesake's go, then the person's own attended ones are added, and marks as not attended are
  // applied last. Two namesakes who both attended a meeting thus both keep it.
  return ({ id, name, aliases, attendedMeetingIds = [], notAttendedMeetingIds = [] }) => {
    const names = [name, ...aliases, ...(id === SELF_ID ? ['me', 'myself'] : [])]
    const positions = new Set(names.flatMap(each => byName.get(normalizeNameKey(each)) ?? []))
    for (const other of namesakes.get(normalizeNameKey(name)) ?? [])
      if (other.id !== id)
        for (const meetingId of other.attendedMeetingIds ?? []) positions.delete(byId.get(meetingId) ?? -1)
    // An id without a row becomes position -1, which finds no entry and drops out at the end.
    for (const meetingId of attendedMeetingIds) positions.add(byId.get(meetingId) ?? -1)
    for (const meetingId of notAttendedMeetingIds) positions.delete(byId.get(meetingId) ?? -1)
    return [...positions].sort((a, b) => a - b).flatMap(position => entries[position] ?? [])
  }
}

/** The meetings that a person attended or is named in, newest first. A mark as not attended overrides both. */
export function personMeetingTimeline(
  entity: VaultEntity,
  meetings: readonly MeetingIndexEntry[],
  summaries?: Summaries,
  contacts?: readonly VaultEntity[],
): TimelineEntry[] {
  return timelineFinder(meetings, summaries, contacts)(entity)
}

/** Each meeting counts 1, halved for every 180 days of its age. */
export function connectionStrength(
  timeline: readonly TimelineEntry[],
  now?: ReferenceTime,
): ConnectionStrength {
  const time = referenceTime(now)
  // A meeting in the future has its age raised to 0, so it counts 1 and not more. Undated ones add
  // nothing.
  const sum = timeline.reduce(
    (total, { timestamp }) =>
      timestamp === null ? total : total + 0.5 ** (Math.max(0, time - timestamp) / DAY_MS / HALF_LIFE_DAYS),
    0,
  )
  // Rounded before the level is chosen, so the score shown and its level agree: 3.99996 becomes 4
  // and is strong.
  const score = Math.round(sum * 10_000) / 10_000
  return { score, level: score >= 4 ? 'strong' : score >= 1.5 ? 'warm' : 'new' }
}

export function isDated({ timestamp }: TimelineEntry): boolean {
  return timestamp !== null
}
