import { normalizeNameKey, textKey, withoutHonorific } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { PersonCandidate } from '../../../../common/memory/search.ts'
import { isGenericSpeakerLabel, storedLabel } from '../../../../common/speakers/speaker-labels.ts'
import type { EntityRow } from '../../db/row-types.ts'
import { chosenNamesake } from '../../rows/chosen-namesake.ts'
import {
  findEntitiesByName,
  getEntityRow,
  organisationCalled,
  withoutNamesakeProjects,
} from '../../rows/entities.ts'
import { metBefore } from '../../rows/meetings.ts'
import { containsName } from '../../rules/name-in-text.ts'
import { wordSet } from '../../rules/phrase-list.ts'
import { type CandidateEvidence, scoreCandidates } from '../../search/names/candidates.ts'
import { candidateEvidence, roleDisambiguator } from '../../search/names/role-line.ts'
import { peopleCalled, withoutTitle } from '../../search/names/short-names.ts'
import type { VerifiedQuote } from '../reply/parse-reply.ts'
import type { ApplyContext } from './run.ts'

/** Whom a written name means: an entity, or a placeholder that stands for it until the user decides. */
export interface MentionResolution {
  id: string
  placeholder: boolean
  /** The name as it was written, and whom it may mean, most likely first: for an "ambiguous:" id or a speaker. */
  ambiguous: { name: string; candidates: PersonCandidate[] } | null
  /** The name to propose as a new entity. */
  unknownName: string | null
}

type ExpectedKind = 'person' | 'org' | undefined

const selfWords = new Set(['self', 'me', 'myself', 'i', 'the user', 'user', '私', '自分', 'わたし'])
const pronounWords = wordSet('he she they him her them 彼 彼女')
const SPEAKER_NUMBER = /^speaker\s*(\d+)$/i

const known = (id: string): MentionResolution => ({
  id,
  placeholder: false,
  ambiguous: null,
  unknownName: null,
})

/** Null for a blank name. `said`: the lines in which people speak of themselves. */
export function resolveMention(
  run: ApplyContext,
  written: string | null,
  expected?: ExpectedKind,
  said: readonly VerifiedQuote[] = [],
): MentionResolution | null {
  // prompts tell the ids of contacts, so a reply may use one; a merge may have ended it since
  const [, called, id] = /^(.*?)\s*\(?((?:person|org|project|tool):[^\s()]+)\)?$/.exec(written ?? '') ?? []
  if (id && getEntityRow(run.db, id)) return known(id)
  const name = storedLabel(called || written?.trim() || '')
  if (!name) return null
  const key = normalizeNameKey(name)
  if (selfWords.has(key) || (run.selfName && key === normalizeNameKey(run.selfName))) return known(SELF_ID)
  if (run.noteEntityId && pronounWords.has(key)) return known(run.noteEntityId)
  const isPerson = expected === 'person' || withoutTitle(name) !== name
  const isThing = !isPerson && run.things.has(key)
  const namesakes = withoutNamesakeProjects(
    findEntitiesByName(run.db, name).filter(
      ({ id, kind, archived }) =>
        !archived && id !== SELF_ID && kindAccepts(expected, kind) && !(isThing && kind === 'person'),
    ),
  )
  const isListedOrg = run.kinds.get(key) === 'org'
  const organisation = isPerson ? undefined : organisationCalled(run.db, name, isListedOrg)
  const people = isThing
    ? []
    : peopleCalled(run.db, name, { attendees: run.attendees, mayBeOrg: expected === 'org' })
  // many companies are called by the name of a family
  const isOrg = expected === 'org' || isListedOrg
  const isCompany = organisation && (isOrg || people.length === 0)
  return (
    fromRoster(run, key, said, isThing) ??
    oneOf(run, name, namesakes, true) ??
    (isCompany ? known(organisation.id) : null) ??
    oneOf(run, name, people, false) ?? {
      id: `name:${name}`,
      placeholder: true,
      ambiguous: null,
      unknownName: name,
    }
  )
}

export const realId = (mention: MentionResolution | null) =>
  mention && !mention.placeholder ? mention.id : null

/** A name or an ambiguity: placeholders that, unlike a speaker, aren't one certain person. */
export const isUnsettledId = (id: string) => /^(?:name|ambiguous):/.test(id)

