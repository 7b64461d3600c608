import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingData, MeetingSpeaker } from '../../../common/meeting.ts'
import { isUserSpeaker, type OwnNames, type SoundSource } from '../../../common/speakers/speaker-labels.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta } from '../db/meta.ts'
import { chosenNamesake } from '../rows/chosen-namesake.ts'
import { findEntitiesByName, getEntityRow } from '../rows/entities.ts'
import { hasTombstone, nameTombstone } from '../rows/tombstones.ts'

type Speaker = Pick<MeetingSpeaker, 'id' | 'label' | 'entityId'>

/** What the metadata says about who spoke. */
type MeetingRoster = SoundSource & { speakers?: readonly Speaker[] }

/** A name that was only guessed from the e-mail address may well be somebody else's. */
export function ownerSpeakerNames(db: MemoryDb, store: VaultStore): OwnNames {
  if (getMeta(db, 'self_name_guessed') === '1') return { name: null, aliases: [] }
  const self = store.entities[SELF_ID]
  return { name: store.profile?.name || self?.name || null, aliases: self?.confirmedSelfAliases ?? [] }
}

/** The one contact of this name, if there is exactly one or the user said who it is. */
export function speakerNamed(db: MemoryDb, meetingId: string, name: string): string | null {
  const people = findEntitiesByName(db, name, 'person').filter(({ archived }) => !archived)
  const [only, another] = people.map(({ id }) => id)
  if (!only || !another) return only ?? null
  return chosenNamesake(
    db,
    meetingId,
    normalizeNameKey(name),
    people.map(({ id }) => id),
  )
}

function speakerEntityId(
  db: MemoryDb,
  meetingId: string,
  speaker: Speaker,
  meeting: SoundSource,
  owner: OwnNames,
): string | null {
  const linked = speaker.entityId ? getEntityRow(db, speaker.entityId) : undefined
  if (linked && !linked.archived) return linked.id
  if (isUserSpeaker(speaker, meeting, owner)) return SELF_ID
  const label = speaker.label ?? ''
  return /^(?:speaker *\d+)?$/.test(normalizeNameKey(label)) ? null : speakerNamed(db, meetingId, label)
}

/** The speakers who were deleted for good since the meeting: its transcript still has their names. */
export function erasedSpeakerIds(db: MemoryDb, { metadata }: Pick<MeetingData, 'metadata'>): Set<number> {
  const isErased = ({ label = '', entityId }: Speaker) => {
    if (entityId && getEntityRow(db, entityId)) return false
    if (entityId && hasTombstone(db, 'entity', entityId)) return true
    const gone = nameTombstone(db, label)
    const heldOn = metadata.created_at ?? metadata.date
    return (
      gone?.kind === 'name' &&
      (gone.meeting_cutoff ?? gone.created_at) > heldOn &&
      findEntitiesByName(db, label, 'person').length === 0
    )
  }
  return new Set(metadata.speakers.filter(isErased).map(({ id }) => id))
}

/** The user took this contact out of the meeting. */
export function isUnlinked(store: VaultStore, entityId: string, meetingId: string): boolean {
  const entity = entityById(store, entityId)
  return entityId !== SELF_ID && (entity?.notAttendedMeetingIds?.includes(meetingId) ?? false)
}

/** Who is behind each speaker, and who attended: the speakers, as corrected by the user. */
export function meetingPeople(db: MemoryDb, store: VaultStore, meetingId: string, meeting: MeetingRoster) {
  const owner = ownerSpeakerNames(db, store)
  const bySpeaker = new Map(
    (meeting.speakers ?? []).map(speaker => {
      const id = speakerEntityId(db, meetingId, speaker, meeting, owner)
      return [speaker.id, id && isUnlinked(store, id, meetingId) ? null : id]
    }),
  )
  const attendees = new Set(distinctValues(bySpeaker.values()))
  for (const { id, kind, attendedMeetingIds, notAttendedMeetingIds } of Object.values(store.entities)) {
    if (kind === 'person' && attendedMeetingIds?.includes(meetingId)) attendees.add(id)
    if (notAttendedMeetingIds?.includes(meetingId)) attendees.delete(id)
  }
  return { bySpeaker, attendees }
}
