/*
 * Checks who can open whose meetings as people join, leave, change teams and as the company's
 * policy changes. Each test gets its own folder, database and HTTP server, with an owner named
 * boss already in the company. Meetings are written straight into the database, while changes of
 * membership, visibility and policy mostly go through the routes, so the tests see the answers a
 * client would see.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { CompanyRole } from '../../common/company/roles.ts'
import { Accounts } from '../accounts/accounts.ts'
import { Router } from '../router.ts'
import { joinSampleCompany } from './join.ts'
import { companyRoutes } from './routes.ts'
import { PRODUCT, SALES } from './sample-directory.ts'

/**
 * Far enough ahead to lie after any joining in these tests, so such a meeting counts as recorded
 * inside the company.
 */
const TOMORROW = '2999-01-01T00:00:00.000Z'
let folder: string
let accounts: Accounts
let router: Router
let base: string

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrine-access-'))
  accounts = new Accounts(folder)
  accounts.database.exec(`
    CREATE TABLE user_keys (user_id TEXT, mode TEXT);
    CREATE TABLE meetings (id TEXT, user_id TEXT, date TEXT, duration_seconds INTEGER, deleted_at TEXT)`)
  router = new Router(companyRoutes(accounts), [])
  // Port 0 lets the system choose a free one, so runs side by side do not collide.
  base = `http://127.0.0.1:${await router.listen(0)}/api/enterprise`
  // `asBoss` needs this account in nearly every test, so it is made before the test body runs.
  await person('boss', 'owner')
})
afterEach(async () => {
  // The server stops first so that no request meets a closed database, and the database closes
  // before its folder is deleted.
  await router.close()
  accounts.database.close()
  rmSync(folder, { recursive: true })
})

type Person = Awaited<ReturnType<typeof person>>

async function person(name: string, role?: CompanyRole, teamId?: string) {
  const email = `${name}@example.com`
  // `create` may give nothing; the test then fails here and not later at a missing id.
  const account = (await accounts.create(email, 'email')) ?? expect.unreachable()
  const someone = {
    id: account.id,
    ask: askAs(email),
    // Kept as a method so that a test can let someone join late, again or in another role.
    enter: (as: CompanyRole) => joinSampleCompany(accounts, email, as),
  }
  // Without a role the account exists but stays outside the company.
  if (role) someone.enter(role)
  if (teamId) await moveTo(someone, teamId)
  return someone
}

const askAs = (email: string) => async (method: string, path: string, body?: object) => {
  // The account is looked up at each call and not when the function is made, so `asBoss` can be
  // defined before any account exists.
  const account = accounts.find(email) ?? expect.unreachable()
  const headers = { Authorization: `Bearer ${accounts.openSession(account).access_token}` }
  const response = await fetch(base + path, { method, headers, body: body && JSON.stringify(body) })
  return response.json()
}
const asBoss = askAs('boss@example.com')
const moveTo = ({ id }: { id: string }, teamId: string) =>
  asBoss('PATCH', '/members', { userId: id, teams: [{ teamId, isLead: false }] })

/**
 * Inserts a meeting of 60 seconds that is not deleted. Its date decides whether it lies before or
 * after the owner's joining.
 */
function upload({ id }: Person, date = TOMORROW): string {
  const meeting = randomUUID()
  accounts.database.prepare('INSERT INTO meetings VALUES (?, ?, ?, 60, NULL)').run(meeting, id, date)
  return meeting
}
/** Uploaded meetings arrive sealed, so "no_key" stands for an open door. */
const opens = async ({ ask }: Person, meeting: string) =>
  (await ask('GET', `/meetings/${meeting}`)).error === 'no_key'

test('joining, also once more, opens nothing that was recorded alone', async () => {
  const ben = await person('ben', 'member')
  const nina = await person('nina')
  // Dated long before nina joins, so ben must not get to it even once they are colleagues.
  const alone = upload(nina, '2020-01-01T00:00:00.000Z')
  nina.enter('member')
  const shared = upload(nina)
  expect([await opens(ben, alone), await opens(ben, shared)]).toEqual([false, true])

  await asBoss('DELETE', `/members?userId=${nina.id}`)
  expect(await opens(ben, shared)).toBe(false)
  // One second in the past puts it before the second joining that follows; the default date would
  // put it after.
  const away = upload(nina, new Date(Date.now() - 1000).toISOString())
  nina.enter('member')
  // Joining again reopens what was shared before, but not what was recorded while away.
  expect([await opens(ben, away), await opens(ben, shared)]).toEqual([false, true])
  const { rows } = await asBoss('GET', '/audit?action=member')
  expect(rows).toContainEqual(expect.objectContaining({ action: 'member.remove', target_name: 'nina' }))
})

