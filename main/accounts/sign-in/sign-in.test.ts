/*
 * Runs sign-in, sign-up, password reset and token renewal against a local backend that is started
 * anew for each test. Every `start()` builds another sign-in over the same backend and user data
 * folder, so a second call plays the next start of the app and finds what the first one stored.
 * Tests steer the backend through its clock and its list of faults, then compare the returned
 * state, the session file, the recorded requests and the calls that reached the mocked `keys`.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Fault } from '../../../local-services/router.ts'
import { startBackend, startSignIn } from '../../../tests/support/accounts.ts'
import { answerOf } from '../hosted-tables.ts'
import { authSessionPath } from '../session-storage.ts'

const HOUR = 3_600_000
const TOKEN = '/backend/auth/v1/token'
const USER = '/backend/auth/v1/user'

let backend: Awaited<ReturnType<typeof startBackend>>
beforeEach(async () => {
  backend = await startBackend()
})
const start = (request?: typeof fetch) => startSignIn(backend, request)
/**
 * Recorded paths include the query, so they are matched by their beginning.
 */
const requestsTo = (path: string) => backend.router.requests.filter(request => request.path.startsWith(path))
const goWrong = (fault: Fault) => backend.router.faults.push(fault)

test('an account is there at the next start, in a file that only the user can read', async () => {
  const { auth, keys } = start()
  const state = await auth.signUp('ann@example.org', 'correct horse')
  expect(state).toMatchObject({ signedIn: true, email: 'ann@example.org' })
  expect(keys.createKeysForNewAccount.mock.calls[0]).toContain(state.userId)

  const file = authSessionPath(backend.userData)
  // Widened on purpose: a mode given when writing counts only for a file that is being created, so
  // 0o600 after the next sign-in proves that an existing file is tightened too.
  chmodSync(file, 0o644)
  await auth.signIn('ann@example.org', 'correct horse')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(start().auth.getState()).toEqual(state)
  expect(JSON.stringify(backend.router.requests)).not.toContain('correct horse')

  auth.signOut()
  expect(existsSync(file)).toBe(false)
  // Empty, binary, the wrong kind of JSON, an entry without a session in it, and JSON that breaks
  // off: each has to read as signed out instead of making the start throw.
  for (const damaged of ['', '\u0001binary', '[]', '{"pellwyn-auth":"{}"}', '{"pellwyn-auth":']) {
    writeFileSync(file, damaged)
    expect(start().auth.getState().signedIn).toBe(false)
  }
})

test('a start with another backend leaves the sign-in to the next start with its own', async () => {
  const { auth } = start()
  const ours = await auth.signUp('ann@example.org', 'correct horse')
  // Shares the user data folder with `start()`; the address in third place is what sets the two
  // apart.
  const startElsewhere = () => startSignIn(backend, fetch, 'https://accounts.example.org').auth
  expect(startElsewhere().getState().signedIn).toBe(false)
  const theirs = await startElsewhere().signUp('ben@example.org', 'correct horse')
  // Ben's session was stored after Ann's, so this fails if one backend's entry overwrites the
  // other's. The sign-outs below check the same for removal.
  expect(start().auth.getState()).toEqual(ours)
  start().auth.signOut()
  expect(startElsewhere().getState()).toEqual(theirs)
  startElsewhere().signOut()
  expect(start().auth.getState().signedIn).toBe(false)
})

test("the account's own name is kept until the user signs out", async () => {
  // Bound before the spy takes its place; calling `userAnswer` by name inside the mock would call
  // the mock again without end.
  const user = backend.accounts.userAnswer.bind(backend.accounts)
  // The blank `full_name` has to be passed over, and `name` comes trimmed and ahead of
  // `display_name`, which gives "Ann Lee".
  const user_metadata = { full_name: ' ', name: ' Ann Lee ', display_name: 'ann' }
  vi.spyOn(backend.accounts, 'userAnswer').mockImplementation(id => ({ ...user(id), user_metadata }))
  const { auth } = start()
  await auth.signUp('ann@example.org', 'correct horse')
  expect(start().auth.accountName()).toBe('Ann Lee')
  auth.signOut()
  expect(auth.accountName()).toBeNull()
})

test('an older account is known by the typed password once, then by the derived one', async () => {
  // Created directly in the backend, so the account has the typed password itself and the derived
  // one is refused at first.
  await backend.accounts.create('old@example.org', 'email', 'typed one')
  const { auth, session, keys } = start()
  // Plays the migration's part of replacing the password while the session is signed in.
  // Afterwards the backend must refuse the typed one.
  keys.migrateLegacyAccount.mockImplementationOnce(async () => {
    await session.updatePassword('stands for the derived one')
  })
  await auth.signIn('old@example.org', 'typed one')
  expect(keys.migrateLegacyAccount).toHaveBeenCalledOnce()
  expect(keys.unlockAfterLogin).not.toHaveBeenCalled()
  expect(await backend.accounts.withPassword('old@example.org', 'typed one')).toBeNull()
})

