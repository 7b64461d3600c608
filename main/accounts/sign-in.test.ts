/*
 * Runs AuthService and AuthClient over real HTTP against a local backend on a loopback port, with
 * the key service mocked. beforeEach builds a new folder, backend and clock, so tests share no
 * accounts. start() builds an application over that folder, and calling it again within a test
 * acts as a restart that knows what the session file holds. Faults pushed to the router replace
 * its answers, and its request log shows what was sent. Backend and application read the same now,
 * so moving it ages tokens on both sides.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AuthState } from '../../common/auth.ts'
import { Accounts } from '../../local-services/accounts/accounts.ts'
import { accountRoutes } from '../../local-services/accounts/routes.ts'
import { type Fault, Router } from '../../local-services/router.ts'
import { AuthClient } from './auth-client.ts'
import { AuthService } from './auth-service.ts'
import type { KeyService } from './keys/key-service.ts'
import { authSessionPath, SessionFileStorage } from './session-storage.ts'
import { TableClient } from './table-client.ts'

const HOUR = 3_600_000
const TOKEN = '/backend/auth/v1/token'
const USER = '/backend/auth/v1/user'

let router: Router
let accounts: Accounts
let webBase: string
let userData: string
let now: number
let reports: string[]

beforeEach(async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
  // The clock is passed as a function, so the backend follows later changes of now, which gets its
  // value further down.
  accounts = new Accounts(folder, () => now)
  router = new Router(accountRoutes(accounts, true), [])
  webBase = `http://127.0.0.1:${await router.listen(0)}`
  userData = folder
  now = 1_700_000_000_000
  reports = []
})
afterEach(() => router.close())

/** The application after a start: what was on disk is all it knows. */
function start(request: typeof fetch = fetch) {
  const service = { url: `${webBase}/backend`, publicKey: 'local', fetch: request }
  const session = new AuthClient(service, new SessionFileStorage(authSessionPath(userData)), () => now)
  // These mocks show which path AuthService took: new keys after a sign-up, an unlock after a
  // login, or the migration of an older account.
  const keys = {
    fetchSignupMode: vi.fn(async () => 'standard'),
    createKeysForNewAccount: vi.fn(async () => 'standard'),
    unlockAfterLogin: vi.fn(async () => 'unlocked'),
    migrateLegacyAccount: vi.fn(async () => {}),
  }
  const auth = new AuthService({
    configured: true,
    session,
    tables: new TableClient(service, session),
    keys: keys as unknown as KeyService,
    webBase,
    fetch: request,
    now: () => now,
    reportAuthFailure: (email, reason) => reports.push(`${email}: ${reason}`),
  })
  // Collects the email of each announced state; a sign-out adds null.
  const heard: Array<string | null> = []
  auth.onChange((state: AuthState) => heard.push(state.email))
  return { auth, session, keys, heard }
}

/**
 * Compares by prefix because a recorded path includes its query, which the password reset test
 * reads.
 */
const requestsTo = (path: string) => router.requests.filter(request => request.path.startsWith(path))
const goWrong = (fault: Fault) => router.faults.push(fault)

test('an account is there at the next start, in a file that only the user can read', async () => {
  const { auth, keys } = start()
  const state = await auth.signUp('ann@example.org', 'correct horse')
  expect(state).toMatchObject({ signedIn: true, email: 'ann@example.org' })
  expect(keys.createKeysForNewAccount.mock.calls[0]).toContain(state.userId)

  const file = authSessionPath(userData)
  // Widens the mode on purpose. Writing over an existing file keeps its mode, so the next sign-in
  // has to set 0600 itself rather than rely on the mode given at creation.
  chmodSync(file, 0o644)
  await auth.signIn('ann@example.org', 'correct horse')
  // The mask drops the file type bits: 0o100600 & 0o777 is 0o600.
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(start().auth.getState()).toEqual(state)
  expect(JSON.stringify(router.requests)).not.toContain('correct horse')

  auth.signOut()
  expect(existsSync(file)).toBe(false)
  // Empty, not JSON, the wrong shape, an entry without a session, and JSON that was cut off: a
  // start must survive them all and come up signed out.
  for (const damaged of ['', '\u0001binary', '[]', '{"pellwyn-auth":"{}"}', '{"pellwyn-auth":']) {
    writeFileSync(file, damaged)
    expect(start().auth.getState().signedIn).toBe(false)
  }
})

