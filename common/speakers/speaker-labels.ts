import { normalizeNameKey } from '../identity/name-key.ts'
import { SELF_ID } from '../identity/vault-store.ts'
import type { MeetingMetadata, MeetingSpeaker } from '../meeting.ts'
import type { UiLanguage } from '../text-lookup.ts'

/** The name a speaker has until somebody gives a better one. */
export function defaultSpeakerLabel(id: number): string {
  return `Speaker ${id + 1}`
}

export function speakerLabels(speakers: readonly MeetingSpeaker[]): (speakerId: number) => string {
  const labels = new Map(speakers.map(({ id, label }) => [id, label]))
  return id => labels.get(id) || defaultSpeakerLabel(id)
}

/** A label, or a text that holds some, in that language: files name people without a name in English. */
export function labelIn(language: UiLanguage, label: string): string {
  if (language !== 'ja') return label
  return label.replace(/\bSpeaker (?=\d)/g, '話者').replace(/^Me$|\bMe(?=\**:)/g, '自分')
}

/** The way back from the user's words for themselves, and for somebody who is to have no name again. */
export function storedLabel(name: string): string {
  const unspaced = name.normalize('NFKC').replace(/\s/g, '')
  if (unspaced === '自分') return 'Me'
  const number = /^(?:話者|speaker)(\d+)$/i.exec(unspaced)?.[1]
  return number ? `Speaker ${number}` : name
}

/** Speakers that the user adds by hand start here, far from those the recogniser finds. */
const FIRST_ADDED_SPEAKER = 1000

export function nextSpeakerId(roster: readonly MeetingSpeaker[]): number {
  return Math.max(FIRST_ADDED_SPEAKER - 1, ...roster.map(speaker => speaker.id)) + 1
}

/** The first "Speaker N" that nobody has, counting on from the size of the roster. */
export function nextSpeakerLabel(roster: readonly MeetingSpeaker[]): string {
  const taken = new Set(roster.map(speaker => speaker.label))
  let n = roster.length + 1
  while (taken.has(`Speaker ${n}`)) n += 1
  return `Speaker ${n}`
}

/** "Speaker 3", "Remote Speaker 3", "Guest", nothing: the label of somebody nobody has named yet. */
export function isGenericSpeakerLabel(label: string): boolean {
  const text = label.trim()
  return text === '' || /^(?:(?:[a-z.]+\s+){0,2}speaker\s*\d+|speaker|unknown|guest)$/i.test(text)
}

/** The looser test: a speaker's number anywhere makes a label no name, as in "Speaker 3 (left early)". */
export function isPlaceholderSpeakerLabel(label: string): boolean {
  const text = label.trim()
  return text === '' || /speaker\s*\d/i.test(text) || /^(?:speaker|unknown|guest)$/i.test(text)
}

/** What a meeting's metadata tells about where its sound came from. */
export type SoundSource = Pick<MeetingMetadata, 'in_person' | 'origin' | 'source' | 'imported_from_share'>

/** What the user is called, as far as that is known. */
export interface OwnNames {
  name?: string | null
  aliases?: readonly string[]
}

type Speaker = Pick<MeetingSpeaker, 'id' | 'label' | 'entityId'>

/** Whether speaker 0 is the user's own microphone. In one room and in what comes from elsewhere, 0 is anybody. */
export function hasOwnMicrophone(meeting: SoundSource): boolean {
  const { in_person, origin, source, imported_from_share } = meeting
  return !in_person && origin !== 'uploaded' && source !== 'mobile' && !imported_from_share
}

/** Whether a label says "Me", in either language. */
export function isOwnLabel(label: string | undefined): boolean {
  return ['me', 'myself', 'you', '自分', '私'].includes(normalizeNameKey(label ?? ''))
}

/** The one answer to whether a speaker is the user, which may depend on who else was there. */
export function isUserSpeaker(
  { id, label, entityId }: Speaker,
  meeting: SoundSource & { speakers?: readonly Speaker[] },
  own: OwnNames = {},
): boolean {
  const { name, aliases = [] } = own
  const key = normalizeNameKey(label ?? '')
  const ownKeys = [name ?? '', ...aliases].map(normalizeNameKey)
  if (entityId === SELF_ID || isOwnLabel(label) || (key && ownKeys.includes(key))) return true
  if (id !== 0 || !hasOwnMicrophone(meeting)) return false
  const isUnnamed = isGenericSpeakerLabel(label ?? '')
  if (entityId && !isUnnamed) return false
  const [called = '', first = ''] = [key, ownKeys[0] ?? ''].map(each => each.split(' ', 1)[0])
  // only a guess: with the user named elsewhere, a guest sat at this microphone
  if (isUnnamed || first.length < 2)
    return !meeting.speakers?.some(other => other.id !== 0 && isUserSpeaker(other, meeting, own))
  // somebody else may have sat there, but at this microphone a first name is enough
  return called === first || (called.length >= 3 && first.startsWith(called))
}

/**
 * What the user is called in a meeting. The name of their profile may be a guess from their address, so a whole name
 * that was typed at their own microphone beats it.
 */
export function ownNameIn(
  meeting: SoundSource & { speakers?: readonly Speaker[] },
  name: string | null,
): string | null {
  if (!name || !hasOwnMicrophone(meeting)) return name
  const [own, another] = (meeting.speakers ?? []).filter(each => isUserSpeaker(each, meeting, { name }))
  // with the user elsewhere too, a guest of that first name may have sat there
  const typed = own?.id === 0 && !another ? (own.label ?? '').trim() : ''
  const isWhole = /\s/.test(typed) && !isGenericSpeakerLabel(typed)
  return isWhole && typed !== name.toLowerCase() ? typed : name
}

export function isNamedSpeaker(speaker: Speaker, meeting: SoundSource, own?: OwnNames): boolean {
  return !isUserSpeaker(speaker, meeting, own) && !isGenericSpeakerLabel(speaker.label)
}

export function hasUnnamedSpeakers(roster: readonly Speaker[], meeting: SoundSource): boolean {
  const present = { ...meeting, speakers: roster }
  return roster.some(speaker => !isUserSpeaker(speaker, present) && isGenericSpeakerLabel(speaker.label))
}

/** The speakers with the user as "Me", for whoever has only the labels to go by. */
export function withUserAsMe(
  speakers: readonly MeetingSpeaker[],
  meeting: SoundSource,
  own?: OwnNames,
): MeetingSpeaker[] {
  const present = { ...meeting, speakers }
  return speakers.map(speaker =>
    isUserSpeaker(speaker, present, own) ? { ...speaker, label: 'Me' } : speaker,
  )
}

/** The names that a meeting is listed with, each once whatever its letter case; "Me" is one of them. */
export function namedParticipants(roster: readonly MeetingSpeaker[] | undefined): string[] {
  const names = new Map<string, string>()
  for (const speaker of roster ?? []) {
    const name = String(speaker.label ?? '').trim()
    const key = name.toLowerCase()
    if (!isPlaceholderSpeakerLabel(name) && !names.has(key)) names.set(key, name)
  }
  return [...names.values()]
}
