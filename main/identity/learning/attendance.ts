import type { VaultDraft } from '../../../common/identity/apply-vault-op.ts'
import { compareIds } from '../../../common/identity/entity-ids.ts'
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingSpeaker } from '../../../common/meeting.ts'
import { isNamedSpeaker, isUserSpeaker, type SoundSource } from '../../../common/speakers/speaker-labels.ts'
import { distinctValues } from '../../../common/values.ts'

/** What a meeting's metadata says about who took part. */
export type Roster = SoundSource & { speakers?: readonly MeetingSpeaker[] }

/** The names of the speakers other than the user, each once whatever its letter case. */
export function namedSpeakerLabels(roster: Roster, { profile }: VaultStore): string[] {
  const named = (roster.speakers ?? []).filter(speaker => isNamedSpeaker(speaker, roster, profile))
  const labels = named.map(({ label }) => label.trim())
  return [...Map.groupBy(labels, label => label.toLowerCase()).values()].map(spellings => spellings[0]!)
}

/** With the linked contacts' ids for labels: a contact may have another name by now. */
function byContact(roster: Roster, store: VaultStore): Roster {
  const speakers = roster.speakers?.map(speaker => {
    const contact = speaker.entityId && resolveEntityId(store, speaker.entityId, 'person')
    return contact ? { ...speaker, label: contact } : speaker
  })
  return { ...roster, speakers }
}

/** Adds the meeting's named speakers and the user to its attendees, unless the user took them out; unknown ones are created. */
function attendanceOps(store: VaultStore, meetingId: string, roster: Roster): VaultOp[] {
  const named = namedSpeakerLabels(roster, store).map(name => ({
    name,
    id: resolveEntityId(store, name, 'person'),
  }))
  const isThere = roster.speakers?.some(speaker => isUserSpeaker(speaker, roster, store.profile))
  const self = isThere && store.entities[SELF_ID] ? SELF_ID : null
  const people = Object.values(store.entities)
  const listed = people.filter(({ attendedMeetingIds }) => attendedMeetingIds?.includes(meetingId))
  const absent = people.filter(({ notAttendedMeetingIds }) => notAttendedMeetingIds?.includes(meetingId))
  const absentIds = new Set(absent.map(({ id }) => id))
  return [
    ...named
      .filter(({ id }) => !id)
      .map(({ name }): VaultOp => ({ op: 'upsertEntity', kind: 'person', name, meetingId })),
    {
      op: 'setMeetingAttendance',
      meetingId,
      attendees: distinctValues([
        ...listed.map(({ id }) => id),
        self,
        ...named.map(({ id, name }) => id ?? name),
      ]).filter(id => !absentIds.has(id)),
    },
  ]
}

/** People who spoke in one meeting are no duplicates of each other. */
function notSameAsOps(store: VaultStore, labels: readonly string[]): VaultOp[] {
  const ids = distinctValues(labels.map(label => resolveEntityId(store, label, 'person'))).sort(compareIds)
  return ids.flatMap((entity, i) =>
    ids.slice(i + 1).map((other): VaultOp => ({ op: 'markNotSameAs', entity, other })),
  )
}

export function groundMeeting(draft: VaultDraft, meetingId: string, metadata: Roster, now: string): void {
  const context = { now, source: 'meeting', meetingId }
  const roster = byContact(metadata, draft.store)
  for (const op of attendanceOps(draft.store, meetingId, roster)) draft.apply(op, context)
  for (const op of notSameAsOps(draft.store, namedSpeakerLabels(roster, draft.store)))
    draft.apply(op, context)
}