test('an older account is known by the typed password once, then by the derived one', async () => {
  // Created directly at the backend with the password as typed, which is what makes this an older
  // account: a sign-up through the application would register the derived one.
  await accounts.create('old@example.org', 'email', 'typed one')
  const { auth, session, keys } = start()
  // Plays the part of the migration by replacing the password at the backend, so the last check
  // finds that the typed one no longer opens the account.
  keys.migrateLegacyAccount.mockImplementationOnce(async () => {
    await session.updatePassword('stands for the derived one')
  })
  await auth.signIn('old@example.org', 'typed one')
  expect(keys.migrateLegacyAccount).toHaveBeenCalledOnce()
  expect(keys.unlockAfterLogin).not.toHaveBeenCalled()
  expect(await accounts.withPassword('old@example.org', 'typed one')).toBeNull()
})

test.each<[string, () => void, RegExp]>([
  ['wrong password', () => {}, /^Invalid login credentials$/],
  ['no answer', () => router.close(), /^Tavrine could not be reached/],
  [
    'sign-in page of a foreign network',
    () => goWrong({ path: TOKEN, status: 200, body: '<html>' }),
    /unavailable/,
  ],
  ['error page', () => goWrong({ path: TOKEN, status: 400, body: '<html>' }), /unavailable/],
  [
    'half an answer',
    () => goWrong({ path: TOKEN, status: 200, body: '{"access_token":"x"}' }),
    /unavailable/,
  ],
  ['limit', () => goWrong({ path: TOKEN, status: 429, body: '{"msg":"Too many"}' }), /^Too many$/],
])('%s: its own sentence, and the account stays as it was', async (_, goes, sentence) => {
  const { auth, keys, heard } = start()
  const before = await auth.signUp('ann@example.org', 'correct horse')
  const file = readFileSync(authSessionPath(userData), 'utf8')
  // Emptied in place, because the listener keeps pushing to this same array; what the sign-up
  // announced must not count below.
  heard.length = 0
  // The fault comes after the sign-up, which needs the token and network paths intact.
  goes()
  await expect(auth.signIn('ann@example.org', 'wrong horse')).rejects.toThrow(sentence)
  expect(auth.getState()).toEqual(before)
  expect(readFileSync(authSessionPath(userData), 'utf8')).toBe(file)
  expect(heard).toEqual([])
  expect(keys.unlockAfterLogin).not.toHaveBeenCalled()
  // Picks out the first row, whose pattern is the one that matches this text. A refused password
  // is reported; an unreachable or garbled backend and a limit are not.
  const refused = sentence.test('Invalid login credentials')
  expect(reports).toEqual(refused ? ['ann@example.org: Invalid login credentials'] : [])
})

test('a clock that spoils every certificate is named', async () => {
  // Node's fetch hides the TLS error code in the cause, so the message alone would look like any
  // lost connection.
  const expired = new TypeError('fetch failed', { cause: { code: 'CERT_NOT_YET_VALID' } })
  const { auth } = start(() => Promise.reject(expired))
  await expect(auth.signIn('ann@example.org', 'x')).rejects.toThrow('Check the date and time')
})

test('sign-up: a taken address and one to be confirmed leave nobody signed in and no keys', async () => {
  const { auth, keys } = start()
  await accounts.create('ann@example.org', 'email', 'x')
  await expect(auth.signUp('ann@example.org', 'other')).rejects.toThrow('already registered')
  // A user without tokens is the answer to a sign-up that still waits for confirmation by email.
  goWrong({ path: '/backend/auth/v1/signup', status: 200, body: '{"id":"1","email":"b@example.org"}' })
  await expect(auth.signUp('b@example.org', 'other')).rejects.toThrow('Check your email to confirm')
  expect(auth.getState().signedIn).toBe(false)
  expect(keys.createKeysForNewAccount).not.toHaveBeenCalled()
})

