import { normalizeNameKey } from '../identity/name-key.ts'
import type { MeetingData, MeetingMetadata, MeetingSpeaker, StoredLine } from '../meeting.ts'
import type { TimeSpan, Transcription } from './diarization.ts'
import {
  defaultSpeakerLabel,
  hasOwnMicrophone,
  isGenericSpeakerLabel,
  isOwnLabel,
  isUserSpeaker,
} from './speaker-labels.ts'

/** From this similarity on, two voices are one person's. */
const SAME_VOICE = 0.75
/** What was said while the connection was lost may be heard by the old and the new one. */
const RECONNECT_SEC = 2

type Line = Pick<StoredLine, 'speaker_id' | 'start' | 'end' | 'speakerEdited'>
type Lines = readonly Line[]

/**
 * Makes the speakers of a new separation those that the meeting had: whoever talks when somebody did before keeps
 * their id, name and contact. A name that the separation found itself holds, but never for the user, who stays
 * speaker 0 in a call.
 */
export function carrySpeakersOver(
  { metadata, utterances }: Pick<MeetingData, 'metadata' | 'utterances'>,
  found: Transcription,
): Transcription & { uncertain: boolean } {
  const before = joinRenumbered(utterances, found.utterances, metadata)
  const isUser = (speaker: MeetingSpeaker) => isUserSpeaker(speaker, metadata)
  const earlier = earlierSpeakers(metadata.speakers ?? [], before, found, isUser)
  const kept = new Set(earlier.values())
  const lost = (metadata.speakers ?? []).filter(speaker => !kept.has(speaker))
  const isCall = hasOwnMicrophone(metadata)
  // the user may only have listened, and nobody else may become speaker 0
  const silent = isCall ? lost.filter(({ id }) => id === 0).filter(isUser) : []
  const speakers = [...silent]
  const carried = new Map<number, MeetingSpeaker>()
  const carry = (speaker: MeetingSpeaker, as: MeetingSpeaker) => {
    const { embedding } = speaker
    speakers.push({ ...as, ...(embedding && { embedding }) })
    carried.set(speaker.id, as)
  }
  for (const [speaker, old] of earlier) {
    const isNewlyNamed = isNamed(speaker) && !isNamed(old) && !isUser(old)
    carry(speaker, isNewlyNamed ? { id: old.id, label: speaker.label } : old)
  }
  for (const speaker of found.speakers.filter(each => !earlier.has(each))) {
    let id = isCall ? 1 : 0
    while (speakers.some(other => other.id === id || other.label === defaultSpeakerLabel(id))) id += 1
    carry(speaker, { ...speaker, id, label: isNamed(speaker) ? speaker.label : defaultSpeakerLabel(id) })
  }
  const spoke = new Set(before.map(line => line.speaker_id))
  return {
    utterances: found.utterances.map(line => withSpeakerId(line, carried.get(line.speaker_id)?.id)),
    speakers: speakers.sort((a, b) => a.id - b.id),
    uncertain: lost.some(old => spoke.has(old.id) && (isNamed(old) || isUser(old))),
  }
}

const isNamed = ({ label }: MeetingSpeaker) => !isGenericSpeakerLabel(label) && !isOwnLabel(label)

