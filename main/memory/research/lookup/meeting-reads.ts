/** Plain reads of the memory's meetings. One that the user excluded is never listed or read. */
import { namesAny } from '../../../../common/identity/name-in-text.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { distinctById, distinctValues, isRecord, parseJson } from '../../../../common/values.ts'
import { idList } from '../../db/id-list.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { MeetingRow } from '../../db/row-types.ts'
import { findEntitiesByName } from '../../rows/entities.ts'
import { getMeetingRow } from '../../rows/meetings.ts'
import { peopleCalled } from '../../search/names/short-names.ts'
import type { MeetingLines } from './transcript-lines.ts'

export interface ListedMeeting {
  id: string
  title: string
  date: string
  durationSec: number | null
  people: string[]
}

export interface MeetingFilter {
  /** A contact, whose name then doesn't matter. */
  personId?: string
  person?: string
  title?: string
  from?: string
  to?: string
  excludeId?: string | null
  limit: number
}

/** The user's day as a time that compares with stored dates; null for what is no day. */
function startOfDay(day = '', later = 0): string | null {
  const [, year, month, date] = /^(\d{4})-(\d{2})-(\d{2})/.exec(day) ?? []
  return year ? new Date(Number(year), Number(month) - 1, Number(date) + later).toISOString() : null
}

/** Newest first. */
export function listMeetingsForLookup(
  db: MemoryDb,
  { personId, person, title, from, to, excludeId, limit }: MeetingFilter,
): ListedMeeting[] {
  const name = personId ? '' : (person?.trim() ?? '')
  const contacts = personId ? [personId] : contactsCalled(db, name)
  // a name that no contact has can only be a speaker's label
  const isLabel = name !== '' && contacts.length === 0
  const rows = db.all<MeetingRow>(
    `SELECT id, title, date, duration_sec, participants_json FROM meetings
     WHERE excluded = 0 AND id IS NOT ?1
       AND (?2 IS NULL OR title LIKE ?2 ESCAPE '\\')
       AND (?3 IS NULL OR date >= ?3) AND (?4 IS NULL OR date < ?4)
       AND (?5 IS NULL OR id IN (
         SELECT meeting_id FROM meeting_entities WHERE entity_id IN (SELECT value FROM json_each(?5))))
     ORDER BY date DESC LIMIT ?6`,
    excludeId,
    title?.trim() ? `%${title.trim().replace(/[\\%_]/g, '\\$&')}%` : null,
    startOfDay(from),
    startOfDay(to, 1),
    contacts.length > 0 ? idList(contacts) : null,
    isLabel ? -1 : limit,
  )
  const meetings = rows.map(row => ({
    id: row.id,
    title: row.title,
    date: row.date,
    durationSec: row.duration_sec,
    people: peopleOf(row),
  }))
  return isLabel
    ? meetings.filter(({ people }) => namesAny(people.join('\n'), [name])).slice(0, limit)
    : meetings
}

/** A first name means a contact only where just one has it. */
function contactsCalled(db: MemoryDb, name: string): string[] {
  const exact = name ? findEntitiesByName(db, name) : []
  const people = exact.length > 0 || !name ? exact : peopleCalled(db, name)
  return exact.length > 0 || people.length === 1 ? people.map(({ id }) => id) : []
}

/** The named people's recent meetings, then the newest others; none shorter than a minute. */
export function openableMeetings(
  db: MemoryDb,
  { entityIds, excludeId, limit }: { entityIds: readonly string[]; excludeId?: string | null; limit: number },
): ListedMeeting[] {
  const known = entityIds.slice(0, 6).filter(id => id !== SELF_ID)
  const meetings = [
    ...known.flatMap(personId => listMeetingsForLookup(db, { personId, excludeId, limit: 5 })),
    ...listMeetingsForLookup(db, { excludeId, limit: limit + 6 }),
  ].filter(({ durationSec }) => (durationSec ?? 60) >= 60)
  return distinctById(meetings).slice(0, limit)
}

/** The lines of every segment that overlaps the window. */
export function readMeetingLines(
  db: MemoryDb,
  meetingId: string,
  fromSec = 0,
  toSec = Number.MAX_SAFE_INTEGER,
): MeetingLines | null {
  const meeting = getMeetingRow(db, meetingId)
  if (!meeting || meeting.excluded) return null
  const texts = db.column(
    'SELECT text FROM segments WHERE meeting_id = ? AND end_sec >= ? AND start_sec <= ? ORDER BY seq',
    meetingId,
    fromSec,
    toSec,
  )
  return {
    lines: distinctValues(texts.flatMap(text => text.split('\n'))).filter(line => line.trim()),
    durationSec: meeting.duration_sec,
  }
}

function peopleOf(row: MeetingRow): string[] {
  const entries = parseJson(row.participants_json)
  if (!Array.isArray(entries)) return []
  return entries
    .map(entry => (isRecord(entry) ? entry.label || entry.name : entry))
    .filter(name => name && typeof name === 'string')
}