test.each<[string, Fault[], 'same' | 'new' | 'none', number]>([
  ['accepted', [], 'same', 1],
  ['server fault: asked again next time', [{ path: USER, status: 500 }], 'same', 2],
  ['refused, renewed', [{ path: USER, status: 401 }], 'new', 1],
  [
    'refused, refresh refused',
    [
      { path: USER, status: 403 },
      { path: TOKEN, status: 400 },
    ],
    'none',
    1,
  ],
  [
    'refused, refresh unanswered',
    [
      { path: USER, status: 401 },
      { path: TOKEN, status: 503 },
    ],
    'same',
    2,
  ],
])('the live token, %s', async (_, faults, expected, checks) => {
  const { auth, session, heard } = start()
  await auth.signUp('ann@example.org', 'x')
  const token = session.session?.accessToken
  // Time moves on once and then stands still. In the accepted row the first call asks the backend
  // and the second relies on that answer, which makes one request for two calls.
  now += 300_000
  faults.forEach(goWrong)
  const live = await auth.liveAccessToken()
  if (expected === 'same') expect(live).toBe(token)
  else if (expected === 'none') expect(live).toBeNull()
  else expect(live).toBe(session.session?.accessToken)
  expect(auth.getState().signedIn).toBe(expected !== 'none')
  if (expected === 'none') expect(heard.at(-1)).toBeNull()
  // With the faults gone, the second call shows what the first left behind. An inconclusive answer
  // must not pass for a check, so those rows count 2; a renewed or ended session needs no further
  // request and stays at 1.
  router.faults.length = 0
  await auth.liveAccessToken()
  expect(requestsTo(USER)).toHaveLength(checks)
})

test('a session outlives its token, a lost answer, and a clock that was set back', async () => {
  const { auth, session } = start()
  await auth.signUp('ann@example.org', 'x')
  const { refreshToken = '' } = session.session ?? {}
  // Renews behind the application's back, as if the answer had been lost on the way: the backend
  // has moved on while the application still holds the old refresh token.
  accounts.renewSession(refreshToken)
  now += HOUR
  const token = await session.accessToken()
  expect(token).toBeTruthy()
  // The token was issued at one hour past the start and the clock now shows 23 hours before it.
  // Trusting the expiry alone would keep that token for a day too long, so a new one is expected.
  now -= 24 * HOUR
  expect(await session.accessToken()).not.toBe(token)
  expect(start().auth.getState().signedIn).toBe(true)
  await expect(session.adoptSession(refreshToken)).rejects.toThrow('Invalid Refresh Token')
})

test('answers that belong to an earlier account change nothing', async () => {
  let release = () => {}
  const held = new Promise<void>(resolve => {
    release = resolve
  })
  let hold = false
  const { auth, session } = start(async (...request) => {
    // Takes the flag before the first await, so one request is held and those after it pass. The
    // backend has already handled the held request; just its answer is late.
    const wait = hold
    hold = false
    const response = await fetch(...request)
    if (wait) await held
    return response
  })
  await auth.signUp('ann@example.org', 'x')
  hold = true
  // Not awaited: the renewal belongs to Ann, and its answer is let through after Ben has signed
  // in.
  const refresh = session.refresh()
  auth.signOut()
  const ben = await auth.signUp('ben@example.org', 'x')

  auth.signOut()
  hold = true
  const late = auth.signIn('ann@example.org', 'x')
  // The cleared flag shows that Ann's request is out. Without this wait Ben's sign-in could be the
  // one held, and the test would hang, since release comes after it.
  await vi.waitFor(() => expect(hold).toBe(false))
  await auth.signIn('ben@example.org', 'x')
  release()
  await refresh
  await expect(late).rejects.toThrow('Sign in failed')
  expect(auth.getState()).toEqual(ben)
})

test('a forgotten password is reset by letter; without our own letter the standard one is asked for', async () => {
  const { auth } = start()
  await accounts.create('ann@example.org', 'email', 'x')
  await auth.resetPassword('ann@example.org', 'ja')
  const letters = await (await fetch(`${webBase}/control/letters`)).json()
  expect(letters).toMatchObject([
    { to: 'ann@example.org', link: expect.stringContaining('/reset?lang=ja#token=') },
  ])

  // A 404 stands for a backend that has no letter of its own, which sends the service to the
  // standard recover route with the reset page as an encoded query value.
  goWrong({ path: '/api/auth/reset-email', status: 404 })
  await auth.resetPassword('ann@example.org')
  expect(requestsTo('/backend/auth/v1/recover')[0]?.path).toContain(encodeURIComponent(`${webBase}/reset`))
})
