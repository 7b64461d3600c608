/*
 * Finds which known people, organisations and projects a question names, and how sure each match
 * is. matchingNames collects the entities whose full key, alias, first name or spoken company name
 * is written in the question; namesInQuestion then shares them out, so that an entity belongs to
 * one written name only. resolveQueryEntities gathers evidence for each holder and leaves score
 * and verdict to candidates.ts. With preferEntities, a caller can afterwards settle what stayed
 * ambiguous. The order of the passes matters, because each one skips whoever an earlier one
 * claimed.
 */
import { normalizeNameKey, spokenCompany } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { QueryEntity } from '../../../../common/memory/search.ts'
import { escapeRegExp } from '../../../../common/values.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { EntityRow } from '../../db/row-types.ts'
import { rowAliases } from '../../rows/entities.ts'
import type { NameResolver } from '../../rows/names.ts'
import {
  containsFirstName,
  containsName,
  countWrittenName,
  firstWord,
  isLatinText,
  isSearchableKey,
} from '../../rules/name-in-text.ts'
import { contentTerms } from '../question/terms.ts'
import { candidateVerdict, scoreCandidates } from './candidates.ts'
import { candidateEvidence, roleDisambiguator } from './role-line.ts'
import { addressedPeople } from './short-names.ts'

interface NamedInQuestion {
  name: string
  exact: string[]
  byFirstName: string[]
}

type Holders = Map<string, EntityRow[]>

interface NameOptions {
  attendees?: ReadonlySet<string>
  linked?: ReadonlySet<string>
  /** Takes a first name for a word unless it has its capital, even in a question without capitals. */
  strict?: boolean
}

/** The people, organisations and projects that a question names. */
export function resolveQueryEntities(
  db: MemoryDb,
  question: string,
  names: NameResolver,
  { attendees, linked, strict }: NameOptions = {},
): QueryEntity[] {
  // Neither archived entities nor the user's own entry can be found by the passes over these rows.
  const entities = db.all<EntityRow>('SELECT * FROM entity_index WHERE NOT archived AND id <> ?', SELF_ID)
  return namesInQuestion(db, question, entities, strict).map(({ name, exact, byFirstName }) => {
    const evidence = [...exact, ...byFirstName].map(id =>
      candidateEvidence(db, names, id, {
        disambiguator: roleDisambiguator(db, id, names),
        exact: exact.includes(id),
        attendee: attendees?.has(id),
        explicitLink: linked?.has(id),
      }),
    )
    const candidates = scoreCandidates(evidence)
    const status = candidateVerdict(candidates, evidence, 'mention')
    // The ids follow the order of the candidates, best first, whatever the verdict is.
    return { name, status, candidates, ids: candidates.map(({ entityId }) => entityId) }
  })
}

/** Settles an ambiguous name when exactly one of its candidates is among the preferred ones. */
export function preferEntities(entities: QueryEntity[], preferredIds: Iterable<string>): QueryEntity[] {
  const preferred = new Set(preferredIds)
  return entities.map(entity => {
    // With no preferred candidate, or with two, the entity is returned as it was.
    const [chosen, another] = entity.candidates.filter(({ entityId }) => preferred.has(entityId))
    if (entity.status !== 'ambiguous' || !chosen || another) return entity
    // The others are kept because askedEntities must know that the name is shared: it then doesn't
    // take the written name as one that can only mean the chosen person.
    const setAside = entity.candidates.filter(candidate => candidate !== chosen)
    return { ...entity, status: 'unique', candidates: [chosen], ids: [chosen.entityId], setAside }
  })
}

