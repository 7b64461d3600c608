import { distinctValues } from '../../../common/values.ts'
import type { ItemRow } from '../db/row-types.ts'
import type { NameResolver } from '../rows/names.ts'
import { nameTokenSet, promiseTerms } from './promise-terms.ts'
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

export function withTerms({ names, selfName }: Names, row: ItemRow): OpenCommitment {
  const ids = [row.owner_id, row.counterparty_id, row.subject_id, row.context_project_id]
  const commitmentNames = distinctValues([...ids.map(id => names.name(id)), selfName])
  return { row, terms: promiseTerms(textOf(row), commitmentNames), nameTokens: nameTokenSet(commitmentNames) }
}
