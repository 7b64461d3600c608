import { isSingleValuedPredicate } from '../../../common/memory/predicates.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import type { NameResolver } from '../rows/names.ts'
import { promiseTerms } from './promise-terms.ts'

type Told = Pick<ProposedItem, 'kind' | 'predicate' | 'statement'>

/** The value of these may only be "approved" or "by email"; of what, the statement tells. */
const isCompared = ({ kind, predicate = '' }: Told) =>
  ['decision', 'preference', 'event'].includes(kind) && !isSingleValuedPredicate(predicate)

/** Many statements have them, whatever they are about. */
const USUAL_WORDS = 'decided prefers team 決定 希望'

/** Whether two entries with the same value are about the same thing. The words of `names` don't tell. */
export function isSameMatter(a: Told, b: Told, value: string, names: readonly string[]): boolean {
  if (!isCompared(a) || !isCompared(b) || namesThing(value)) return true
  const known = [...names, value, USUAL_WORDS]
  const [first, second] = [promiseTerms(a.statement, known), promiseTerms(b.statement, known)]
  return first.length + second.length === 0 || first.some(term => second.includes(term))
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
  const about = [row.subject_id, row.context_project_id, item.contextProjectId].map(id => names.name(id))
  return isSameMatter(row, item, item.objectText ?? item.statement, [...peopleNames(db), ...about])
}

export const peopleNames = (db: MemoryDb) =>
  db.column<string>(`SELECT name FROM entity_index WHERE kind = 'person'`)
