/** Which of several people of one name a question is about. */

import type { ChatMessage } from '../../../common/meeting.ts'
import type {
  PersonCandidate,
  QueryEntity,
  SearchRequest,
  SearchResult,
} from '../../../common/memory/search.ts'
import { parseTimePhrase } from '../../../common/questions/time-phrases.ts'
import { IN_WORD } from '../../../common/scripts.ts'
import { distinctValues, escapeRegExp } from '../../../common/values.ts'
import { lastTurns } from '../../identity/home-chat/conversation.ts'
import type { ReadContext } from '../context/context.ts'
import { nowIso } from '../db/times.ts'
import { resolveQueryEntities } from '../search/names/query-entities.ts'
import { contentTerms, dropGenericVerbs } from '../search/question/terms.ts'

/**
 * A "linked" scope comes from name resolution that already settled on one candidate; a "relevance"
 * scope comes from trial searches in scopeByRelevance. Wherever the code has null instead, the
 * name stays ambiguous or nobody was in question.
 */
export interface AnswerScope {
  /** As the question wrote it. */
  name: string
  person: PersonCandidate
  /** "linked": the conversation is about this person. "relevance": the meetings on the topic involve them. */
  reason: 'linked' | 'relevance'
  /**
   * For "linked" these are the candidates that resolution set aside; for "relevance" the losing
   * trial people, at most two, those with more hits first.
   */
  others: PersonCandidate[]
}

/**
 * A floor for thin evidence: one hit against none would pass the lead factor, but stays undecided
 * because 1 is below 2.
 */
const RELEVANCE_MIN_HITS = 2
const RELEVANCE_LEAD_FACTOR = 2

export const isPerson = (id: string) => id.startsWith('person:')

/** The people whom the last turns name without doubt. */
export function recentPersonIds({ db, names }: ReadContext, messages: readonly ChatMessage[]): string[] {
  // Joined into one text so that names from all six turns are resolved in a single call. Ambiguous
  // names drop out below, since a doubtful person would steer the next search.
  const text = lastTurns(messages, 6)
    .map(({ content }) => content)
    .join('\n')
  if (!text) return []
  return resolveQueryEntities(db, text, names)
    .filter(({ status }) => status === 'unique')
    .flatMap(({ ids }) => ids)
    .filter(isPerson)
}

/**
 * Both conditions matter: somebody was set aside, and exactly one candidate is left to be the
 * person. An empty setAside counts as none.
 */
function linkedScope(entities: readonly QueryEntity[]): AnswerScope | null {
  const entity = entities.find(({ setAside, candidates }) => setAside?.length && candidates.length === 1)
  return entity
    ? { name: entity.name, person: entity.candidates[0]!, reason: 'linked', others: entity.setAside! }
    : null
}

/** Searches again for each person whom an ambiguous name may mean, and keeps the one who clearly leads. */
export async function scopeByRelevance(
  search: (request: SearchRequest) => Promise<SearchResult>,
  request: SearchRequest,
  first: SearchResult,
  question: string,
): Promise<{ result: SearchResult; scope: AnswerScope | null }> {
  const unchanged = { result: first, scope: linkedScope(first.queryEntities) }
  // A name that might also mean something other than a person is left alone, as the trials and the
  // notes speak of people.
  const entity = first.queryEntities.find(
    ({ status, candidates }) =>
      status === 'ambiguous' &&
      candidates.length >= 2 &&
      candidates.every(({ entityId }) => isPerson(entityId)),
  )
  // Checked before any trial because each one costs a full search. Without a topic the hit counts
  // would say who appears more often, not who is meant.
  if (unchanged.scope || !entity || !hasTopic(question, first.queryEntities)) return unchanged

  // The rival candidates are taken out of the preferred ids, so that each trial favours one
  // namesake and the counts can be compared. Other people from the conversation stay preferred in
  // every trial.
  const otherPeople = (request.preferEntityIds ?? []).filter(
    id => !entity.candidates.some(({ entityId }) => entityId === id),
  )
  const trials: Array<{ person: PersonCandidate; result: SearchResult; hits: number }> = []
  // The trials run one after another. A fourth candidate is neither searched for nor listed among
  // the others.
  for (const person of entity.candidates.slice(0, 3)) {
    const result = await search({ ...request, preferEntityIds: [person.entityId, ...otherPeople] })
    trials.push({ person, result, hits: result.status === 'found' ? result.evidenceHits : 0 })
  }
  const [best, ...rest] = trials.sort((a, b) => b.hits - a.hits)
  // Hits of 4 and 2 give max(2, 2 * 2) = 4, so the first person is chosen; 3 and 2 also need 4 and
  // leave the result unchanged. The entity has at least two candidates, hence rest[0] exists.
  if (!best || best.hits < Math.max(RELEVANCE_MIN_HITS, RELEVANCE_LEAD_FACTOR * rest[0]!.hits))
    return unchanged
  return {
    result: best.result,
    scope: {
      name: entity.name,
      person: best.person,
      reason: 'relevance',
      others: rest.map(({ person }) => person),
    },
  }
}

export function scopeNote({ name, person, reason }: AnswerScope): string {
  const who =
    reason === 'linked'
      ? 'the person this conversation is about'
      : 'the person the meetings about this question involve'
  return `"${name}" in the question is ${person.name}${person.disambiguator ? ` (${person.disambiguator})` : ''}, ${who}. Answer about that person only, and use the full name in your first sentence so that the user sees who is meant. Never add a section, a line or a comparison about anyone else with this name: the application offers that as a separate question.`
}

export function ambiguityNote({ name, candidates }: QueryEntity): string {
  const people = candidates.map(person => distinctValues([person.name, person.disambiguator]).join(', '))
  return `"${name}" matches ${people.length} people: ${people.join('; ')}. Answer for each one, clearly labelled, or ask which one is meant. Never merge them.`
}

/** The same question about somebody else of that name. */
export function swapQuestionName(question: string, name: string, otherName: string): string {
  // The name must stand as a word of its own, so "Kim" is not found within "Kimberly". The first
  // such place is the one replaced.
  const found = new RegExp(`(?<!${IN_WORD})${escapeRegExp(name)}(?!${IN_WORD})`, 'iu').exec(question)
  // Where the other name already stands there, replacing "Kim" in "Kim Ito" would give "Kim Ito
  // Ito". The question comes back unchanged, which also tells a caller that there is nothing to
  // offer.
  if (!found || question.slice(found.index).toLowerCase().startsWith(otherName.toLowerCase())) return question
  return question.slice(0, found.index) + otherName + question.slice(found.index + found[0].length)
}

/** "Who is Anna?" has nothing by which to tell two Annas apart. */
function hasTopic(question: string, entities: readonly QueryEntity[]): boolean {
  // Names and the time phrase are taken out before counting: "What did Kim say about pricing?"
  // still has "pricing", while "Who is Kim?" has nothing left.
  const names = entities.flatMap(({ name, candidates }) => [name, ...candidates.map(person => person.name)])
  const timeWords = distinctValues([parseTimePhrase(question, nowIso()).matched])
  return dropGenericVerbs(contentTerms(question, names, timeWords)).length > 0
}