// The second column holds functions because `backend` is not yet set when the table is built; each
// runs only after the sign-up has succeeded.
test.each<[string, () => void, RegExp]>([
  ['wrong password', () => {}, /^Invalid login credentials$/],
  ['no answer', () => backend.router.close(), /^Tavrine could not be reached/],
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
  const { auth, keys, heard, reports } = start()
  const before = await auth.signUp('ann@example.org', 'correct horse')
  const file = readFileSync(authSessionPath(backend.userData), 'utf8')
  // Forgets what the sign-up announced, so whatever is heard from here on comes from the failed
  // attempt.
  heard.length = 0
  goes()
  await expect(auth.signIn('ann@example.org', 'wrong horse')).rejects.toThrow(sentence)
  expect(auth.getState()).toEqual(before)
  expect(readFileSync(authSessionPath(backend.userData), 'utf8')).toBe(file)
  expect(heard).toEqual([])
  expect(keys.unlockAfterLogin).not.toHaveBeenCalled()
  // Of all the patterns in the table only that of the wrong password matches this text, so the
  // other rows expect no report.
  const refused = sentence.test('Invalid login credentials')
  expect(reports).toEqual(refused ? ['ann@example.org: Invalid login credentials'] : [])
})

test('a clock that spoils every certificate is named', async () => {
  // Node.js's fetch says just "fetch failed" and keeps the reason in `cause`, so the code has to
  // be read from there.
  const expired = new TypeError('fetch failed', { cause: { code: 'CERT_NOT_YET_VALID' } })
  const { auth } = start(() => Promise.reject(expired))
  await expect(auth.signIn('ann@example.org', 'correct horse')).rejects.toThrow('Check the date and time')
})

test('sign-up: a taken address and one to be confirmed leave nobody signed in and no keys', async () => {
  const { auth, keys } = start()
  await backend.accounts.create('ann@example.org', 'email', 'x')
  await expect(auth.signUp('ann@example.org', 'another one')).rejects.toThrow('already registered')
  // A success that names a user but brings no access token: the address still has to be confirmed.
  goWrong({ path: '/backend/auth/v1/signup', status: 200, body: '{"id":"1","email":"b@example.org"}' })
  await expect(auth.signUp('b@example.org', 'another one')).rejects.toThrow('Check your email to confirm')
  expect(auth.getState().signedIn).toBe(false)
  expect(keys.createKeysForNewAccount).not.toHaveBeenCalled()
})

// The number counts requests to `USER` over both calls of `liveAccessToken`. An accepted token is
// checked once and the second call relies on that; a 500 is no verdict, so the token is kept and
// checked again, which makes 2.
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
    2,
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
  await auth.signUp('ann@example.org', 'correct horse')
  const token = session.session?.accessToken
  // Five minutes on, the token is still in date: the accepted row gets the same one back.
  backend.clock.now += 300_000
  faults.forEach(goWrong)
  const live = await auth.liveAccessToken()
  if (expected === 'same') expect(live).toBe(token)
  else if (expected === 'none') expect(live).toBeNull()
  else expect(live).toBe(session.session?.accessToken)
  expect(auth.getState().signedIn).toBe(expected !== 'none')
  if (expected === 'none') expect(heard.at(-1)).toBeNull()
  // With the faults gone the second call gets a true answer, so the count shows whether the first
  // verdict was remembered.
  backend.router.faults.length = 0
  await auth.liveAccessToken()
  expect(requestsTo(USER)).toHaveLength(checks)
})

test('a session outlives its token, a lost answer, and a clock that was set back', async () => {
  const { auth, session } = start()
  await auth.signUp('ann@example.org', 'correct horse')
  const { refreshToken = '' } = session.session ?? {}
  // Renews behind the client's back, as when the answer to a refresh is lost: the client still
  // holds the refresh token that has been used. An hour later it has to get a new access token
  // with it all the same.
  backend.accounts.renewSession(refreshToken)
  backend.clock.now += HOUR
  const token = await session.accessToken()
  expect(token).toBeTruthy()
  backend.clock.now -= 24 * HOUR
  expect(await session.accessToken()).not.toBe(token)
  expect(start().auth.getState().signedIn).toBe(true)
  // The same refresh token that was still good for a lost answer is refused once later renewals
  // have left it behind.
  await expect(session.adoptSession(refreshToken)).rejects.toThrow('Invalid Refresh Token')
})