/** Who each new speaker was before, as far as that can be told. */
function earlierSpeakers(
  speakers: readonly MeetingSpeaker[],
  before: Lines,
  found: Transcription,
  isUser: (speaker: MeetingSpeaker) => boolean,
): Map<MeetingSpeaker, MeetingSpeaker> {
  const shared = sharedSeconds(before, found.utterances)
  const voices = mapSpeakerContinuity(speakers, found.speakers)
  const sounding = (old: MeetingSpeaker) =>
    found.speakers.filter((_, i) => isNamed(old) && voices[i]?.label === old.label)
  const talkingWith = (old: MeetingSpeaker) => {
    const voices = voicesOf(shared, old.id)
    const theirs =
      isNamed(old) && !isUser(old) ? voices.slice(0, 1) : voices.filter(({ isMostly }) => isMostly)
    return theirs.flatMap(({ id }) => found.speakers.find(speaker => speaker.id === id) ?? [])
  }
  const likely = (old: MeetingSpeaker) => (shared.size > 0 ? talkingWith(old) : sounding(old))
  const called = ({ label }: MeetingSpeaker) =>
    found.speakers.filter(speaker => normalizeNameKey(speaker.label) === normalizeNameKey(label))

  const earlier = new Map<MeetingSpeaker, MeetingSpeaker>()
  const match = (old: MeetingSpeaker, candidates: MeetingSpeaker[]) => {
    const closest = candidates.find(speaker => !earlier.has(speaker))
    if (closest) earlier.set(closest, old)
    return closest !== undefined
  }
  const others = speakers.filter(old => !(isUser(old) && match(old, likely(old))))
  const unplaced = others.filter(old => !(isNamed(old) && match(old, called(old))))
  const secondsOf = (old: MeetingSpeaker) => (isNamed(old) && voicesOf(shared, old.id)[0]?.seconds) || 0
  // of two names in one voice, the one that talked more stays; what nobody named gives way to a name
  for (const old of unplaced.filter(each => !isUser(each)).sort((a, b) => secondsOf(b) - secondsOf(a))) {
    match(
      old,
      likely(old).filter(speaker => !(isNamed(old) && isNamed(speaker))),
    )
  }
  return earlier
}

function withSpeakerId(line: StoredLine, id = line.speaker_id): StoredLine {
  const words = line.words?.map(word => ({ ...word, speaker: id }))
  return { ...line, speaker_id: id, ...(words && { words }) }
}

/** For how long each speaker of one separation talks while each of another does; empty when no lines coincide. */
export function sharedSeconds(before: Lines, after: Lines): Map<number, Map<number, number>> {
  const shared = new Map<number, Map<number, number>>()
  const earlier = before.toSorted((a, b) => a.start - b.start)
  let first = 0
  for (const line of after.toSorted((a, b) => a.start - b.start)) {
    while (first < earlier.length && earlier[first]!.end <= line.start) first += 1
    for (let i = first; i < earlier.length && earlier[i]!.start < line.end; i += 1) {
      const { speaker_id, start, end } = earlier[i]!
      const seconds = Math.min(end, line.end) - Math.max(start, line.start)
      if (!(seconds > 0)) continue
      const withOld = shared.get(line.speaker_id) ?? new Map<number, number>()
      shared.set(line.speaker_id, withOld.set(speaker_id, (withOld.get(speaker_id) ?? 0) + seconds))
    }
  }
  return shared
}

/**
 * Live text numbers its speakers anew when it reconnects. This gives one number to speakers who are one voice in the new
 * lines, and of whom each begins when the one before has ended. Nobody joins the user, and no name another name.
 */
export function joinRenumbered<Each extends Line>(
  before: readonly Each[],
  after: Lines,
  meeting: Partial<MeetingMetadata>,
): Each[] {
  const shared = sharedSeconds(before, after)
  // what the user moved to somebody doesn't tell when they were heard
  const spoken = Map.groupBy(
    before.filter(line => !line.speakerEdited),
    line => line.speaker_id,
  )
  const heard = [...spoken].flatMap(([id, lines]): Person[] => {
    const speaker = meeting.speakers?.find(each => each.id === id) ?? { id, label: '' }
    const [home] = voicesOf(shared, id)
    if (!home || isUserSpeaker(speaker, meeting)) return []
    const [starts, ends] = [lines.map(({ start }) => start), lines.map(({ end }) => end)]
    const span = { start: Math.min(...starts), end: Math.max(...ends) }
    const named = isNamed(speaker) ? speaker : undefined
    return [{ ids: [id], spans: [span], voice: home.id, seconds: home.seconds, named }]
  })
  const people = joinInTurn(heard)
  const numbers = new Map(
    people.flatMap(({ ids, named }) => ids.map(id => [id, named?.id ?? Math.min(...ids)])),
  )
  return before.map(line => ({ ...line, speaker_id: numbers.get(line.speaker_id) ?? line.speaker_id }))
}

