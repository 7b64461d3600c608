import { resolveEntityId } from '../identity/resolve-entity.ts'
import { SELF_ID, type VaultEntity, type VaultStore } from '../identity/vault-store.ts'
import type { MeetingSpeaker } from '../meeting.ts'
import { defaultSpeakerLabel, isPlaceholderSpeakerLabel } from './speaker-labels.ts'

export interface SpeakerPlanInput {
  speakers: ReadonlyArray<{ id: number; label?: string; entityId?: string }>
  store: VaultStore
  /** What the user is called, from the profile. */
  profileName?: string | null
  /** Set for the speakers of a meeting that another user shared: "me" is then that user. */
  foreignShare?: { ownerName: string | null }
}

/** What a speaker's name means for the user's contacts. */
export type SpeakerResolution = { speakerId: number; label: string } & (
  | { action: 'self' | 'link'; entityId: string }
  | { action: 'create'; createName: string }
  | { action: 'skip'; displayLabel?: string }
  | { action: 'ambiguous'; candidateIds: string[] }
)

/** Decides for each speaker whether it is the user, a known person, a new one, nobody in particular, or one of
 * several people of that name. Changes nothing. */
export function planSpeakerResolution(input: SpeakerPlanInput): SpeakerResolution[] {
  return input.speakers.map(({ id, label = '', entityId }) => {
    if (!input.foreignShare) return planSpeaker(input, id, label, entityId)
    // Links of a shared meeting point into the other user's contacts.
    if (entityId !== SELF_ID && !isSelfWord(label)) return planSpeaker(input, id, label)
    const owner = input.foreignShare.ownerName?.trim() ?? ''
    if (owner === '' || isSelfWord(owner)) {
      return { speakerId: id, label, action: 'skip', displayLabel: defaultSpeakerLabel(id) }
    }
    return planSpeaker(input, id, owner)
  })
}

function planSpeaker(
  { store, profileName }: SpeakerPlanInput,
  speakerId: number,
  label: string,
  entityId?: string,
): SpeakerResolution {
  const speaker = { speakerId, label }
  if (entityId) {
    const linked = entityId === SELF_ID ? SELF_ID : resolveEntityId(store, entityId, 'person')
    if (linked) return { ...speaker, action: linked === SELF_ID ? 'self' : 'link', entityId: linked }
  }
  const name = lowerTrim(label)
  if (isSelfWord(label) || (name !== '' && name === lowerTrim(profileName ?? ''))) {
    return { ...speaker, action: 'self', entityId: SELF_ID }
  }
  if (isPlaceholderSpeakerLabel(label)) return { ...speaker, action: 'skip' }
  const people = findVaultPeopleByName(store, label)
  if (people.length > 1) {
    return { ...speaker, action: 'ambiguous', candidateIds: people.map(person => person.id) }
  }
  if (people[0]) return { ...speaker, action: 'link', entityId: people[0].id }
  return { ...speaker, action: 'create', createName: label.trim() }
}

/** The speakers under the names that the plan found; `names` holds those of linked people by speaker id. */
export function applySpeakerPlan<Speaker extends MeetingSpeaker>(
  speakers: readonly Speaker[],
  plan: readonly SpeakerResolution[],
  names: ReadonlyMap<number, string> = new Map(),
): Speaker[] {
  const planned = new Map(plan.map(entry => [entry.speakerId, entry]))
  return speakers.map(speaker => {
    const entry = planned.get(speaker.id)
    return entry ? { ...speaker, label: plannedLabel(entry, names) ?? speaker.label } : speaker
  })
}

function plannedLabel(entry: SpeakerResolution, names: ReadonlyMap<number, string>): string | undefined {
  if (entry.action === 'self') return 'Me'
  if (entry.action === 'skip') return entry.displayLabel
  return names.get(entry.speakerId) ?? (entry.action === 'create' ? entry.createName : entry.label)
}

/** Stricter than the name key: "José" typed for a speaker is not "Jose". */
function findVaultPeopleByName(store: VaultStore, name: string): VaultEntity[] {
  return Object.values(store.entities).filter(
    person =>
      person.kind === 'person' &&
      [person.name, ...person.aliases].some(known => lowerTrim(known) === lowerTrim(name)),
  )
}

function isSelfWord(label: string): boolean {
  return ['me', 'myself'].includes(lowerTrim(label))
}

function lowerTrim(text: string): string {
  return text.trim().toLowerCase()
}
