import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingSpeaker } from '../../../common/meeting.ts'
import { isGenericSpeakerLabel } from '../../../common/speaker-labels.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta } from '../db/meta.ts'
import { findEntitiesByName, getEntityRow } from '../rows/entities.ts'
import { firstWord } from '../search/names/name-in-text.ts'

/** The user's own names, by which they are recognised among a meeting's speakers. */
export interface OwnerNames {
  name: string | null
  aliases: readonly string[]
}

type Speaker = Pick<MeetingSpeaker, 'id' | 'label' | 'entityId'>

export const isOwnLabelKey = (key: string) => key === 'me' || key === 'myself'

/** A name that was only guessed from the e-mail address may well be somebody else's. */
export function ownerSpeakerNames(db: MemoryDb, store: VaultStore): OwnerNames {
  if (getMeta(db, 'self_name_guessed') === '1') return { name: null, aliases: [] }
  const self = store.entities[SELF_ID]
  return { name: store.profile?.name || self?.name || null, aliases: self?.confirmedSelfAliases ?? [] }
}

export function ownerNameKeys({ name, aliases }: OwnerNames): { full: string[]; first: string | null } {
  const first = firstWord(normalizeNameKey(name ?? ''))
  return {
    full: [name ?? '', ...aliases].map(normalizeNameKey).filter(key => key && !isOwnLabelKey(key)),
    first: first.length >= 2 ? first : null,
  }
}

export function isOwnerSpeaker(speaker: Speaker, owner: OwnerNames): boolean {
  const key = normalizeNameKey(speaker.label ?? '')
  const { full, first } = ownerNameKeys(owner)
  if (speaker.entityId === SELF_ID || isOwnLabelKey(key) || full.includes(key)) return true
  // Speaker 0 is the microphone, so there a first name is enough.
  if (speaker.id !== 0) return false
  if (!first || isGenericSpeakerLabel(speaker.label ?? '')) return true
  const called = firstWord(key)
  return called === first || (called.length >= 3 && first.startsWith(called))
}

/** The one contact of this name, if there is exactly one. */
export function onlyPersonNamed(db: MemoryDb, name: string): string | null {
  const people = findEntitiesByName(db, name, 'person').filter(({ archived }) => !archived)
  return people.length === 1 ? people[0]!.id : null
}

export function speakerEntityId(db: MemoryDb, speaker: Speaker, owner: OwnerNames): string | null {
  const linked = speaker.entityId ? getEntityRow(db, speaker.entityId) : undefined
  if (linked && !linked.archived) return linked.id
  if (isOwnerSpeaker(speaker, owner)) return SELF_ID
  const label = speaker.label ?? ''
  return /^(?:speaker *\d+)?$/.test(normalizeNameKey(label)) ? null : onlyPersonNamed(db, label)
}

/** Who is behind each speaker, and who attended: the speakers, as corrected by the user. */
export function meetingPeople(
  db: MemoryDb,
  store: VaultStore,
  meetingId: string,
  speakers: readonly Speaker[],
) {
  const owner = ownerSpeakerNames(db, store)
  const bySpeaker = new Map(speakers.map(speaker => [speaker.id, speakerEntityId(db, speaker, owner)]))
  const attendees = new Set(distinctValues(bySpeaker.values()))
  for (const { id, kind, attendedMeetingIds, notAttendedMeetingIds } of Object.values(store.entities)) {
    if (kind === 'person' && attendedMeetingIds?.includes(meetingId)) attendees.add(id)
    if (notAttendedMeetingIds?.includes(meetingId)) attendees.delete(id)
  }
  return { bySpeaker, attendees }
}
