/*
 * Decides which known person each speaker of a meeting is and stores those links. Speakers who are
 * the user get the user's own id, and the others are resolved by linked id, stored link or name.
 * Names that nobody bears are first saved as contacts, so the roster built afterwards can find
 * them.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MeetingMetadata, MeetingSpeaker } from '../../../common/meeting.ts'
import { isPlaceholderId } from '../../../common/memory/keys.ts'
import { isGenericSpeakerLabel, isUserSpeaker } from '../../../common/speakers/speaker-labels.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { speakerLabelOf } from '../indexing/segments.ts'
import { isUnlinked, ownerSpeakerNames, speakerNamed } from '../indexing/speakers.ts'
import { findEntitiesByName, getEntityRow } from '../rows/entities.ts'
import { relinkMeetingSpeakers, storedSpeakerEntities } from '../rows/relink-speakers.ts'
import { nameTombstone } from '../rows/tombstones.ts'
import { peopleCalled } from '../search/names/short-names.ts'
import type { SpeakerRosterEntry } from './apply/run.ts'

/** Who each speaker is. A named speaker whom nobody knows becomes a contact, unless the user removed that name. */
export async function rosterFor(
  ctx: MemoryContext,
  meetingId: string,
  metadata: MeetingMetadata,
): Promise<SpeakerRosterEntry[]> {
  const { db } = ctx
  const { speakers } = metadata
  const owner = ownerSpeakerNames(db, ctx.identity.store)
  // A linked id counts only while its entity still has a row; otherwise the speaker is treated as
  // unlinked.
  const named = ({ entityId }: MeetingSpeaker) => (entityId && getEntityRow(db, entityId) ? entityId : null)
  const others = speakers.filter(speaker => !isUserSpeaker(speaker, metadata, owner))
  const present = new Set(
    others.map(speaker => named(speaker) ?? speakerNamed(db, meetingId, speaker.label ?? '')),
  )
  const strangers = newNames(
    db,
    others.filter(speaker => !named(speaker)),
    present,
  )
  // This must finish before the roster is built, because the name lookup below is what gives a new
  // contact's id to its speaker.
  if (strangers.length > 0) {
    await ctx.identity.applyOps(
      strangers.map(name => ({ op: 'upsertEntity', kind: 'person', name, meetingId })),
      'meeting',
    )
  }

  const indexed = storedSpeakerEntities(db, meetingId)
  const roster = speakers.map(speaker => {
    const stored = indexed.get(speaker.id)
    // For others the linked id comes first, then the stored link, then the name. A stored link to
    // the user is ignored here, or a speaker no longer taken for the user would stay one.
    const entityId = others.includes(speaker)
      ? (named(speaker) ??
        (stored === SELF_ID ? null : stored) ??
        speakerNamed(db, meetingId, speaker.label ?? ''))
      : SELF_ID
    return { speakerId: speaker.id, label: speakerLabelOf(speaker), entityId, self: entityId === SELF_ID }
  })
  // The roster keeps placeholder ids and pairs that were unlinked, but no link is written for
  // them.
  const links = roster.flatMap(({ speakerId, entityId }) =>
    entityId && !isPlaceholderId(entityId) && !isUnlinked(ctx.identity.store, entityId, meetingId)
      ? { speakerId, entityId }
      : [],
  )
  relinkMeetingSpeakers(db, meetingId, links)
  return roster
}

/** "Anna" is nobody new where several absent ones are called that: the user is asked which. */
function newNames(db: MemoryDb, speakers: MeetingSpeaker[], present: ReadonlySet<string | null>): string[] {
  const labels = speakers
    .map(({ label }) => label?.trim() ?? '')
    .filter(label => !isGenericSpeakerLabel(label))
  // Spellings with the same key give one contact, named by the first. One absent namesake does not
  // prevent a new contact, but two do.
  return [...Map.groupBy(labels, normalizeNameKey).values()]
    .map(spellings => spellings[0]!)
    .filter(
      name =>
        findEntitiesByName(db, name, 'person').length === 0 &&
        peopleCalled(db, name, { isSpeaker: true }).filter(({ id }) => !present.has(id)).length < 2 &&
        !nameTombstone(db, name),
    )
}