function namesInQuestion(
  db: MemoryDb,
  question: string,
  entities: EntityRow[],
  strict?: boolean,
): NamedInQuestion[] {
  // This comes first because matchingNames needs it, to keep a company's spoken name from taking a
  // word that addresses a person.
  const addressed = addressedPeople(db, question)
  const { byKey, byFirstName } = matchingNames(question, entities, addressed, strict)
  const found: NamedInQuestion[] = []
  const keyOf = ({ name }: NamedInQuestion) => normalizeNameKey(name)
  const unclaimed = (holders: EntityRow[]) =>
    holders.filter(
      ({ id }) => !found.some(named => named.exact.includes(id) || named.byFirstName.includes(id)),
    )

  // Longer keys go first, so a full name claims its holder before a shorter alias can, and a key
  // that is only part of a name already found is dropped.
  for (const [key, holders] of [...byKey].sort(([a], [b]) => b.length - a.length)) {
    const free = unclaimed(holders)
    if (free.length === 0 || found.map(keyOf).some(longer => longer !== key && containsName(longer, key)))
      continue
    // A single holder is shown under its stored name, several under the key they share.
    found.push({
      name: (free.length === 1 && free[0]!.name) || key,
      exact: free.map(({ id }) => id),
      byFirstName: [],
    })
  }
  for (const [first, holders] of byFirstName) {
    const ids = unclaimed(holders).map(({ id }) => id)
    if (ids.length === 0) continue
    // When the word is also somebody's whole key, those with it as a first name join that entry,
    // and one ambiguous name remains instead of two. If no entry goes by that key, they are left
    // out.
    if (byKey.has(first)) {
      const same = found.find(named => keyOf(named) === first)
      if (same) Object.assign(same, { name: first, byFirstName: ids })
    } else if (!found.some(named => firstWord(keyOf(named)) === first)) {
      found.push({ name: first[0]!.toUpperCase() + first.slice(1), exact: [], byFirstName: ids })
    }
  }
  for (const { name, people } of addressed) {
    const ids = unclaimed(people).map(({ id }) => id)
    // An entry with the same key takes in only those addressed people whom no name has claimed
    // yet.
    const same = found.find(named => keyOf(named) === normalizeNameKey(name))
    if (same) same.byFirstName.push(...ids)
    // else 中村由美子さん is the one of them who was named in full
    else if (ids.length === people.length) found.push({ name, exact: [], byFirstName: ids })
  }
  return found
}

/** In "Who is priya?" the word can only be the name. */
const isAllAskedAbout = (question: string, name: string) => contentTerms(question, [name]).length === 0

/** Where a sentence has no other capital than its first, "did priya" and "priya's" stand for a name. */
function standsAsName(written: string, question: string, name: string): boolean {
  // The first character is skipped, as a sentence may start with a capital. Any later capital
  // shows that the writer uses them, so a small "priya" is then no name by this test. Without one,
  // "did priya call" passes and "priya called" doesn't.
  if (/\p{Lu}/u.test(written.trim().slice(1)) || !isLatinText(name)) return false
  const before = 'did|does|has|had|was|is|with|from|to|by|for|about|ask|tell|told|met'
  return new RegExp(`\\b(?:(?:${before}) ${escapeRegExp(name)}\\b|${escapeRegExp(name)}['’]s\\b)`).test(
    question,
  )
}

function matchingNames(
  written: string,
  entities: EntityRow[],
  addressed: ReturnType<typeof addressedPeople>,
  strict?: boolean,
): { byKey: Holders; byFirstName: Holders } {
  const question = normalizeNameKey(written)
  // Spoken company names wait in a map of their own until all entities are read, since a project
  // or person with the same key may come later in the list.
  const [byKey, byFirstName, bySpokenName]: [Holders, Holders, Holders] = [new Map(), new Map(), new Map()]
  const isPerson = (key: string) => addressed.some(({ name }) => normalizeNameKey(name) === key)
  const record = (holders: Holders, key: string, entity: EntityRow, isShort = entity.kind === 'person') => {
    if (!isSearchableKey(key) || countWrittenName(written, question, key, isShort) === 0) return
    // A name of several words is sure enough once it is written. A single word, such as "target"
    // for Target Corp, must also look like a name in one of the ways below.
    const mayBeWord = isShort && !key.includes(' ')
    if (
      !mayBeWord ||
      containsFirstName(written, question, key, strict) ||
      isAllAskedAbout(written, key) ||
      (!strict && standsAsName(written, question, key))
    )
      holders.set(key, [...(holders.get(key) ?? []), entity])
  }
  // Asked only about spoken names of up to two characters that are in the question: 東芝 passes, as
  // no known person's key starts with it, while 中村 fails beside 中村由美子.
  const isFamily = (key: string) =>
    entities.some(({ kind, name_key }) => kind === 'person' && name_key.startsWith(key))
  for (const entity of entities) {
    const keys = [entity.name_key, ...rowAliases(entity).map(normalizeNameKey)]
    for (const key of new Set(keys)) record(byKey, key, entity)
    // 中村 for 株式会社中村 is more often the name of somebody known, or a part of one
    const spoken =
      entity.kind === 'org'
        ? keys.map(spokenCompany).filter(key => key.length > 2 || (question.includes(key) && !isFamily(key)))
        : []
    // A spoken form equal to a full key was recorded above, and is not repeated with the stricter
    // test for words.
    for (const key of new Set(spoken))
      if (!keys.includes(key) && !isPerson(key)) record(bySpokenName, key, entity, true)
    const first = firstWord(entity.name_key)
    if (entity.kind === 'person' && isLatinText(first)) record(byFirstName, first, entity)
  }
  // "Nordwind" is the project of that name, not its client Nordwind Ltd
  for (const [key, holders] of bySpokenName)
    if (!byKey.has(key) && !byFirstName.has(key)) byKey.set(key, holders)
  return { byKey, byFirstName }
}
