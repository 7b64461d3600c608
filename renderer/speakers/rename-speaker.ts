/*
 * Gives the speakers of a meeting their names and finds out from the vault who they are. Renaming
 * plans the whole room again, while linking sets one speaker to a known entity and leaves the
 * others alone. Both return new speakers together with the matching participants, and the caller
 * has to store the two at once so that they agree.
 */
import { entityById } from '../../common/identity/resolve-entity.ts'
import { SELF_ID, type VaultStore } from '../../common/identity/vault-store.ts'
import type { MeetingSpeaker } from '../../common/meeting.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { applySpeakerPlan, planSpeakerResolution } from '../../common/speakers/speaker-plan.ts'
import type { ResolvedParticipant } from '../store/meeting-store.ts'

export interface NamedSpeakers {
  speakers: MeetingSpeaker[]
  resolvedParticipants: ReadonlyMap<number, ResolvedParticipant>
}

/**
 * A new name tells something about everybody in the room, so all are looked up again. Links that the user made
 * stay, but for the speaker who is somebody else now. Returns null when the name changes nothing.
 */
export function renameSpeaker(
  speakers: readonly MeetingSpeaker[],
  speakerId: number,
  name: string,
  store: VaultStore,
): NamedSpeakers | null {
  const label = name.trim()
  const current = speakers.find(({ id }) => id === speakerId)
  if (!label || !current || current.label === label) return null

  // The old link goes with the old label, because it belonged to the person the speaker was taken
  // for. The others keep theirs.
  const renamed = speakers.map(speaker => {
    if (speaker.id !== speakerId) return speaker
    const { entityId: _somebodyElse, ...unlinked } = speaker
    return { ...unlinked, label }
  })
  const plan = planSpeakerResolution({
    speakers: renamed.map(({ id, label }) => ({ id, label })),
    store,
    profileName: store.profile?.name ?? null,
  })
  // A typed alias ends as the person's full name: " Danny " is trimmed, planned as a link to
  // person:dan and shown as "Dan Oduya". A planned link whose entity is not found gets no name
  // here.
  const names = new Map<number, string>()
  for (const entry of plan) {
    const person = entry.action === 'link' && entityById(store, entry.entityId)
    if (person) names.set(entry.speakerId, person.name)
  }
  const named = applySpeakerPlan(renamed, plan, names)
  const planned = new Map(plan.map(entry => [entry.speakerId, entry]))
  const resolvedParticipants = new Map(
    named.map(({ id, label, entityId }): [number, ResolvedParticipant] => {
      // A link on the speaker itself goes before the plan. One that only the plan found is
      // recorded in this map, not on the speaker, so the next renaming decides it afresh.
      if (entityId) return [id, linkedParticipant(label, entityId)]
      const entry = planned.get(id)
      const linked = entry?.action === 'link' ? entry.entityId : null
      return [id, { label, entityId: linked, action: entry?.action ?? 'skip' }]
    }),
  )
  return { speakers: named, resolvedParticipants }
}

/** The user said which person this speaker is. */
export function linkSpeaker(
  { speakers, resolvedParticipants }: NamedSpeakers,
  speakerId: number,
  entityId: string,
  name: string,
): NamedSpeakers {
  // A blank name falls back to the numbered label, such as "Speaker 2" for id 1.
  const label = name.trim() || defaultSpeakerLabel(speakerId)
  return {
    speakers: speakers.map(speaker => (speaker.id === speakerId ? { ...speaker, label, entityId } : speaker)),
    resolvedParticipants: new Map(resolvedParticipants).set(speakerId, linkedParticipant(label, entityId)),
  }
}

function linkedParticipant(label: string, entityId: string): ResolvedParticipant {
  return { label, entityId, action: entityId === SELF_ID ? 'self' : 'link' }
}
