/*
 * Answers reads, inserts, updates and deletes on one table with SQL built from the request. Column
 * names are checked against the table's own, values are bound, and `asOwner` supplies the account
 * and the transaction around each request. Rows pass through `toStored` on the way in and `run` on
 * the way out, which turn JSON columns into text and back. The answer is built inside the
 * transaction too, so a refusal as late as `respond` still undoes the change.
 */
import type { SQLInputValue } from 'node:sqlite'
import { isRecord } from '../../common/values.ts'
import { json, type Route } from '../router.ts'
import { orderClause, page, selectList, whereClause } from './query.ts'
import { asOwner, Refusal, type TableAccess, unsupported } from './refusal.ts'

export type { TableAccess }

type Row = Record<string, unknown>

const ONE_OBJECT = 'application/vnd.pgrst.object+json'
/**
 * Preferences beyond these are refused by `preferences`, so that a client doesn't count on one
 * that had no effect.
 */
const PREFERENCES = /^(return=(minimal|representation)|resolution=(merge|ignore)-duplicates|count=\w+)$/

/**
 * A table of the database as the hosted service offers it. It must have a column "user_id": everybody sees and
 * changes only rows of their own. Columns declared as JSON TEXT take and give any value.
 */
export function tableRoutes(access: TableAccess, table: string): Route[] {
  const { database } = access
  // Read once, when the routes are made: the table must exist by then, and a column added later
  // stays unknown.
  const info = database.prepare('SELECT name, type, pk FROM pragma_table_info(?)').all(table)
  const types = new Map(info.map(({ name, type }) => [String(name), String(type)]))
  const primaryKey = info.filter(({ pk }) => pk).map(({ name }) => String(name))
  const foreignRow = () =>
    new Refusal(403, '42501', `new row violates row-level security policy for table "${table}"`)

  const column = (name: string) => {
    if (types.has(name)) return name
    throw new Refusal(400, '42703', `column ${table}.${name} does not exist`)
  }
  // Checks a row and gives the values to bind. Null stays an SQL null even in a JSON column;
  // elsewhere text and numbers pass, while a boolean or an object is refused.
  const toStored = (row: unknown, userId: string): Record<string, SQLInputValue> => {
    if (!isRecord(row) || Object.keys(row).length === 0)
      throw new Refusal(400, 'PGRST102', 'Empty or invalid json')
    // An owner may be named if it is the account itself; anything else would hand the row to
    // somebody else.
    if ('user_id' in row && row.user_id !== userId) throw foreignRow()
    const stored = Object.entries(row).map(([name, value]) => {
      if (!types.has(name)) {
        throw new Refusal(
          400,
          'PGRST204',
          `Could not find the '${name}' column of '${table}' in the schema cache`,
        )
      }
      if (value === null) return [name, null]
      if (types.get(name) === 'JSON TEXT') return [name, JSON.stringify(value)]
      if (typeof value === 'string' || typeof value === 'number') return [name, value]
      throw new Refusal(400, '22P02', `invalid input syntax for column "${name}"`)
    })
    return Object.fromEntries(stored)
  }
  // Runs a statement and parses its JSON columns, recognised by their name in the result. Changes
  // come through here too, as their `RETURNING` gives rows.
  const run = (sql: string, values: SQLInputValue[]): Row[] => {
    const rows: Row[] = database.prepare(sql).all(...values)
    for (const row of rows) {
      for (const [name, value] of Object.entries(row)) {
        if (value !== null && types.get(name) === 'JSON TEXT') row[name] = JSON.parse(String(value))
      }
    }
    return rows
  }
  const change = (statement: string, values: SQLInputValue[], query: URLSearchParams, userId: string) => {
    if (query.has('limit') || query.has('offset')) throw unsupported('a limit on a change')
    const where = whereClause(query, column, userId)
    // The bare owner's condition means that no filter was given, and the change would hit every
    // row of the account.
    if (where.sql === 'user_id = ?') throw new Refusal(400, '21000', 'a change requires a WHERE clause')
    // The placeholders of `SET` stand before those of `WHERE`, so the values must be joined in
    // that order.
    return run(`${statement} WHERE ${where.sql} RETURNING ${selectList(query, column)}`, [
      ...values,
      ...where.values,
    ])
  }

  const select = asOwner(access, ({ userId, query, headers }) => {
    const { sql, values } = whereClause(query, column, userId)
    const { limit, offset } = page(query)
    const from = `FROM ${table} WHERE ${sql}`
    const rows = run(
      `SELECT ${selectList(query, column)} ${from} ${orderClause(query, column)} LIMIT ? OFFSET ?`,
      [...values, limit, offset],
    )
    // Counts all matching rows, regardless of the page, and runs when `respond` finds a `count=`
    // preference.
    const count = () => Number(run(`SELECT count(*) AS total ${from}`, values)[0]?.total)
    return respond(rows, headers, { status: 200, offset, count })
  })
  const insert = asOwner(access, ({ userId, query, headers, body }) => {
    const prefer = preferences(headers)
    const key = query.get('on_conflict')?.split(',').map(column) ?? primaryKey
    const merges = prefer.includes('resolution=merge-duplicates')
    // Takes one object or an array. Each row gets a statement of its own, so rows may name
    // different columns, and a failure in one undoes those before it.
    const rows = [body].flat().flatMap(row => {
      // Set last, so a row that names no owner still belongs to the account.
      const stored = { ...toStored(row, userId), user_id: userId }
      const names = Object.keys(stored)
      let conflict = prefer.includes('resolution=ignore-duplicates') ? `ON CONFLICT (${key}) DO NOTHING` : ''
      if (merges) {
        const changes = names.map(name => `${name} = excluded.${name}`)
        // On a conflict with somebody else's row the `WHERE` fails, nothing is written and no row
        // is returned. The check after `run` turns that into a 403; ignored duplicates return
        // nothing either, but are no error.
        conflict = `ON CONFLICT (${key}) DO UPDATE SET ${changes} WHERE ${table}.user_id = excluded.user_id`
      }
      // Something must be returned even if the client wants no rows, because the returned rows are
      // what gets counted.
      const returned = prefer.includes('return=representation') ? selectList(query, column) : 'user_id'
      const sql = `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')}) ${conflict} RETURNING ${returned}`
      const written = run(sql, Object.values(stored))
      if (merges && written.length === 0) throw foreignRow()
      return written
    })
    return respondToChange(rows, headers, 201)
  })
  const update = asOwner(access, ({ userId, query, headers, body }) => {
    const stored = toStored(body, userId)
    const changes = Object.keys(stored).map(name => `${name} = ?`)
    return respondToChange(
      change(`UPDATE ${table} SET ${changes}`, Object.values(stored), query, userId),
      headers,
      200,
    )
  })
  const remove = asOwner(access, ({ userId, query, headers }) =>
    respondToChange(change(`DELETE FROM ${table}`, [], query, userId), headers, 200),
  )

  const path = `/backend/rest/v1/${table}`
  return [
    { method: 'GET', path, answer: select },
    { method: 'POST', path, answer: insert },
    { method: 'PATCH', path, answer: update },
    { method: 'DELETE', path, answer: remove },
  ]
}