export function projectIdByName({ db }: ApplyContext, name: string | null): string | null {
  return (name && findEntitiesByName(db, name, 'project').find(({ archived }) => !archived)?.id) || null
}

function kindAccepts(expected: ExpectedKind, kind: string): boolean {
  return expected !== 'org' || kind === 'org' || kind === 'project'
}

function fromRoster(
  run: ApplyContext,
  key: string,
  said: readonly VerifiedQuote[],
  isThing: boolean,
): MentionResolution | null {
  const { meeting } = run
  const number = Number(SPEAKER_NUMBER.exec(key)?.[1])
  const roster = meeting?.roster ?? []
  const called = roster.filter(({ label }) => normalizeNameKey(label) === key)
  // nobody says their own name when they speak of themselves
  const ownLines = said.filter(({ quote }) => !isThing || !containsName(textKey(quote), key))
  const speaking = called.filter(({ speakerId }) => ownLines.some(line => line.speakerId === speakerId))
  const meant = speaking.length > 0 || isThing ? speaking : called
  // two people of one name
  if (new Set(meant.map(({ entityId }) => entityId)).size > 1) return null
  // The label comes first: by number alone, "Speaker 2" also fits the speaker labelled "Speaker 3".
  const entry =
    meant[0] ??
    roster.find(
      ({ label, speakerId }) =>
        SPEAKER_NUMBER.test(label.trim()) && [speakerId, speakerId + 1].includes(number),
    )
  if (!meeting || !entry) return null
  if (entry.self) return known(SELF_ID)
  if (entry.entityId) return known(entry.entityId)
  const speaker = { id: `speaker:${meeting.id}:${entry.speakerId}`, placeholder: true }
  if (isGenericSpeakerLabel(entry.label) || entry.label.trim().length < 2)
    return { ...speaker, ambiguous: null, unknownName: null }
  const others = new Set(roster.map(({ entityId }) => entityId))
  const exact = findEntitiesByName(run.db, entry.label, 'person').filter(({ archived }) => !archived)
  const namesakes = (
    exact.length > 0 ? exact : peopleCalled(run.db, entry.label, { isSpeaker: true })
  ).filter(({ id }) => !others.has(id))
  const chosen = namesakes.length > 1 ? oneOf(run, entry.label, namesakes, true) : null
  if (chosen && !chosen.placeholder) return chosen
  const ambiguous = chosen?.ambiguous ?? null
  return { ...speaker, ambiguous, unknownName: ambiguous ? null : entry.label }
}

/** The only one, or the only one who attends; else the question of who is meant. */
function oneOf(
  run: ApplyContext,
  name: string,
  entities: EntityRow[],
  exact: boolean,
): MentionResolution | null {
  const ids = entities.map(({ id }) => id)
  const attending = ids.filter(id => run.attendees.has(id))
  const [first, another] = attending.length === 1 ? attending : ids
  if (!first) return null
  if (!another) return known(first)
  const key = normalizeNameKey(name)
  const chosen = chosenNamesake(run.db, run.meeting?.id ?? run.noteId, key, ids)
  if (chosen) return known(chosen)
  const candidates = scoreCandidates(candidateFacts(run, ids, exact))
  return {
    id: `ambiguous:${key}`,
    placeholder: true,
    ambiguous: { name: properName(name, candidates), candidates },
    unknownName: null,
  }
}

/** A transcript may hold a name in lower case, and somebody new would be called that. */
function properName(written: string, candidates: readonly PersonCandidate[]): string {
  const known = candidates.find(({ name }) => normalizeNameKey(name) === normalizeNameKey(written))
  if (known) return known.name
  const name = withoutHonorific(written)
  return /\p{Lu}/u.test(name) ? name : name.replace(/(?<!\p{L})\p{Ll}/gu, letter => letter.toUpperCase())
}

function candidateFacts(
  { db, names, attendees }: ApplyContext,
  ids: string[],
  exact: boolean,
): CandidateEvidence[] {
  return ids.map(id =>
    candidateEvidence(db, names, id, {
      exact,
      attendee: attendees.has(id),
      coAttendeeOverlap: metBefore(db, id, attendees),
      disambiguator: roleDisambiguator(db, id, names),
    }),
  )
}
