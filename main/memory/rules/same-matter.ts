import { isSingleValuedPredicate } from '../../../common/memory/predicates.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import type { NameResolver } from '../rows/names.ts'
import { nameTokenSet, promiseTerms, withoutNameTokens } from './promise-terms.ts'

type Told = Pick<ProposedItem, 'kind' | 'predicate' | 'statement'>

/** The value of these may only be "approved" or "by email"; of what, the statement tells. */
const isCompared = ({ kind, predicate = '' }: Told) =>
  ['decision', 'preference', 'event'].includes(kind) && !isSingleValuedPredicate(predicate)

/** Many statements have them, whatever they are about. */
const USUAL_WORDS = 'decided prefers team 決定 希望'

/** Whether two entries with the same value are about the same thing. Names don't tell: `known` holds the words of most. */
export function isSameMatter(
  a: Told,
  b: Told,
  { value, names, known }: { value: string; names: readonly string[]; known: ReadonlySet<string> },
): boolean {
  if (!isCompared(a) || !isCompared(b) || namesThing(value)) return true
  // "We move to Odoo" and "Odoo is the new system", but not what is "in English" or "on Friday"
  const isThing = ({ statement }: Told) => {
    const [before, after] = statement.split(value)
    return !!before && after !== undefined && !/ (?:in|on) $/.test(before) && !after.startsWith('で')
  }
  if (/^\p{Lu}/u.test(value) && [a, b].some(isThing)) return true
  const termsOf = ({ statement }: Told) =>
    withoutNameTokens(promiseTerms(statement, [...names, value, USUAL_WORDS]), known)
  const [first, second] = [termsOf(a), termsOf(b)]
  return first.length === 0 || second.length === 0 || first.some(term => second.includes(term))
}

/** As several words do: "invoices by email". */
const namesThing = (value: string) =>
  value.split(/[\s\p{Script=Hiragana}]+/u).filter(word => promiseTerms(word, []).length > 0).length > 1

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

export const knownNames = (db: MemoryDb): ReadonlySet<string> =>
  db.memo('known-names', () =>
    nameTokenSet(db.column(`SELECT name FROM entity_index WHERE kind IN ('person', 'org')`)),
  )
