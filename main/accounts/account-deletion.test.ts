/*
 * Plays through account deletions whose request or answer gets lost, and checks what is left of
 * the sign-in, the account's key file and the note of the deletion. `start()` stands for one run
 * of the application: calling it again on the same backend and data folder acts as a restart. The
 * variable `lost` is read at each request, so a test can cut the connection and restore it while
 * an application is running.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { DAY_MS } from '../../common/clock.ts'
import { startBackend, startSignIn } from '../../tests/support/accounts.ts'
import { backendWith } from '../../tests/support/backend.ts'
import { AccountDeletion } from './account-deletion.ts'
import { DeletedAccounts } from './deleted-accounts.ts'

const ANN = 'ann@example.org'
const PASSWORD = 'correct horse'

let backend: Awaited<ReturnType<typeof startBackend>>
/** Whether the answer of a deletion gets lost after the backend has done it, or the request before. */
let lost: 'answer' | 'request' | 'everything' | undefined
/**
 * The account whose files are checked. Only `signedUp()` sets it, so it keeps the old account's id
 * when a test signs up again directly.
 */
let id: string

/** The application after a start. */
function start() {
  const request: typeof fetch = async (url, options) => {
    const isDeletion = String(url).endsWith('/api/account/delete')
    // Thrown before the request is sent, so the backend hasn't deleted anything. The throw below
    // comes after its answer, when the deletion is already done.
    if (lost === 'everything' || (lost === 'request' && isDeletion)) throw new TypeError('fetch failed')
    const response = await fetch(url, options)
    if (lost === 'answer' && isDeletion) throw new TypeError('fetch failed')
    return response
  }
  const signIn = startSignIn(backend, request)
  // Read anew for each request, because the token changes with the session.
  const token = () => signIn.session.session?.accessToken ?? null
  const { userData, webBase } = backend
  const api = backendWith(webBase, request, token)
  const files = new DeletedAccounts(userData)
  return { ...signIn, deletion: new AccountDeletion(signIn.auth, signIn.session, api, files, userData) }
}

const file = () => join(backend.userData, `mk-${id}.bin`)
const notedIn = () => existsSync(join(backend.userData, 'account-deletion.json'))

async function signedUp() {
  const app = start()
  id = (await app.auth.signUp(ANN, PASSWORD)).userId ?? ''
  writeFileSync(file(), '')
  return app
}

beforeEach(async () => {
  lost = undefined
  backend = await startBackend()
})

test('an account whose deletion was not answered is found to be gone at once', async () => {
  const { deletion, auth } = await signedUp()
  lost = 'answer'
  // The typed address has a leading space and capitals, and still matches. The lost answer is
  // unclear, so `delete` asks whether the account exists, learns that it doesn't, and finishes.
  expect(await deletion.delete(` ${ANN.toUpperCase()}`)).toBe('deleted')
  expect(await deletion.news()).toEqual({ userId: id, email: ANN, isDeleted: true })
  expect([auth.getState().signedIn, existsSync(file()), notedIn()]).toEqual([false, false, false])
})

test('without a connection it is found to be gone at the next start, or when the sign-in ends', async () => {
  for (const settle of ['start', 'sign-in screen']) {
    const before = await signedUp()
    lost = 'answer'
    // Fails just the first check, the one inside `delete`. `hasAccount` then gives null, so the
    // outcome stays "error", and the note and the key file must both remain.
    vi.spyOn(before.session, 'checkToken').mockRejectedValueOnce(new TypeError('fetch failed'))
    expect(await before.deletion.delete(ANN)).toBe('error')
    expect([existsSync(file()), notedIn()]).toEqual([true, true])
    lost = undefined
    const app = settle === 'start' ? start() : before
    if (settle === 'start') await app.deletion.resume()
    else await app.session.refresh().catch(() => {})
    expect(await app.deletion.news()).toMatchObject({ isDeleted: true })
    expect([app.auth.getState().signedIn, existsSync(file()), notedIn()]).toEqual([false, false, false])
  }
})

test.each([0, 30])('an account that was deleted elsewhere %i days ago leaves nothing here', async days => {
  const { deletion, session, auth } = await signedUp()
  backend.accounts.delete({ id, email: ANN })
  // Only `Date` is faked; timers stay real, so that requests can still complete.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * DAY_MS })
  onTestFinished(() => void vi.useRealTimers())
  await session.refresh().catch(() => {})
  expect(await deletion.news()).toEqual({ userId: id, email: ANN, isDeleted: true })
  expect([auth.getState().signedIn, existsSync(file())]).toEqual([false, false])
})

test('a deletion that never arrived leaves the account and its files', async () => {
  const { deletion } = await signedUp()
  lost = 'request'
  expect(await deletion.delete(ANN)).toBe('error')
  const next = start()
  // The account answers, so `resume` knows that it isn't gone and removes the note without
  // touching the files.
  await next.deletion.resume()
  expect([next.auth.getState().signedIn, existsSync(file()), notedIn()]).toEqual([true, true, false])
})

test('when nobody can say, the sign-in screen does, until a sign-in shows it', async () => {
  const { deletion } = await signedUp()
  lost = 'answer'
  // `hasAccount` knows two codes, and this is neither, so it gives null. The deletion is then
  // neither finished nor forgotten.
  vi.spyOn(backend.accounts, 'refusalOf').mockReturnValue('bad_jwt')
  expect(await deletion.delete(ANN)).toBe('error')
  lost = undefined
  const next = start()
  await next.deletion.resume()
  // Ends the session without proof that the account is gone. `news` gives null while somebody is
  // signed in, so this has to come first.
  await next.session.refresh().catch(() => {})
  expect(await next.deletion.news()).toEqual({ userId: id, email: ANN, isDeleted: false })
  expect(existsSync(file())).toBe(true)

  // A new account id with the old address shows that the old account is gone. Its files are
  // removed in the background after the sign-up, which is why the next line waits.
  await next.auth.signUp(ANN, PASSWORD)
  await vi.waitFor(() => expect([existsSync(file()), notedIn()]).toEqual([false, false]))
})

test('a clear refusal is the end of it', async () => {
  const { deletion, auth } = await signedUp()
  // "ownsTeam" is neither "error" nor "expired", so `delete` doesn't ask about the account and
  // drops the note at once.
  backend.router.faults.push({ path: '/api/account/delete', status: 409, body: '{"reason":"owns_team"}' })
  expect(await deletion.delete(ANN)).toBe('ownsTeam')
  expect([auth.getState().signedIn, notedIn()]).toEqual([true, false])
})
