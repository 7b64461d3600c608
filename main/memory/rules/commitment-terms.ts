import { endOfName, normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import { distinctValues } from '../../../common/values.ts'
import type { ItemRow } from '../db/row-types.ts'
import type { NameResolver } from '../rows/names.ts'
import { mayBeName } from './plausible-names.ts'
import { isOtherPromise, nameTokenSet, promiseTerms } from './promise-terms.ts'
import { type Promised, wordingOf } from './same-promise.ts'

/** Whose names don't count as words of a promise. */
export interface Names {
  names: NameResolver
  selfName: string | null
}

export interface OpenCommitment {
  row: ItemRow
  terms: string[]
  nameTokens: ReadonlySet<string>
}

export const textOf = (row: ItemRow) => wordingOf(row.statement, row.object_text)

export const promisedBy = (row: ItemRow): Promised => ({ text: textOf(row), dueDate: row.due_date })

/** "Anna" may be "Anna Berg". */
export const mayBeSameName = (a: string | null, b: string | null) =>
  !a || !b || normalizeNameKey(a) === normalizeNameKey(b) || Boolean(endOfName(a, b) ?? endOfName(b, a))

/**
 * Only two ids of one kind tell: Norvale, "the client" or an unnamed speaker may well be Anna, and which Thomas is meant
 * may still be open.
 */
function differ(a: string | null | undefined, b: string | null | undefined): boolean {
  if (!a || !b || a === b) return false
  const [kind, other] = [a, b].map(id => id.slice(0, id.lastIndexOf(':')))
  const [name, otherName] = [a.slice(5), b.slice(5)]
  const areNames = [name, otherName].every(each => mayBeName(each) && !/^\p{Ll}/u.test(each))
  if (kind === 'name') return other === kind && areNames && !mayBeSameName(name, otherName)
  return kind === other && kind !== 'ambiguous'
}

/** "The offer" for Anna isn't the one for Tom. */
export const isForSomebodyElse = (
  row: ItemRow,
  { counterpartyId, contextProjectId }: Pick<ProposedItem, 'counterpartyId' | 'contextProjectId'>,
) => differ(row.counterparty_id, counterpartyId) || differ(row.context_project_id, contextProjectId)

/** "Check the offer" is another promise than "send the offer", though both are filed as "offer". */
export function isOtherStep(known: Names, row: ItemRow, item: ProposedItem): boolean {
  const names = [...namesIn(known, row), known.names.name(item.counterpartyId)]
  return isOtherPromise(item.statement, row.statement, nameTokenSet(names), item.objectText ?? '')
}

const namesIn = ({ names, selfName }: Names, row: ItemRow) =>
  distinctValues([
    ...[row.owner_id, row.counterparty_id, row.subject_id, row.context_project_id].map(id => names.name(id)),
    selfName,
  ])

export function withTerms(known: Names, row: ItemRow): OpenCommitment {
  const commitmentNames = namesIn(known, row)
  return { row, terms: promiseTerms(textOf(row), commitmentNames), nameTokens: nameTokenSet(commitmentNames) }
}
