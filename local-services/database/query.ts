/*
 * Translates the parameters of a table request into pieces of SQL: a condition with its values, a
 * column list, an order and a page. Compared values leave as `?` with the value alongside, in the
 * same order. A filter that can't be translated throws a `Refusal`, since skipping it would let a
 * change reach more rows than the client asked for.
 */
import type { SQLInputValue } from 'node:sqlite'
import { Refusal, unsupported } from './refusal.ts'

// The query string of a table request as SQL. `column` checks a name and answers it, so no outside text gets in.

type Column = (name: string) => string
interface Condition {
  sql: string
  values: SQLInputValue[]
}

/** The hosted service's default. */
const MAX_ROWS = 1000
const NO_FILTERS = ['select', 'order', 'limit', 'offset', 'on_conflict', 'columns']
const COMPARISONS = new Map(Object.entries({ eq: '=', neq: '<>', gt: '>', gte: '>=', lt: '<', lte: '<=' }))

/**
 * The owner's condition comes first, so the account's id must lead `values` too. Without filters
 * the text is exactly `user_id = ?`, which `change` in the table routes compares against.
 */
export function whereClause(query: URLSearchParams, column: Column, userId: string): Condition {
  const filters = [...query].filter(([name]) => !NO_FILTERS.includes(name))
  const conditions = filters.map(([name, filter]) => {
    if (/^(not\.)?(or|and)$/.test(name)) throw unsupported(`the filter "${name}"`)
    return condition(column(name), filter)
  })
  return {
    sql: ['user_id = ?', ...conditions.map(({ sql }) => sql)].join(' AND '),
    values: [userId, ...conditions.flatMap(({ values }) => values)],
  }
}

/**
 * `not.in.(1,2)` splits at its first dot, and `in.(1,2)` comes back through here to give `NOT (id
 * IN (?,?))`.
 */
function condition(column: string, filter: string): Condition {
  const [, operator = '', value = ''] = /^(\w+)\.(.*)$/s.exec(filter) ?? []
  const comparison = COMPARISONS.get(operator)
  if (comparison) return { sql: `${column} ${comparison} ?`, values: [value] }
  if (operator === 'not') {
    const { sql, values } = condition(column, value)
    return { sql: `NOT (${sql})`, values }
  }
  if (operator === 'is' && /^(null|true|false)$/.test(value))
    return { sql: `${column} IS ${value}`, values: [] }
  if (operator === 'in' && /^\(.*\)$/s.test(value)) {
    // `(1,"a,1")` gives `1` and `a,1`: a comma inside quotes doesn't split, and a backslash there
    // keeps the character after it.
    const items = [...value.slice(1, -1).matchAll(/"((?:[^"\\]|\\.)*)"|[^,]+/gs)]
    const values = items.map(([whole, quoted]) => quoted?.replace(/\\(.)/gs, '$1') ?? whole)
    return { sql: `${column} IN (${values.map(() => '?')})`, values }
  }
  throw unsupported(`the filter (${filter})`)
}

export function selectList(query: URLSearchParams, column: Column): string {
  const wanted = (query.get('select') ?? '*').split(',').map(name => name.trim())
  if (wanted.some(name => /[(:]/.test(name))) throw unsupported('embedded, renamed or cast columns')
  return wanted.map(name => (name === '*' ? name : column(name))).join(', ')
}

export function orderClause(query: URLSearchParams, column: Column): string {
  const terms = (query.get('order')?.split(',') ?? []).map(term => {
    // A term that doesn't fit, such as `id;DROP TABLE things`, is taken whole as a name, which
    // `column` then refuses.
    const [, name = term, direction = 'asc', nulls] =
      /^(\w+)(?:\.(asc|desc))?(?:\.nulls(first|last))?$/.exec(term) ?? []
    // there a null is the largest value, here the smallest
    return `${column(name)} ${direction} NULLS ${nulls ?? (direction === 'asc' ? 'last' : 'first')}`
  })
  return terms.length ? `ORDER BY ${terms}` : ''
}

export function page(query: URLSearchParams): { limit: number; offset: number } {
  const count = (name: string, otherwise: number) => {
    const text = query.get(name)
    if (text === null) return otherwise
    if (!/^\d{1,9}$/.test(text)) throw new Refusal(400, 'PGRST100', `failed to parse ${name} (${text})`)
    return Number(text)
  }
  return { limit: Math.min(count('limit', MAX_ROWS), MAX_ROWS), offset: count('offset', 0) }
}
