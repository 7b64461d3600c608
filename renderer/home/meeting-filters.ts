/*
 * Narrows and groups the meetings of the home list by origin, by day and by search words. The
 * functions keep the order they are given and leave the input array as it was.
 */
import { searchKey, searchText } from '../../common/identity/name-key.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'

export type OriginFilter = 'all' | 'recorded' | 'uploaded'

/**
 * A meeting without an origin counts as recorded.
 */
export function isUploadedMeeting(meeting: MeetingIndexEntry): boolean {
  return meeting.origin === 'uploaded'
}

export function filterByOrigin(meetings: MeetingIndexEntry[], filter: OriginFilter): MeetingIndexEntry[] {
  if (filter === 'all') return meetings
  // For 'recorded' the right side is false, so this keeps what isn't uploaded.
  return meetings.filter(meeting => isUploadedMeeting(meeting) === (filter === 'uploaded'))
}

export function splitTodayAndEarlier(
  meetings: MeetingIndexEntry[],
  now: Date,
): { today: MeetingIndexEntry[]; earlier: MeetingIndexEntry[] } {
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()]
  const midnight = new Date(year, month, day).getTime()
  // `Date` carries day 32 over into the next month, and a day of 23 or 25 hours still ends at its
  // own midnight.
  const nextMidnight = new Date(year, month, day + 1).getTime()
  const today: MeetingIndexEntry[] = []
  const earlier: MeetingIndexEntry[] = []
  for (const meeting of meetings) {
    // An unreadable date parses to NaN, which fails both comparisons and lands in `earlier`.
    const time = Date.parse(meeting.date)
    ;(time >= midnight && time < nextMidnight ? today : earlier).push(meeting)
  }
  return { today, earlier }
}

/** By title, by who took part and by language code. */
export function searchMeetings(meetings: MeetingIndexEntry[], query: string): MeetingIndexEntry[] {
  // An empty key is part of any text, so it keeps all meetings.
  const wanted = searchKey(query)
  const holds = (field: string) => searchText(field).includes(wanted)
  return meetings.filter(
    ({ title, participants, languages_detected }) =>
      holds(title) || participants.some(holds) || languages_detected.some(holds),
  )
}