/** Somebody under all their numbers, and for how long they are heard in the new voice. */
interface Person {
  ids: number[]
  spans: TimeSpan[]
  voice: number
  seconds: number
  named: MeetingSpeaker | undefined
}

/** Whoever was heard most takes in the others of the same voice who never spoke in the same part of the meeting. */
function joinInTurn(people: Person[]): Person[] {
  const joined: Person[] = []
  for (const each of people.toSorted((a, b) => b.seconds - a.seconds)) {
    const person = joined.find(
      ({ voice, named, spans }) =>
        voice === each.voice &&
        (!named || !each.named || named.label === each.named.label) &&
        spans.every(span => each.spans.every(other => !overlap(span, other))),
    )
    if (!person) joined.push(each)
    else {
      person.ids.push(...each.ids)
      person.spans.push(...each.spans)
      person.named ??= each.named
    }
  }
  return joined
}

function overlap(a: TimeSpan, b: TimeSpan): boolean {
  return Math.min(a.end, b.end) - Math.max(a.start, b.start) > RECONNECT_SEC
}

/** The new speakers who talk when that old one did, the one with the most time first. */
function voicesOf(
  shared: ReturnType<typeof sharedSeconds>,
  oldId: number,
): Array<{ id: number; seconds: number; isMostly: boolean }> {
  const voices = [...shared].map(([id, withOld]) => {
    const seconds = withOld.get(oldId) ?? 0
    const all = [...withOld.values()].reduce((a, b) => a + b, 0)
    return { id, seconds, isMostly: seconds > all / 2 }
  })
  return voices.filter(({ seconds }) => seconds > 0).sort((a, b) => b.seconds - a.seconds)
}

/**
 * Carries names over to the speakers of a new separation by their voices. Each new speaker gets one name at most, the
 * closest voices first. Where there are no voices to compare, the ids decide.
 */
export function mapSpeakerContinuity(
  before: readonly MeetingSpeaker[],
  found: readonly MeetingSpeaker[],
): MeetingSpeaker[] {
  const named = before.filter(({ id, label }) => !isDefaultLabelOf(label, id))
  const pairs = named
    .filter(hasVoice)
    .flatMap(old =>
      found.filter(hasVoice).map(speaker => ({
        old,
        speaker,
        similarity: cosineSimilarity(old.embedding, speaker.embedding),
      })),
    )
    .sort((a, b) => b.similarity - a.similarity)
  if (pairs.length === 0) {
    const labels = new Map(named.map(({ id, label }) => [id, label]))
    return found.map(speaker => ({ ...speaker, label: labels.get(speaker.id) ?? speaker.label }))
  }
  const placed = new Set<MeetingSpeaker>()
  const carried = new Map<MeetingSpeaker, string>()
  for (const { old, speaker, similarity } of pairs) {
    if (similarity < SAME_VOICE || placed.has(old) || carried.has(speaker)) continue
    placed.add(old)
    carried.set(speaker, old.label)
  }
  return found.map(speaker => ({ ...speaker, label: carried.get(speaker) ?? speaker.label }))
}

/** Recognisers have numbered their speakers from 0 and from 1. "Me" is nobody's name here either. */
export function isDefaultLabelOf(label: string, id: number): boolean {
  return ['', 'Me', `Speaker ${id}`, `Speaker ${id + 1}`].includes(label.trim())
}

/** From -1 to 1; 0 where there is nothing to compare. */
export function cosineSimilarity(a: readonly number[] | undefined, b: readonly number[] | undefined): number {
  if (!a?.length || a.length !== b?.length) return 0
  const dot = (x: readonly number[], y: readonly number[]) =>
    x.reduce((sum, v, i) => sum + v * (y[i] ?? 0), 0)
  const norms = Math.sqrt(dot(a, a)) * Math.sqrt(dot(b, b))
  return norms === 0 ? 0 : dot(a, b) / norms
}

function hasVoice({ embedding }: MeetingSpeaker): boolean {
  return Boolean(embedding?.length)
}