test('a new role leaves the team and the default as they were', async () => {
  const nina = await person('nina', 'member', PRODUCT)
  await nina.ask('PUT', '/my-default', { visibility: 'participants' })
  // The second joining must change the role alone: the team given by the boss and nina's own
  // default have to survive it.
  nina.enter('lead')
  expect(await nina.ask('GET', '/me')).toMatchObject({ role: 'lead', myDefault: 'participants' })
  expect(await nina.ask('GET', '/my-access')).toMatchObject({ teams: [{ id: PRODUCT }] })
})

// Each case is a change that could bring pat, who is in the product team, within reach of meetings
// nina made while in another team.
test.each<[string, (nina: Person) => Promise<unknown>]>([
  ['its owner moves to that team', nina => moveTo(nina, PRODUCT)],
  [
    'its team is deleted and the owner joins that one',
    async nina => {
      await asBoss('DELETE', `/teams?id=${SALES}`)
      await moveTo(nina, PRODUCT)
    },
  ],
  ["the company's default is widened", () => asBoss('PATCH', '/policy', { default_visibility: 'company' })],
])('a meeting of another team stays closed when %s', async (_, change) => {
  const nina = await person('nina', 'member')
  const pat = await person('pat', 'member', PRODUCT)
  // One meeting gets an explicit visibility and the other keeps the default it was uploaded under,
  // because a change of policy could affect the two differently.
  const chosen = upload(nina)
  const byDefault = upload(nina)
  await nina.ask('PUT', `/meetings/${chosen}/visibility`, { visibility: 'team' })
  const doors = async () => [await opens(pat, chosen), await opens(pat, byDefault)]
  // Both must be closed beforehand too, or the last check would say nothing about the change.
  expect(await doors()).toEqual([false, false])
  await change(nina)
  expect(await doors()).toEqual([false, false])
})

test('adding a colleague to a meeting leaves out who has left the company, and nobody else', async () => {
  const nina = await person('nina', 'member')
  const [ben, cora, dan] = [
    await person('ben', 'member', PRODUCT),
    await person('cora', 'member', PRODUCT),
    await person('dan', 'member', PRODUCT),
  ]
  const meeting = upload(nina)
  await nina.ask('PUT', `/meetings/${meeting}/visibility`, { visibility: 'participants' })
  // Sends the complete list of people each time, not only the new ones.
  const openTo = (...people: Person[]) =>
    nina.ask('PUT', `/meetings/${meeting}/participants`, { userIds: people.map(({ id }) => id) })
  await openTo(ben, cora)
  await asBoss('DELETE', `/members?userId=${cora.id}`)
  // Cora is still in the list sent but has been removed from the company. She alone is dropped:
  // ben keeps his access and dan gains his.
  expect(await openTo(ben, cora, dan)).toEqual({ participantUserIds: [ben.id, dan.id] })
  expect([await opens(ben, meeting), await opens(dan, meeting)]).toEqual([true, true])
})

test('whoever joins after the sales team was deleted is in no team', async () => {
  await asBoss('DELETE', `/teams?id=${SALES}`)
  const nina = await person('nina', 'member')
  const ben = await person('ben', 'member')
  const meeting = upload(nina)
  // Neither of them has a team now, and two people without a team must not count as being in the
  // same one.
  await nina.ask('PUT', `/meetings/${meeting}/visibility`, { visibility: 'team' })
  expect(await opens(ben, meeting)).toBe(false)
})

test('a category that is tightened closes the meetings that have it, for good', async () => {
  const nina = await person('nina', 'executive')
  const eve = await person('eve', 'executive')
  const meeting = upload(nina)
  const { policy } = await asBoss('GET', '/policy')
  const tighten = (visibility: string) => {
    // Gives every restricted category the same visibility and leaves its other fields as they
    // were.
    const categories = policy.restricted_categories.map((each: object) => ({ ...each, visibility }))
    return asBoss('PATCH', '/policy', { restricted_categories: categories })
  }
  await tighten('executive')
  await nina.ask('PUT', `/meetings/${meeting}/category`, { category: 'hr_review' })
  // Shows that eve could get in at first, so that the refusal below comes from the tightening.
  expect(await opens(eve, meeting)).toBe(true)
  await tighten('participants')
  expect(await opens(eve, meeting)).toBe(false)
  // Loosening the category again must not reopen a meeting that was closed in between.
  await tighten('executive')
  expect(await opens(eve, meeting)).toBe(false)
})

test('an open invite takes the role of the latest one', async () => {
  await asBoss('POST', '/members/invite', { email: 'new@example.com', role: 'member' })
  // A second invite to the same address is reported as existing, and the list afterwards must hold
  // exactly one invite, with the later role.
  expect(await asBoss('POST', '/members/invite', { email: 'new@example.com', role: 'lead' })).toMatchObject({
    existing: true,
  })
  expect(await asBoss('GET', '/members/invites')).toMatchObject({ invites: [{ role: 'lead' }] })
})
