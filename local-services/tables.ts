/*
 * Serves one SQLite table over REST-like routes: GET selects, POST inserts or merges, PATCH
 * updates. Query parameters become SQL conditions, and the condition on user_id is put before
 * them, so a request reaches only the rows of its own account. Column names are checked against
 * the table's definition before they enter the SQL text, while values are bound. Refusals thrown
 * on the way are turned into JSON errors in one place.
 */
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { json, type Route } from './router.ts'

export interface TableAccess {
  database: DatabaseSync
  /** The signed-in account that a request comes from. */
  accountOf: (request: Request) => { id: string } | null
}

type Row = Record<string, unknown>

/** A refusal in the hosted service's own words and codes, which the application reads. */
class Refusal extends Error {
  readonly status: number
  readonly code: string

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

/**
 * Each makes a piece of SQL and the values for its placeholders, in the same order. The column is
 * pasted in as text, so callers must have checked it. The tests for null don't look at the value.
 */
const TESTS: Record<string, (column: string, value: string) => [condition: string, values: string[]]> = {
  eq: (column, value) => [`${column} = ?`, [value]],
  is: column => [`${column} IS NULL`, []],
  not: column => [`${column} IS NOT NULL`, []],
  in: (column, value) => {
    // For ("a","b") the brackets go, the rest is split at the commas and the quotes are stripped,
    // which leaves a and b with the condition IN (?,?). The template joins the question marks with
    // commas.
    const values = value.slice(1, -1).split(',')
    return [`${column} IN (${values.map(() => '?')})`, values.map(each => each.replace(/^"|"$/g, ''))]
  },
}
/**
 * Every other parameter is taken for the name of a column to filter by.
 */
const NO_FILTERS = ['select', 'order', 'limit', 'on_conflict', 'columns']

/**
 * A table of the database as the hosted service offers it. It must have a column "user_id": everybody sees and
 * changes only rows of their own. Columns declared as JSON TEXT take and give any value.
 */
export function tableRoutes({ database, accountOf }: TableAccess, table: string): Route[] {
  // Read once, when the routes are made, so the table must already exist with all its columns. For
  // columns of the primary key pk is their position from 1, and for others 0.
  const info = database.prepare('SELECT name, type, pk FROM pragma_table_info(?)').all(table)
  const columns = new Map(info.map(({ name, type }) => [String(name), String(type)]))
  const key = info.filter(({ pk }) => pk).map(({ name }) => String(name))

  // Names can't be bound as parameters, so they must be ones that the table really has.
  const known = (column: string) => {
    if (columns.has(column)) return column
    throw new Refusal(400, '42703', `column ${table}.${column} does not exist`)
  }
  const toStored = (row: Row, userId: string): Record<string, SQLInputValue> => {
    // Holds for updates as well, so nobody can hand a row to another account.
    if ('user_id' in row && row.user_id !== userId) {
      throw new Refusal(403, '42501', `new row violates row-level security policy for table "${table}"`)
    }
    const stored = Object.entries(row).map(([column, value]) => {
      if (!columns.has(column)) {
        const message = `Could not find the '${column}' column of '${table}' in the schema cache`
        throw new Refusal(400, 'PGRST204', message)
      }
      // A null stays an SQL NULL instead of the text "null". Everything else is encoded, plain
      // strings too, because toSent parses whatever it finds in such a column.
      const asText = value !== null && columns.get(column) === 'JSON TEXT'
      return [column, (asText ? JSON.stringify(value) : value) as SQLInputValue]
    })
    return Object.fromEntries(stored)
  }
  const toSent = (row: Row): Row =>
    Object.fromEntries(
      Object.entries(row).map(([column, value]) => [
        column,
        value !== null && columns.get(column) === 'JSON TEXT' ? JSON.parse(String(value)) : value,
      ]),
    )
  // For id=eq.5&deleted_at=is.null the condition is "user_id = ? AND id = ? AND deleted_at IS
  // NULL", with the account and "5" as its values. A filter can only narrow what the account owns.
  const ownRows = (query: URLSearchParams, userId: string): [condition: string, values: string[]] => {
    const tests = [...query]
      .filter(([name]) => !NO_FILTERS.includes(name))
      .map(([column, test]) => {
        // Splits at the first dot, so the value may hold more of them. A test without a dot leaves
        // the name empty and is refused.
        const [, name = '', value = ''] = /^(\w+)\.(.*)$/s.exec(test) ?? []
        const condition = TESTS[name]
        if (!condition) throw new Refusal(400, 'PGRST100', `failed to parse filter (${test})`)
        return condition(known(column), value)
      })
    return [
      ['user_id = ?', ...tests.map(([condition]) => condition)].join(' AND '),
      [userId, ...tests.flatMap(([, values]) => values)],
    ]
  }

  const select = (query: URLSearchParams, userId: string) => {
    const wanted = (query.get('select') ?? '*').split(',').map(column => column.trim())
    const list = wanted.includes('*') ? '*' : wanted.map(known).join(', ')
    const [condition, values] = ownRows(query, userId)
    const [column, direction] = (query.get('order') ?? '').split('.')
    const order = column ? `ORDER BY ${known(column)} ${direction === 'desc' ? 'DESC' : 'ASC'}` : ''
    // To SQLite a negative limit means no limit.
    const limit = Number(query.get('limit') ?? -1)
    const rows = database
      .prepare(`SELECT ${list} FROM ${table} WHERE ${condition} ${order} LIMIT ?`)
      .all(...values, limit)
    return json(rows.map(toSent))
  }
  const insert = (row: Row, userId: string, merge: boolean) => {
    const stored = toStored({ ...row, user_id: row.user_id ?? userId }, userId)
    const names = Object.keys(stored)
    const changes = names.map(name => `${name} = excluded.${name}`)
    // Only the columns that were sent are overwritten. If the existing row belongs to somebody
    // else, the WHERE fails and nothing changes, which the count below shows.
    const conflict = merge
      ? `ON CONFLICT (${key}) DO UPDATE SET ${changes} WHERE ${table}.user_id = excluded.user_id`
      : ''
    const sql = `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')}) ${conflict}`
    if (database.prepare(sql).run(...Object.values(stored)).changes === 0) {
      throw new Refusal(403, '42501', `row violates row-level security policy for table "${table}"`)
    }
  }
  const update = (values: Row, query: URLSearchParams, userId: string) => {
    const stored = toStored(values, userId)
    const changes = Object.keys(stored).map(name => `${name} = ?`)
    const [condition, tested] = ownRows(query, userId)
    // The new values come before the tested ones, as SET stands before WHERE. When no row matches,
    // the result is an empty list and not an error.
    return database
      .prepare(`UPDATE ${table} SET ${changes} WHERE ${condition} RETURNING *`)
      .all(...Object.values(stored), ...tested)
      .map(toSent)
  }

  const path = `/backend/rest/v1/${table}`
  const asOwner = (work: (request: Request, url: URL, userId: string) => Response | Promise<Response>) => {
    const answer: Route['answer'] = async (request, { url }) => {
      const account = accountOf(request)
      if (!account) return json({ code: 'PGRST301', message: 'JWT expired' }, 401)
      try {
        // The await keeps a rejected promise inside the try; returned without it, the error would
        // pass by the catch.
        return await work(request, url, account.id)
      } catch (error) {
        return refuse(error, table)
      }
    }
    return answer
  }
  return [
    { method: 'GET', path, answer: asOwner((_, url, userId) => select(url.searchParams, userId)) },
    {
      method: 'POST',
      path,
      answer: asOwner(async (request, _, userId) => {
        const body = (await request.json()) as Row | Row[]
        const merge = request.headers.get('prefer')?.includes('merge-duplicates') ?? false
        // One row and a list of rows are treated alike.
        for (const row of [body].flat()) insert(row, userId, merge)
        return new Response(null, { status: 201 })
      }),
    },
    {
      method: 'PATCH',
      path,
      answer: asOwner(async (request, url, userId) => {
        const rows = update((await request.json()) as Row, url.searchParams, userId)
        const wanted = request.headers.get('prefer')?.includes('return=representation')
        return wanted ? json(rows) : new Response(null, { status: 204 })
      }),
    },
  ]
}

function refuse(error: unknown, table: string): Response {
  if (error instanceof Refusal) return json({ code: error.code, message: error.message }, error.status)
  // Reached by an insert without merging whose key is already there, and by any other broken
  // unique constraint; the message names the primary key in each case.
  if (error instanceof Error && error.message.startsWith('UNIQUE constraint failed')) {
    const message = `duplicate key value violates unique constraint "${table}_pkey"`
    return json({ code: '23505', message }, 409)
  }
  // What isn't a refusal or a duplicate goes on to the caller.
  throw error
}
