import { isSingleValuedPredicate } from '../../../common/memory/predicates.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import type { NameResolver } from '../rows/names.ts'
import { nameTokenSet, promiseTerms, withoutNameTokens } from './promise-terms.ts'
import { LITTLE_WORDS } from './word-lists.ts'

type Told = Pick<ProposedItem, 'kind' | 'predicate' | 'statement'>

/** The value of these may only be "approved" or "by email"; of what, the statement tells. */
const isCompared = ({ kind, predicate = '' }: Told) =>
  ['decision', 'preference', 'event'].includes(kind) && !isSingleValuedPredicate(predicate)

/** Many statements have them, whatever they are about. */
const USUAL_WORDS = `
  decided prefers team 決定 希望 beschlossen entschieden vereinbart einig bevorzugt hätte gern gerne findet statt ${LITTLE_WORDS}`
/** Beside a name, they only say that somebody does it. */
const DOING = 'handles organises leads charge verantwortlich zuständig übernimmt macht leitet organisiert'

/** The words of names, stemmed like those of statements. */
export interface KnownNames {
  people: ReadonlySet<string>
  all: ReadonlySet<string>
}

/** Whether two entries with the same value are about the same thing. Names don't tell. */
export function isSameMatter(
  a: Told,
  b: Told,
  { value, names, known }: { value: string; names: readonly string[]; known: KnownNames },
): boolean {
  if (!isCompared(a) || !isCompared(b)) return true
  const telling = tellingWords(value, known)
  // as several words do: "invoices by email"
  if (telling.length > 1) return true
  // "We move to Odoo" and "Odoo is the new system", but not what is "in English" or "on Friday"
  const isThing = ({ statement }: Told) => {
    const [before, after] = statement.split(value)
    return !!before && after !== undefined && !/ (?:in|on) $/.test(before) && !after.startsWith('で')
  }
  if (telling.length > 0 && /^\p{Lu}/u.test(value) && [a, b].some(isThing)) return true
  const usual = telling.length > 0 ? [USUAL_WORDS] : [USUAL_WORDS, DOING]
  const termsOf = ({ statement }: Told) =>
    withoutNameTokens(promiseTerms(statement, [...names, value, ...usual]), known.all)
  const [first, second] = [termsOf(a), termsOf(b)]
  return first.length === 0 || second.length === 0 || first.some(term => second.includes(term))
}

/** Neither a weekday nor who does it is a thing. */
const tellingWords = (value: string, { people }: KnownNames) =>
  value
    .split(/[\s\p{Script=Hiragana}]+/u)
    .filter(word => withoutNameTokens(promiseTerms(word, [LITTLE_WORDS]), people).length > 0)

export function isSameMatterAs(
  { db, names }: { db: MemoryDb; names: NameResolver },
  row: ItemRow,
  item: ProposedItem,
): boolean {
  if (!isCompared(row)) return true
  const value = item.objectText ?? item.statement
  const about = [row.subject_id, row.context_project_id, item.contextProjectId].map(id => names.name(id))
  return isSameMatter(row, item, { value, names: about, known: knownNames(db) })
}

export const knownNames = (db: MemoryDb): KnownNames =>
  db.memo('known-names', () => {
    const namesOf = (kind: string) => db.column<string>('SELECT name FROM entity_index WHERE kind = ?', kind)
    const people = namesOf('person')
    return { people: nameTokenSet(people), all: nameTokenSet([...people, ...namesOf('org')]) }
  })
