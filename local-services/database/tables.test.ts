/*
 * Runs the table routes over real HTTP against a database in memory, first with plain requests and
 * then with the hosted service's own client. Each test starts with an empty table and a new
 * router, so no rows carry over. The cases pin down who may see or change a row, which code a
 * refusal carries, and that a refused change leaves the rows as they were.
 */
import { DatabaseSync } from 'node:sqlite'
import { PostgrestClient } from '@supabase/postgrest-js'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Router } from '../router.ts'
import { unknownDatabaseRoutes } from './procedures.ts'
import { tableRoutes } from './tables.ts'

let router: Router
let base: string

beforeEach(async () => {
  const database = new DatabaseSync(':memory:')
  database.exec('CREATE TABLE things (id TEXT PRIMARY KEY, user_id TEXT, list JSON TEXT, at TEXT)')
  // The header's whole text serves as the account's id, so `ann` signs in as ann, and an empty
  // header as nobody, which ends in a 401.
  const accountOf = (request: Request) => {
    const id = request.headers.get('authorization')
    return id ? { id } : null
  }
  router = new Router([...tableRoutes({ database, accountOf }, 'things'), ...unknownDatabaseRoutes()], [])
  base = `http://127.0.0.1:${await router.listen(0)}/backend/rest/v1/things`
})
afterEach(() => router.close())

/**
 * Asks for the changed rows by default, so that a change can be checked by its answer. An empty
 * body stays an empty string, as `JSON.parse` would throw on it.
 */
async function ask(
  account: string,
  method: string,
  query = '',
  body?: unknown,
  prefer = 'return=representation',
) {
  const headers = { Authorization: account, Prefer: prefer }
  const response = await fetch(base + query, { method, headers, body: body ? JSON.stringify(body) : null })
  const text = await response.text()
  return [response.status, text && JSON.parse(text)]
}

test('everybody sees and changes only rows of their own', async () => {
  await ask('ann', 'POST', '', [
    { id: '1', list: ['a'], at: '2026-01-01' },
    { id: '2', user_id: 'ann', list: null, at: '2026-01-02' },
  ])
  // Row 2 drops out because its list is null; row 1 shows that a JSON column comes back as an
  // array and not as text.
  expect(await ask('ann', 'GET', '?select=id,list&order=at.desc&list=not.is.null')).toEqual([
    200,
    [{ id: '1', list: ['a'] }],
  ])
  // Rows 1 and 2 both match, quoted or not, and the later date puts row 2 first before the limit
  // cuts.
  expect(await ask('ann', 'GET', '?select=id&id=in.(1,"2",3)&order=at.desc&limit=1')).toEqual([
    200,
    [{ id: '2' }],
  ])

  // Rows of others look absent to reads and updates, hence the empty 200. Taking over an id or
  // naming another owner is a 403.
  expect(await ask('ben', 'GET', '?id=eq.1')).toEqual([200, []])
  expect(await ask('ben', 'PATCH', '?id=eq.1', { at: 'x' })).toEqual([200, []])
  const merge = 'resolution=merge-duplicates'
  expect((await ask('ben', 'POST', '', { id: '1', at: 'x' }, merge))[0]).toBe(403)
  expect((await ask('ben', 'POST', '', { id: '3', user_id: 'ann' }))[0]).toBe(403)
  expect((await ask('ann', 'PATCH', '?id=eq.1', { user_id: 'ben' }))[0]).toBe(403)
  expect((await ask('', 'GET'))[0]).toBe(401)
  // The merge sets just the columns that were sent, so `list` keeps its value below.
  expect((await ask('ann', 'POST', '', { id: '1', at: 'y' }, merge))[0]).toBe(201)
  expect(await ask('ann', 'GET', '?id=eq.1')).toEqual([
    200,
    [{ id: '1', user_id: 'ann', list: ['a'], at: 'y' }],
  ])
})

// The second query decodes to a column called `user_id=1 OR 1`, which must fail as an unknown name
// instead of reaching the SQL.
test.each([
  ['GET', '?select=id,nothing', undefined, '42703'],
  ['GET', '?user_id%3D1%20OR%201=eq.1', undefined, '42703'],
  ['GET', '?order=id;DROP TABLE things', undefined, '42703'],
  ['GET', '?id=like.%25', undefined, 'PGRST100'],
  ['POST', '', { id: '9', nothing: 1 }, 'PGRST204'],
  ['POST', '', [{ id: '9' }, { id: '9' }], '23505'],
])('%s %s is refused with the code that clients know', async (method, query, body, code) => {
  expect(await ask('ann', method, query, body)).toMatchObject([expect.any(Number), { code }])
})

test("the hosted service's own client gets the answers it expects, or a refusal", async () => {
  const client = new PostgrestClient(base.replace('/things', ''), { headers: { Authorization: 'ann' } })
  const things = () => client.from('things')
  const ids = async (query: PromiseLike<{ data: Array<{ id: string }> | null }>) =>
    (await query).data?.map(row => row.id)
  const rows = [
    { id: 'a,1', at: '1' },
    { id: 'b', at: '2' },
    { id: 'c', at: null },
  ]

  expect(await ids(things().insert(rows).select('id'))).toEqual(['a,1', 'b', 'c'])
  // Row c is missing because comparing its null gives null, and `NOT` of null is still not true.
  expect(await ids(things().select('id').not('at', 'eq', '1'))).toEqual(['b'])
  // The comma in `a,1` tests quoted list items, and c leads because a null counts as the largest
  // value.
  expect(await ids(things().select('id').in('id', ['a,1', 'c']).order('at', { ascending: false }))).toEqual([
    'c',
    'a,1',
  ])
  expect(await things().select('id', { count: 'exact' }).order('id').range(1, 1)).toMatchObject({
    data: [{ id: 'b' }],
    count: 3,
  })
  expect((await things().select('at').eq('id', 'b').single()).data).toEqual({ at: '2' })
  expect(await ids(things().delete().gte('at', '2').select('id'))).toEqual(['b'])

  const refused = [
    [things().select().single(), 'PGRST116'],
    [things().insert([{ id: 'd' }, { id: 'c' }]), '23505'],
    [things().select().or('id.eq.a,id.eq.b'), 'PGRST100'],
    [things().select().csv(), 'PGRST107'],
    [things().delete(), '21000'],
    [client.rpc('nothing'), 'PGRST202'],
    [client.from('nothing').select(), 'PGRST205'],
  ] as const
  // The client sends a query when it is awaited, so these run one after another. The insert of d
  // and c fails at c, and the check below shows that d was undone with it.
  for (const [query, code] of refused) expect((await query).error?.code).toBe(code)
  expect(await ids(things().select('id').order('id'))).toEqual(['a,1', 'c'])
})

test('an answer has at most a thousand rows', async () => {
  await ask(
    'ann',
    'POST',
    '',
    Array.from({ length: 1001 }, (_, id) => ({ id: String(id) })),
  )
  expect((await ask('ann', 'GET', '?limit=5000'))[1]).toHaveLength(1000)
})
