import { isSingleValuedPredicate } from '../../../common/memory/predicates.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type { ItemRow } from '../db/row-types.ts'
import type { NameResolver } from '../rows/names.ts'
import { isOtherMatter, nameTokenSet } from './promise-terms.ts'
import { haveSameMarks } from './same-promise.ts'

type Told = Pick<ProposedItem, 'kind' | 'predicate' | 'statement'>

/** The value of these may only be "approved" or "by email"; of what, the statement tells. */
const isCompared = ({ kind, predicate = '' }: Told) =>
  ['decision', 'preference', 'event'].includes(kind) && !isSingleValuedPredicate(predicate)

/** Whether two entries with the same value are about the same thing. Names don't tell. */
export const isSameMatter = (a: Told, b: Told, names: readonly string[]): boolean =>
  !isCompared(a) ||
  !isCompared(b) ||
  (haveSameMarks({ text: a.statement }, { text: b.statement }) &&
    !isOtherMatter(a.statement, b.statement, nameTokenSet(names)))

export function isSameMatterAs(names: NameResolver, row: ItemRow, item: ProposedItem): boolean {
  const about = [row.subject_id, row.context_project_id, item.contextProjectId]
  return isSameMatter(
    row,
    item,
    about.map(id => names.name(id)),
  )
}