test('answers that belong to an earlier account change nothing', async () => {
  let release = () => {}
  const held = new Promise<void>(resolve => {
    release = resolve
  })
  let hold = false
  const { auth, session } = start(async (...request) => {
    // Read and cleared before the first await, so exactly one request is held. It waits after
    // `fetch`, which means that the backend has already acted and only its answer is late.
    const wait = hold
    hold = false
    const response = await fetch(...request)
    if (wait) await held
    return response
  })
  await auth.signUp('ann@example.org', 'correct horse')
  hold = true
  // Not awaited here, since it can't finish before `release()` at the end of the test.
  const refresh = session.refresh()
  auth.signOut()
  const ben = await auth.signUp('ben@example.org', 'correct horse')

  auth.signOut()
  hold = true
  const late = auth.signIn('ann@example.org', 'correct horse')
  // Shows that Ann's request has taken the flag. If Ben's sign-in began earlier, his request could
  // be the held one, and its await would block the line that releases it.
  await vi.waitFor(() => expect(hold).toBe(false))
  await auth.signIn('ben@example.org', 'correct horse')
  release()
  await refresh
  await expect(late).rejects.toThrow('Sign in failed')
  expect(auth.getState()).toEqual(ben)
})

test('a forgotten password is reset by letter; without our own letter the standard one is asked for', async () => {
  const { auth } = start()
  await backend.accounts.create('ann@example.org', 'email', 'x')
  await auth.resetPassword('ann@example.org', 'ja')
  const letters = await (await fetch(`${backend.webBase}/control/letters`)).json()
  expect(letters).toMatchObject([
    { to: 'ann@example.org', link: expect.stringContaining('/reset?lang=ja#token=') },
  ])

  // Without our own letter the request falls back to the auth service, with the reset page as an
  // encoded address in the query.
  goWrong({ path: '/api/auth/reset-email', status: 404 })
  await auth.resetPassword('ann@example.org')
  expect(requestsTo('/backend/auth/v1/recover')[0]?.path).toContain(
    encodeURIComponent(`${backend.webBase}/reset`),
  )
})

test('the typed password goes out only where the derived one was refused and has never worked', async () => {
  const { auth, session } = start()
  const signIn = vi.spyOn(session, 'signInWithPassword')
  // Gives one boolean for each password that was tried, in order: true for the typed one, false
  // for another, derived one. Failures are swallowed because only the attempts matter.
  const triedWith = async (email: string, password: string, fault?: Fault) => {
    signIn.mockClear()
    if (fault) goWrong(fault)
    await auth.signIn(email, password).catch(() => {})
    return signIn.mock.calls.map(([, sent]) => sent === password)
  }
  expect(await triedWith('old@example.org', 'typed one')).toEqual([false, true])
  // This refusal is about the address and not the password, so there is no reason to send the
  // typed one after it.
  const body = '{"code":400,"error_code":"email_not_confirmed","msg":"Email not confirmed"}'
  expect(
    await triedWith('old@example.org', 'typed one', { path: TOKEN, status: 400, body, times: 1 }),
  ).toEqual([false])
  await auth.signUp('ann@example.org', 'correct horse')
  // The derived password has worked for this account since its sign-up, so a mistyped one must not
  // be sent as it was typed.
  expect(await triedWith('ann@example.org', 'correct hors')).toEqual([false])
  await expect(auth.signUp('ben@example.org', 'a')).rejects.toThrow('at least 6 characters')
})

test('a new password ends every other sign-in, which learns of it with its next request', async () => {
  const { auth, session } = start()
  await auth.signUp('ann@example.org', 'correct horse')
  // A folder of its own makes this a second device with a separate session file on the same
  // backend.
  const other = startSignIn({ ...backend, userData: mkdtempSync(join(backend.userData, 'other-')) })
  await other.auth.signIn('ann@example.org', 'correct horse')
  await session.updatePassword('another one')
  expect(await auth.liveAccessToken()).toEqual(expect.any(String))

  backend.clock.now += 60_000
  // Refuses just the next request, whatever its path. The renewal that follows reaches the real
  // backend, where the changed password has ended this session.
  goWrong({ path: '*', status: 401, body: '{"code":"PGRST301","message":"JWT expired"}', times: 1 })
  await expect(answerOf(other.auth.getClient().from('user_keys').select('*'))).rejects.toThrow()
  // The table request may fail before the session has been given up, hence the wait.
  await vi.waitFor(() => expect(other.auth.getState()).toMatchObject({ signedIn: false, hasEnded: true }))
  expect(auth.getState().signedIn).toBe(true)
})