function preferences(headers: Headers): string[] {
  const given = (headers.get('prefer') ?? '')
    .split(',')
    .map(each => each.trim())
    .filter(Boolean)
  const other = given.find(each => !PREFERENCES.test(each))
  if (other) throw unsupported(`the preference "${other}"`)
  return given
}

function respondToChange(rows: Row[], headers: Headers, status: 200 | 201): Response {
  // Called even when the body is thrown away, for its checks and its range. A request for a single
  // object that changed two rows is refused here and rolled back.
  const response = respond(rows, headers, { status, offset: 0, count: () => rows.length })
  if (preferences(headers).includes('return=representation')) return response
  const range = { 'Content-Range': response.headers.get('content-range') ?? '' }
  return new Response(null, { status: status === 200 ? 204 : status, headers: range })
}

function respond(
  rows: Row[],
  headers: Headers,
  { status, offset, count }: { status: number; offset: number; count: () => number },
): Response {
  const accept = headers.get('accept') ?? '*/*'
  if (![ONE_OBJECT, 'application/json', '*/*'].includes(accept)) {
    throw new Refusal(406, 'PGRST107', `None of these media types are available: ${accept}`)
  }
  if (accept === ONE_OBJECT && rows.length !== 1) {
    throw new Refusal(406, 'PGRST116', 'JSON object requested, multiple (or no) rows returned')
  }
  const total = preferences(headers).some(each => each.startsWith('count=')) ? count() : '*'
  const range = rows.length ? `${offset}-${offset + rows.length - 1}` : '*'
  return json(accept === ONE_OBJECT ? rows[0] : rows, status, { 'Content-Range': `${range}/${total}` })
}
