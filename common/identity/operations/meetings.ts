/*
 * Keeps track of which meetings are left out of the vault's connections and who attended which
 * meeting. Attendance can be set for a whole meeting at once or for one person. Both ways write
 * `attendedMeetingIds`, while the second also keeps `notAttendedMeetingIds`, which records an
 * explicit no. Each operation compares with the present state first and answers `unchanged` when
 * nothing would differ.
 */
import { distinctValues, jsonEqual } from '../../values.ts'
import { resolveEntity, withMember } from '../entities.ts'
import { compareIds } from '../entity-ids.ts'
import { entityById, resolveEntityId } from '../resolve-entity.ts'
import { applied, type Operation, unchanged } from './outcome.ts'

export const setMeetingExcludedFromVault: Operation<'setMeetingExcludedFromVault'> = (
  store,
  { meetingId, excluded },
) => {
  const wasExcluded = store.excludedMeetingIds?.includes(meetingId) ?? false
  if (wasExcluded === Boolean(excluded)) {
    return unchanged(
      `Meeting ${meetingId} is already ${excluded ? 'excluded from' : 'included in'} Vault connections`,
    )
  }
  store.excludedMeetingIds = withMember(store.excludedMeetingIds, meetingId, excluded)
  const summary = excluded
    ? `Excluded meeting ${meetingId} from Vault connections`
    : `Included meeting ${meetingId} in Vault connections`
  return applied(summary, { excluded: wasExcluded })
}

export const setMeetingAttendance: Operation<'setMeetingAttendance'> = (
  store,
  { meetingId, attendees },
  { now },
) => {
  const people = Object.values(store.entities).filter(({ kind }) => kind === 'person')
  // Two spellings may resolve to one person, hence the distinct ids. Both lists are sorted so that
  // the order of the attendees makes no difference.
  const wanted = distinctValues(attendees.map(name => resolveEntityId(store, name, 'person'))).sort(
    compareIds,
  )
  const listed = people
    .filter(person => person.attendedMeetingIds?.includes(meetingId))
    .map(({ id }) => id)
    .sort(compareIds)
  if (jsonEqual(wanted, listed)) return unchanged('Meeting attendance is already grounded')
  for (const person of people) {
    const before = person.attendedMeetingIds ?? []
    // Taking the meeting out first and then adding it again also brings the lists of those who
    // stay into one shape.
    const after = withMember(withMember(before, meetingId, false), meetingId, wanted.includes(person.id))
    // A different length means the meeting was added or removed, a different last id that it moved
    // to the end: from [m1, m2] to [m2, m1] the length stays 2. People whose list is the same keep
    // their `updatedAt`.
    if (after.length !== before.length || after.at(-1) !== before.at(-1)) person.updatedAt = now
    person.attendedMeetingIds = after
  }
  return applied(`Grounded attendance for meeting ${meetingId}`, { attendees: listed })
}

export const setPersonMeetingAttendance: Operation<'setPersonMeetingAttendance'> = (store, op, { now }) => {
  const { meetingId, attending } = op
  // A removal may also name the entity by id when no person matches. An addition may not, so it
  // cannot put a meeting on something that is no person.
  const person =
    resolveEntity(store, op.person, 'person') ?? (attending ? undefined : entityById(store, op.person))
  if (!person) return unchanged(`No person matched "${op.person}"`)
  const prev = {
    attending: person.attendedMeetingIds?.includes(meetingId) ?? false,
    notAttended: person.notAttendedMeetingIds?.includes(meetingId) ?? false,
  }
  // The strict comparisons allow a third state: a value that is neither true nor false clears both
  // lists, leaving attendance open.
  const [there, absent] = [attending === true, attending === false]
  if (prev.attending === there && prev.notAttended === absent) {
    return unchanged(`${person.name} attendance for ${meetingId} is unchanged`)
  }
  person.attendedMeetingIds = withMember(person.attendedMeetingIds, meetingId, there)
  person.notAttendedMeetingIds = withMember(person.notAttendedMeetingIds, meetingId, absent)
  person.updatedAt = now
  return applied(
    attending
      ? `Added ${person.name} to meeting ${meetingId}`
      : `Removed ${person.name} from meeting ${meetingId}`,
    prev,
  )
}
