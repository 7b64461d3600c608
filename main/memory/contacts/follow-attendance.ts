/*
 * Carries corrections of attendance from the identity store into the attendee rows, by comparing
 * each person's lists before and after.
 */
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { addAttendee } from '../rows/relink-speakers.ts'

/** Takes over who attended which meeting, as the user has corrected it. */
export function followAttendance(db: MemoryDb, before: VaultStore, store: VaultStore): void {
  for (const person of Object.values(store.entities)) {
    const known = entityById(before, person.id)
    // Somebody new has no earlier lists to compare, and an identical object can't have changed.
    if (!known || known === person || person.kind !== 'person') continue
    const lists = (entity: VaultEntity) =>
      [new Set(entity.attendedMeetingIds), new Set(entity.notAttendedMeetingIds)] as const
    const [there, absent] = lists(person)
    const [wasThere, wasAbsent] = lists(known)
    // Includes the old lists, so that a withdrawn mark is noticed too.
    for (const meetingId of new Set([...there, ...absent, ...wasThere, ...wasAbsent])) {
      if (
        there.has(meetingId) === wasThere.has(meetingId) &&
        absent.has(meetingId) === wasAbsent.has(meetingId)
      )
        continue
      const speaks = () =>
        db.get('SELECT 1 FROM meeting_speakers WHERE meeting_id = ? AND entity_id = ?', meetingId, person.id)
      // Absence outweighs everything. With no mark left, speaking in the meeting decides: a
      // speaker whose absence is withdrawn becomes an attendee again.
      if (!absent.has(meetingId) && (there.has(meetingId) || speaks())) {
        if (getMeetingRow(db, meetingId)) addAttendee(db, meetingId, person.id)
      } else
        db.run(
          `DELETE FROM meeting_entities WHERE meeting_id = ? AND entity_id = ? AND role = 'attendee'`,
          meetingId,
          person.id,
        )
    }
  }
}
