/*
 * Runs the key service together with sign-in against local services over HTTP, with the key files
 * in temporary folders. Each call of start() is one launch of the application: launches that share
 * a device are restarts of one computer, launches with new folders are different computers.
 * Failures come from faults queued at the router or from a device's hooks around its requests.
 * Retry timers are collected instead of run, so a test decides when a retry happens. Accounts,
 * router and captured console output are made anew before each test, and the checks compare what
 * the application reports with the database rows, key copies and files left behind.
 */
import { createHmac } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { KeyModeResult, UnlockResult } from '../../../bridge/e2ee.ts'
import { AAD_MK_RECOVERY, aadContentKey, KDF_RECORD, MK_CHECK_MESSAGE } from '../../../common/key-labels.ts'
import { Accounts } from '../../../local-services/accounts/accounts.ts'
import { accountRoutes } from '../../../local-services/accounts/routes.ts'
import { BlobStore } from '../../../local-services/blobs/blob-store.ts'
import { keyRoutes } from '../../../local-services/keys/routes.ts'
import { type Fault, Router } from '../../../local-services/router.ts'
import { meetingRoutes } from '../../../local-services/sync/meetings.ts'
import { backendWith } from '../../../tests/support/backend.ts'
import { AuthClient } from '../auth-client.ts'
import { AuthService } from '../auth-service.ts'
import { answerOf, createBackendClient } from '../hosted-tables.ts'
import {
  deriveAuthKeys,
  masterKeyFingerprint,
  newContentKey,
  newMasterKey,
} from '../sealing/key-derivation.ts'
import { newRecoveryCode } from '../sealing/recovery-code.ts'
import { wrapKey } from '../sealing/sealed.ts'
import { authSessionPath, SessionFileStorage } from '../session-storage.ts'
import { configureKeyEscrow } from './configure-escrow.ts'
import { KeyService } from './key-service.ts'
import type { KeyServiceOptions } from './key-state.ts'

const ESCROW = '/api/keys/escrow'
const MODE = '/api/keys/signup-mode'
const ROWS = '/backend/rest/v1/user_keys'
const MEETINGS = '/backend/rest/v1/meetings'
const ANN = 'ann@example.org'

let accounts: Accounts
let router: Router
let base: string
/**
 * Arguments of console.error and console.warn, kept so that a test can search them for secrets.
 */
let printed: unknown[][]

beforeEach(async () => {
  accounts = new Accounts(mkdtempSync(join(tmpdir(), 'tavrine-services-')))
  router = new Router(
    [
      ...accountRoutes(accounts),
      ...keyRoutes(accounts),
      ...meetingRoutes(new BlobStore(accounts, mkdtempSync(join(tmpdir(), 'tavrine-blobs-')))),
    ],
    [],
    true,
  )
  // Port 0 lets the system choose a free port, so the address is known only once the router
  // listens. start() reads it and must not be called earlier.
  base = `http://127.0.0.1:${await router.listen(0)}`
  printed = []
  for (const method of ['error', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation((...line) => void printed.push(line))
  }
})
afterEach(() => {
  router.close()
  vi.restoreAllMocks()
})

/**
 * With isAvailable false, KeyFiles writes the bare key bytes. A key file of another length is
 * handed to open, whose rejection makes readMasterKey return null.
 */
const noKeyRing: KeyServiceOptions['secureStorage'] = {
  isAvailable: async () => false,
  seal: () => Promise.reject(new Error('no key ring')),
  open: () => Promise.reject(new Error('no key ring')),
}

/**
 * One computer: its files and its network. A test passes the same object to start() again for a
 * restart, and the hooks then apply to both launches.
 */
interface Device {
  folder: string
  /** Called before each request; may fail it or hold it back. */
  onRequest?: (method: string, path: string) => unknown
  /** Called after each request that was answered; may lose the answer. */
  onAnswer?: (method: string, path: string) => unknown
}

/** The application on one computer, as a start wires it; another start with the same folder finds its files. */
function start(
  device: Device = { folder: mkdtempSync(join(tmpdir(), 'tavrine-')) },
  secureStorage = noKeyRing,
) {
  const request: typeof fetch = async (input, options) => {
    const about = [options?.method ?? 'GET', new URL(String(input)).pathname] as const
    // Looked up at each request, so a test can set, replace or clear a hook while the application
    // runs. An exception here looks like a failed connection and the server never sees the
    // request; a pending promise holds it back.
    await device.onRequest?.(...about)
    const response = await fetch(input, options)
    // The server has already acted by now, so an exception here loses the answer but not the
    // effect.
    await device.onAnswer?.(...about)
    return response
  }
  // Nothing in this list runs by itself. Tests read the delays and call work() to let a retry
  // happen.
  const timers: Array<{ work: () => void; delay: number }> = []
  const setTimer = ((work: () => void, delay: number) => {
    timers.push({ work, delay })
    return { unref: () => {} }
  }) as unknown as typeof setTimeout
  const service = { url: `${base}/backend`, publicKey: 'local', fetch: request }
  const session = new AuthClient(service, new SessionFileStorage(authSessionPath(device.folder), 'local'))
  const client = createBackendClient(service, session)
  const keys = new KeyService({ folder: device.folder, secureStorage, client, setTimer })
  const auth = new AuthService({ configured: true, session, tables: client, keys, webBase: base })
  const events: string[] = []
  // Not awaited, as setActiveUser works on while the sign-in returns. Tests that need its outcome
  // await another call or poll for it.
  auth.onChange(state => void keys.setActiveUser(state.userId, state.email))
  configureKeyEscrow({
    keys,
    auth,
    token: () => session.accessToken(),
    backend: backendWith(base, request),
    version: '1.3.72',
    folder: device.folder,
  })
  keys.onUnlock(() => events.push(keys.isUnlocked() ? 'unlocked' : 'locked'))
  /** What the start does for an account that is still signed in. */
  const resume = async () => {
    const { userId, email } = auth.getState()
    await keys.setActiveUser(userId, email)
    // Taken before the backend is asked for the keys, so the result tells whether the files on
    // this computer were enough to unlock.
    const atOnce = keys.isUnlocked()
    await keys.ensureServerKeys(userId ?? '')
    return atOnce
  }
  // Opens the session directly in the account store and adopts it by its refresh token. No
  // password is involved, so a wrap under a password cannot help to open the keys.
  const byGoogle = async (email: string) => {
    const account = accounts.find(email) ?? (await accounts.create(email, 'google'))
    const { refresh_token } = accounts.openSession(account ?? { id: '', email })
    const { user } = await session.adoptSession(refresh_token)
    return keys.bootstrapOAuthKeys(user.id)
  }
  return { device, auth, session, client, keys, timers, events, resume, byGoogle }
}

/**
 * A fault with times ends after that many hits. The others last until a test empties
 * router.faults, which is how the tests bring a service back.
 */
const goWrong = (fault: Fault) => router.faults.push(fault)
const rowOf = (email: string) =>
  accounts.database.prepare('SELECT * FROM user_keys WHERE user_id = ?').get(accounts.find(email)?.id ?? '')
/**
 * Counts the copies at the key service over all accounts, not just the one under test.
 */
const copies = () => accounts.database.prepare('SELECT mk FROM escrowed_keys').all().length
const fileNames = ({ device }: { device: Device }, part: string) =>
  readdirSync(device.folder).filter(name => name.includes(part))
/** They are written without anybody waiting for it. */
const expectMetrics = (app: { device: Device }, expected: string[]) =>
  vi.waitFor(() => expect(metrics(app)).toEqual(expected))
/**
 * Joins the parts that are present: a metric "unlock_source" with source "escrow" and no reason
 * becomes "unlock_source escrow".
 */
const metrics = (app: { device: Device }) =>
  JSON.parse(readFileSync(join(app.device.folder, 'key-events-queue.json'), 'utf8')).map(
    ({ metric, source, reason }: Record<string, string>) =>
      [metric, source, reason].filter(Boolean).join(' '),
  )
/** An e2ee account, as a backend without key service gives them, with its recovery code. */
async function signUpE2ee(app = start()) {
  // With times: 1 only this sign-up is affected; later questions about the mode get the usual
  // answer.
  goWrong({ path: MODE, status: 404, times: 1 })
  await app.auth.signUp(ANN, 'first password')
  return { app, code: app.keys.getPendingRecoveryCode() ?? '' }
}

// The restart unlocks from the key file, the other computer from the copy at the key service,
// since a Google sign-in brings no password that could open enc_mk_pw.
test('a new account opens at the next start, and on other computers without its password', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  expect(app.keys.status()).toMatchObject({ unlocked: true, mode: 'standard', hasPendingUserKeys: false })
  const key = app.keys.getMasterKey()!
  expect(rowOf(ANN)).toMatchObject({ mode: 'standard', enc_mk_rc: null, enc_mk_pw: expect.any(String) })
  for (const name of readdirSync(app.device.folder)) {
    // The mask drops the file type bits: a regular file with mode 0o100600 gives 0o600. The name
    // is passed along so that a failure tells which file it was.
    expect(statSync(join(app.device.folder, name)).mode & 0o777, name).toBe(0o600)
  }

  const again = start(app.device)
  expect(await again.resume()).toBe(true)
  expect(again.keys.getMasterKey()).toEqual(key)

  const other = start()
  expect(await other.byGoogle(ANN)).toBe('unlocked')
  expect(other.keys.getMasterKey()).toEqual(key)
  expect(other.events).toEqual(['unlocked'])
  app.auth.signOut()
  expect(app.keys.status()).toMatchObject({ unlocked: false, mode: null })

  // Requests to the key service are left out because a deposit has to carry the key. Everywhere
  // else, in the console output and in the other recorded requests, neither the password nor the
  // key may appear.
  const written = JSON.stringify([printed, router.requests.filter(({ path }) => path !== ESCROW)])
  for (const secret of ['first password', Buffer.from(key).toString('base64url')])
    expect(written).not.toContain(secret)
})

test('after a password reset the recovery code opens an e2ee account, typed as people type', async () => {
  const { app, code } = await signUpE2ee()
  // The row itself carries no mode here; status() reports such an account as "e2ee" further down.
  expect(rowOf(ANN)).toMatchObject({
    mode: null,
    enc_mk_pw: expect.any(String),
    enc_mk_rc: expect.any(String),
  })
  expect(copies()).toBe(0)
  const key = app.keys.getMasterKey()
  // Has the effect of a password reset: the login password changes while enc_mk_pw is still
  // wrapped under the first one. The second password therefore signs in but cannot open the keys.
  await app.session.updatePassword((await deriveAuthKeys(ANN, 'second password')).authPassword)

  const other = start()
  await other.auth.signIn(ANN, 'second password')
  expect(other.keys.status()).toMatchObject({ unlocked: false, needsRecoveryCode: true, mode: 'e2ee' })
  await expectMetrics(other, ['unlock_failed password wrong_password'])
  const before = rowOf(ANN)
  // One code is malformed, the other well formed but not this account's. Both give the same
  // message, and the row must stay untouched by either.
  for (const wrong of ['nonsense', newRecoveryCode().code]) {
    await expect(other.auth.unlockWithRecoveryCode(wrong)).rejects.toThrow(
      'That recovery code is not correct.',
    )
  }
  expect(rowOf(ANN)).toEqual(before)

  // a restart forgets the password key, so it has to be typed again
  const later = start(other.device)
  await later.resume()
  // Lower case, a long vowel mark in place of each hyphen, and quotation marks and a full stop
  // around it: reading the code has to see through all of these.
  const typed = `“${code.toLowerCase().replaceAll('-', 'ー')}”.`
  await expect(later.auth.unlockWithRecoveryCode(typed)).rejects.toMatchObject({
    code: 'password_needed',
  })
  // The password is checked before it is used to wrap the key. Otherwise a typing mistake would
  // leave a wrap that the real password cannot open.
  await expect(later.auth.unlockWithRecoveryCode(typed, 'secnd password')).rejects.toThrow(
    'password is not correct',
  )
  await later.auth.unlockWithRecoveryCode(typed, 'second password')
  expect(later.keys.getMasterKey()).toEqual(key)

  // No code is given here, so this opens only if the unlock before stored a new wrap under the
  // second password.
  const third = start()
  await third.auth.signIn(ANN, 'second password')
  expect(third.keys.getMasterKey()).toEqual(key)
})

test('a password reset of a standard account needs no code: the key is wrapped anew', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  await app.session.updatePassword((await deriveAuthKeys(ANN, 'second password')).authPassword)
  // This computer has no key file and finds a wrap under the old password. It gets the key from
  // the key service and stores a new wrap.
  await start().auth.signIn(ANN, 'second password')
  // With the key service out of reach, a computer without files can open the account only through
  // the wrap under the new password, which proves that it was stored.
  goWrong({ path: ESCROW, status: 503 })
  const offline = start()
  await offline.auth.signIn(ANN, 'second password')
  expect(offline.keys.isUnlocked()).toBe(true)
})

test('a new password that the backend could not wrap the key with is tried again', async () => {
  const { app } = await signUpE2ee()
  await app.session.updatePassword((await deriveAuthKeys(ANN, 'second password')).authPassword)
  const usual = start(app.device)
  await usual.resume()
  let fails = 2
  usual.device.onRequest = (method, path) => {
    // The count is lowered only for a PATCH of the row. With fails at 2, the first two such
    // requests see 2 and 1 and fail; the third sees 0 and goes through.
    if (method === 'PATCH' && path === ROWS && fails-- > 0) throw new TypeError('fetch failed')
  }
  await usual.auth.signIn(ANN, 'second password')
  for (const delay of [2000, 5000]) {
    await vi.waitFor(() => expect(usual.timers.map(timer => timer.delay)).toContain(delay))
    // splice empties the list before the work runs, so the timer found in the next round must be
    // one that this retry has set.
    for (const timer of usual.timers.splice(0)) timer.work()
  }
  // Polls with a new computer each time. The account has no copy at the key service, so only a
  // wrap under the second password can unlock it.
  await vi.waitFor(async () => {
    const fresh = start()
    await fresh.auth.signIn(ANN, 'second password')
    expect(fresh.keys.isUnlocked()).toBe(true)
  })

  // The count had dropped to zero or below, so the next PATCH fails once more. This time the user
  // is waiting for the change and gets an error, yet a retry is still queued and makes the new
  // password work.
  fails = 1
  const change = usual.auth.changePassword(ANN, 'second password', 'third password')
  await expect(change).rejects.toThrow('re-encrypting your keys failed')
  for (const timer of usual.timers.splice(0)) timer.work()
  await vi.waitFor(async () => {
    const fresh = start()
    await fresh.auth.signIn(ANN, 'third password')
    expect(fresh.keys.isUnlocked()).toBe(true)
  })
})

// The last column counts requests to the key service: an outage (503) is tried twice, a refusal
// (429) once. Both end in "e2ee" with a recovery code, since without a copy the account cannot be
// "standard". An unreadable answer about the mode alone does not prevent "standard", as the
// deposit still succeeds.
test.each<[string, Fault[], mode: string, deposits: number]>([
  [
    'unreachable key service',
    [
      { path: MODE, status: 500 },
      { path: ESCROW, status: 503 },
    ],
    'e2ee',
    2,
  ],
  ['refusal', [{ path: ESCROW, status: 429 }], 'e2ee', 1],
  ['unclear mode only', [{ path: MODE, status: 200, body: '<html>' }], 'standard', 1],
])('sign-up with an %s still gives a working account', async (_, faults, mode, deposits) => {
  faults.forEach(goWrong)
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  expect(app.keys.status()).toMatchObject({ unlocked: true, mode, hasPendingRecoveryCode: mode === 'e2ee' })
  expect(router.requests.filter(({ path }) => path === ESCROW)).toHaveLength(deposits)
  // An account that became "e2ee" at sign-up has null in the mode column.
  expect(rowOf(ANN)).toMatchObject({ mode: mode === 'e2ee' ? null : mode })
})

test('a row that the backend does not take waits, is tried again, and survives a restart', async () => {
  goWrong({ path: ROWS, status: 503 })
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  // The waits grow up to a minute and then stay there; the repeated last value checks that the
  // retries do not stop.
  for (const delay of [2000, 5000, 15_000, 60_000, 60_000]) {
    await vi.waitFor(() => expect(app.timers.filter(timer => timer.delay === delay)).not.toHaveLength(0))
    expect(app.keys.status()).toMatchObject({ unlocked: true, hasPendingUserKeys: true })
    // Emptying the list makes the next round wait for a newly set timer. Without that, the second
    // 60_000 would be met by the timer of the round before.
    const retry = app.timers.splice(0).findLast(timer => timer.delay === delay)
    retry?.work()
  }
  await vi.waitFor(() => expect(app.timers).not.toHaveLength(0))
  // The same folder without a backend: the key comes from its file, and the row waits in the
  // pending file.
  const again = start(app.device)
  await again.resume()
  expect(again.keys.isUnlocked()).toBe(true)
  router.faults.length = 0
  const online = start(app.device)
  await online.resume()
  expect(online.keys.status()).toMatchObject({ unlocked: true, hasPendingUserKeys: false, mode: 'standard' })
  expect(rowOf(ANN)).toBeTruthy()

  // the first chain comes late: the backend has the row, and it is ours
  app.timers.at(-1)?.work()
  // By now the row exists, stored by the later launch. The late retry has to recognise it as its
  // own and drop the pending state instead of treating it as a conflict.
  await vi.waitFor(() => expect(app.keys.status().hasPendingUserKeys).toBe(false))
  expect(app.keys.getMasterKey()).toEqual(online.keys.getMasterKey())
})

test.each([false, true])(
  'a crash before the copy was deposited; set up elsewhere since: %s',
  async elsewhere => {
    const app = start()
    await app.auth.signUp(ANN, 'first password')
    const key = app.keys.getMasterKey()
    const userId = app.keys.currentUserId()
    // Rebuilds the pending file from the stored row. The two columns set to undefined vanish in
    // JSON.stringify, and kdf is put back as an object.
    const pending = { ...rowOf(ANN), kdf: KDF_RECORD, updated_at: undefined, rc_confirmed_at: undefined }
    // Puts the backend in the state before the row and the copy arrived, while the key file stays
    // on the computer.
    accounts.database.exec('DELETE FROM user_keys; DELETE FROM escrowed_keys')
    writeFileSync(
      join(app.device.folder, `pending-user-keys-${userId}.json`),
      JSON.stringify({ ...pending, needs_escrow: true }),
    )
    const other = start()
    // Another computer makes keys of its own in the meantime, so the waiting row comes too late.
    if (elsewhere) await other.auth.setupMissingEncryptionKeys(ANN, 'first password')

    const again = start(app.device)
    await again.resume()
    expect(again.keys.status()).toMatchObject({ unlocked: true, hasPendingUserKeys: false, mode: 'standard' })
    // Keys already at the backend win over the waiting ones; otherwise the waiting key is
    // completed. In both cases a single copy remains at the key service.
    expect(again.keys.getMasterKey()).toEqual(elsewhere ? other.keys.getMasterKey() : key)
    expect(copies()).toBe(1)
  },
)

// The fault answers one request as a database without the columns would. The row is then sent
// again without them: the fingerprint is missing, but the recovery wrap has to be kept, as it is
// the way back after a lost password.
test('an older backend gets an e2ee row without the newer columns', async () => {
  goWrong({ path: ROWS, status: 400, body: '{"code":"42703","message":"no column"}', times: 1 })
  await signUpE2ee()
  expect(rowOf(ANN)).toMatchObject({ mode: null, mk_fp: null, enc_mk_rc: expect.any(String) })
})

test.each(['first password', null])(
  'of two computers that make keys at once, one wins (%s)',
  async password => {
    const [first, second] = [start(), start()]
    // the second one found an account without keys; before it stores its own, the first one's are there
    second.device.onRequest = async (method, path) => {
      // The hook acts just before the second computer stores its row, which puts the first
      // computer's row in place between its check and its write.
      if (method !== 'POST' || path !== ROWS) return
      // Removed before the work below, so the second computer's later requests pass without
      // starting the first one again.
      second.device.onRequest = undefined
      if (!password) return first.byGoogle(ANN)
      await first.auth.signIn(ANN, password)
      expect(first.keys.status()).toMatchObject({ unlocked: false, missingKeys: true })
      await first.auth.setupMissingEncryptionKeys(ANN, password)
    }
    // Has the password case make an "e2ee" account, so the second computer has a recovery code of
    // its own that must be dropped again.
    if (password) goWrong({ path: MODE, status: 404 })
    if (password) await second.auth.signUp(ANN, password)
    else await second.byGoogle(ANN)
    expect(first.keys.isUnlocked()).toBe(true)
    expect(second.keys.getMasterKey()).toEqual(first.keys.getMasterKey())
    // The second computer's code belongs to a key that lost, so showing it would have the user
    // save something that opens nothing.
    expect(second.keys.status()).toMatchObject({ hasPendingRecoveryCode: false, hasPendingUserKeys: false })
    // The losing key is renamed by setMasterKeyAside rather than deleted.
    expect(fileNames(second, 'mismatch')).toHaveLength(1)
  },
)

// A bare key file has 32 bytes. Of the other lengths, 31 and 33 lie directly beside that and 200
// far off; readMasterKey takes such content for sealed text, fails to open it and returns null.
test.each([31, 33, 200])(
  'a spoiled key file of %i bytes leaves the account locked, not broken',
  async length => {
    const { app } = await signUpE2ee()
    const [name = ''] = fileNames(app, 'mk-')
    writeFileSync(join(app.device.folder, name), new Uint8Array(length))
    const again = start(app.device)
    expect(await again.resume()).toBe(false)
    // An unreadable file counts like a missing one: the account is locked without an error, and
    // the password still opens it.
    expect(again.keys.status()).toMatchObject({ unlocked: false, mode: 'e2ee', unlockError: null })
    await again.auth.signIn(ANN, 'first password')
    expect(again.keys.isUnlocked()).toBe(true)
  },
)

test('a key on this computer that is not the account’s is set aside, never used', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  const key = app.keys.getMasterKey()
  const [name = ''] = fileNames(app, 'mk-')
  // The foreign key has the right length, so reading it succeeds. Only the comparison with the
  // account's row can show that it is the wrong one.
  writeFileSync(join(app.device.folder, name), newMasterKey())
  const again = start(app.device)
  await again.resume()
  expect(again.keys.getMasterKey()).toEqual(key)
  expect(fileNames(again, 'mismatch')).toHaveLength(1)
  // The order matters: first the key from the file is rejected, then the key service supplies the
  // right one.
  await expectMetrics(again, ['unlock_failed cache key_mismatch', 'unlock_source escrow'])
})

test('a key from a file leaves the computer only once the backend has confirmed it', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  const key = app.keys.getMasterKey()
  const [name = ''] = fileNames(app, 'mk-')
  writeFileSync(join(app.device.folder, name), newMasterKey())
  goWrong({ path: ROWS, status: 503 })
  const again = start(app.device)
  // Unlocks with the key from the file although it is the wrong one, because the backend cannot be
  // asked. getSharedKey withholds it for just that reason.
  expect(await again.resume()).toBe(true)
  expect(again.keys.getSharedKey()).toBeNull()
  router.faults.length = 0
  // Runs the queued check now that the rows can be read. The foreign key is replaced, and what is
  // shared afterwards is the account's own key.
  again.timers.at(-1)?.work()
  await vi.waitFor(() => expect(again.keys.getSharedKey()).toEqual(key))
})

test('new keys that reach the backend only after a restart may seal from then on', async () => {
  goWrong({ path: ROWS, status: 503 })
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  const again = start(app.device)
  await again.resume()
  // The key is right, but the backend has no row for it yet. It may be shared only after the retry
  // has stored the row.
  expect(again.keys.getSharedKey()).toBeNull()
  router.faults.length = 0
  for (const timer of again.timers.splice(0)) timer.work()
  await vi.waitFor(() => expect(again.keys.getSharedKey()).toEqual(app.keys.getMasterKey()))
})

type Started = ReturnType<typeof start>

async function byWebSite(app: Started, key: Uint8Array) {
  // expect.unreachable throws, so a missing account ends the test here and id is known to exist
  // below.
  const { id } = accounts.find(ANN) ?? expect.unreachable()
  await app.session.adoptSession(accounts.openSession({ id, email: ANN }).refresh_token)
  // The proof is an HMAC-SHA256 keyed with the master key over the check message and the user id,
  // which ties the key to this one account.
  const proof = createHmac('sha256', key)
    .update(MK_CHECK_MESSAGE + id)
    .digest('base64url')
  return app.keys.adoptHandoffKey(id, key, proof)
}

// Three ways to sign in, with one rule for all: a key that could not be compared with the row
// stays out of getSharedKey until a later check confirms it.
test.each<[string, (app: Started, key: Uint8Array) => Promise<unknown>]>([
  ['a password', app => app.auth.signIn(ANN, 'first password')],
  ['Google', app => app.byGoogle(ANN)],
  ['the web site', byWebSite],
])('a sign-in with %s while the keys cannot be read seals once they can', async (_, signIn) => {
  const first = start()
  await first.auth.signUp(ANN, 'first password')
  const key = first.keys.getMasterKey() ?? expect.unreachable()
  first.auth.signOut()
  goWrong({ path: ROWS, status: 503 })
  // The launch uses the folder of the first one, so the key file written at sign-up is there.
  const app = start(first.device)
  await signIn(app, key)
  expect(app.keys.getSharedKey()).toBeNull()
  router.faults.length = 0
  for (const timer of app.timers.splice(0)) timer.work()
  await vi.waitFor(() => expect(app.keys.getSharedKey()).toEqual(key))
})

test('a check of the key that comes after the sign-out changes nothing', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  goWrong({ path: ROWS, status: 503 })
  const again = start(app.device)
  await again.resume()
  again.auth.signOut()
  // The queued check now gets an answer from the backend, but for an account that is no longer
  // active.
  router.faults.length = 0
  for (const timer of again.timers.splice(0)) timer.work()
  // There is no event to wait for when nothing should happen, so real time passes here to let a
  // late check do its work. This is the global setTimeout, not the collected timers.
  await new Promise(resolve => setTimeout(resolve, 500))
  expect([again.keys.currentUserId(), again.keys.status().missingKeys]).toEqual([null, false])
})

test('the key is sealed by the key ring where there is one', async () => {
  const keyRing = {
    isAvailable: async () => true,
    // Reversing the text is enough to tell sealed content from plain, and open undoes it exactly.
    seal: async (text: string) => [...text].reverse().join(''),
    open: async (sealed: string) => [...sealed].reverse().join(''),
  }
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  const [name = ''] = fileNames(app, 'mk-')
  const file = join(app.device.folder, name)
  // No key ring in the first launch, so the file holds the 32 bare bytes.
  expect(readFileSync(file)).toHaveLength(32)
  const sealed = start(app.device, keyRing)
  // A file written before there was a key ring stays readable: its length is that of a key, so it
  // is returned without being passed to open.
  expect(await sealed.resume()).toBe(true)
  await sealed.auth.signIn(ANN, 'first password')
  await sealed.auth.changePassword(ANN, 'first password', 'second password')
  // Sealed content is base64url text: 32 bytes are 256 bits, which at 6 bits a character and
  // without padding makes 43 characters. The file has thus been written anew through the key ring.
  expect(readFileSync(file)).toHaveLength(43)
  expect(await start(app.device, keyRing).resume()).toBe(true)
})

test('a meeting that the key does not open locks nothing but itself', async () => {
  const { app } = await signUpE2ee()
  const id = 'meeting-1'
  // A content key wrapped under a master key that is not this account's, yet bound to the right
  // meeting id.
  const foreign = await wrapKey(newMasterKey(), newContentKey(), aadContentKey(id))
  const row = { id, user_id: app.keys.currentUserId(), date: '2026-01-01', enc_key: foreign }
  await answerOf(app.client.from('meetings').insert(row))
  const again = start(app.device)
  await again.resume()
  // One unreadable meeting must not count as evidence that the account's key is wrong, neither at
  // the start nor when zero-access is turned off below.
  expect(again.keys.status()).toMatchObject({ unlocked: true, unlockError: null })
  expect(await again.keys.optOut()).toEqual({ ok: true, mode: 'standard' })
  // Meetings that cannot be fetched at all must not keep the account locked either.
  goWrong({ path: MEETINGS, status: 500 })
  const other = start()
  await other.auth.signIn(ANN, 'first password')
  expect(other.keys.isUnlocked()).toBe(true)
})

test('an answer that belongs to an earlier account changes nothing', async () => {
  const app = start()
  await app.auth.signUp('ben@example.org', 'his own')
  const ben = app.keys.getMasterKey()
  await app.auth.signUp(ANN, 'her own')
  let release = () => {}
  // The function given to a Promise runs at once, so release is the real resolve before anything
  // uses it.
  const held = new Promise<void>(resolve => {
    release = resolve
  })
  let holding = false
  app.device.onRequest = async (_, path) => {
    if (path !== ROWS && path !== ESCROW) return
    holding = true
    await held
  }
  // Both calls are made for Ann and left unfinished. Their answers arrive only after Ben has
  // become the active user.
  const late = app.keys.retryUnlock()
  const lateOptOut = app.keys.optOut()
  await vi.waitFor(() => expect(holding).toBe(true))
  // Lets Ben's requests through, while those already held go on waiting for release().
  app.device.onRequest = undefined
  await app.auth.signIn('ben@example.org', 'his own')
  // Taken while Ann's requests are still held, to compare with the state after they have finished.
  const status = app.keys.status()
  release()
  expect(await late).toBe('failed' satisfies UnlockResult)
  await lateOptOut
  expect(app.keys.status()).toEqual(status)
  expect(app.keys.getMasterKey()).toEqual(ben)
  const mark = app.device.folder
  // One key file for each of the two accounts. The pattern demands the ending "bin", so a file set
  // aside, whose name goes on with ".mismatch-" and a time, would not be counted and the number
  // would be wrong.
  expect(readdirSync(mark).filter(name => /^mk-.*bin$/.test(name))).toHaveLength(2)
})

test('zero-access on: the copy goes after the saved code was proven; off: it comes back', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  const code = await app.keys.prepareOptIn()
  // Preparing must not write: the user has not confirmed yet that the code is saved.
  expect(rowOf(ANN)?.enc_mk_rc).toBeNull()
  // The wrap gets stored but the removal of the copy is refused once. The account is still
  // "standard" then, because the key service can still open it.
  goWrong({ path: ESCROW, status: 429, times: 1 })
  expect(await app.keys.completeOptIn()).toEqual({ ok: false, error: 'rate_limited' })
  expect(app.keys.currentMode()).toBe('standard')
  // Works without a new prepareOptIn, because a failed attempt leaves the code on the session.
  expect(await app.keys.completeOptIn()).toEqual({ ok: true, mode: 'e2ee' })
  expect([copies(), rowOf(ANN)?.mode, fileNames(app, 'optin')]).toEqual([0, 'e2ee', []])
  await expect(app.keys.prepareOptIn()).rejects.toMatchObject({ code: 'already' })

  const other = start()
  // The copy is gone, so a sign-in without a password finds nothing that opens the key.
  expect(await other.byGoogle(ANN)).toBe('needs-recovery')
  await other.auth.unlockWithRecoveryCode(code, 'first password')
  expect(await other.keys.optOut()).toEqual({ ok: true, mode: 'standard' })
  expect([copies(), rowOf(ANN)?.mode]).toEqual([1, 'standard'])
})

/** It is noted without anybody waiting for it. */
const zeroAccessNoted = (app: Started) =>
  vi.waitFor(() =>
    expect(fileNames(app, 'zero-access')).toEqual([`zero-access-${app.keys.currentUserId()}.json`]),
  )

test('a backend that ends zero-access by itself brings no key of its own', async () => {
  const { app } = await signUpE2ee()
  await zeroAccessNoted(app)
  // This key is made up for the backend's side of the test; the user has never had it.
  const [own, userId] = [newMasterKey(), app.keys.currentUserId()]
  const mkFp = masterKeyFingerprint(own)
  // Makes the row look like a "standard" account with another key. The matching copy is inserted
  // below, so row and key service agree with each other and only this computer's note contradicts
  // them.
  const row = "UPDATE user_keys SET mode = 'standard', enc_mk_pw = NULL, mk_fp = ?"
  accounts.database.prepare(row).run(mkFp)
  const copy = 'INSERT INTO escrowed_keys VALUES (?, ?, ?)'
  accounts.database.prepare(copy).run(userId, mkFp, Buffer.from(own).toString('base64url'))

  const again = start(app.device)
  await again.resume()
  expect(again.keys.status()).toMatchObject({ unlocked: false, unlockError: 'key_mismatch' })
  expect(await again.byGoogle(ANN)).toBe('failed')
  // The proof fits this key and this user id, and the row names its fingerprint. The hand-over is
  // refused all the same, because the account was zero-access here with a different key.
  expect(await byWebSite(again, own)).toBe(false)
  // Without a row there is nothing left to compare with, and setting up again must still not take
  // over the key service's copy.
  accounts.database.exec('DELETE FROM user_keys')
  await expect(again.auth.setupMissingEncryptionKeys(ANN, 'first password')).rejects.toThrow('did not match')
  expect(again.keys.getSharedKey()).toBeNull()
  // the user's own key is still there
  expect(readFileSync(join(again.device.folder, fileNames(again, 'mk-')[0] ?? ''))).toEqual(
    Buffer.from(app.keys.getMasterKey() ?? []),
  )
})

test('a backend that loses the keys of a zero-access account is not given them', async () => {
  const { app } = await signUpE2ee()
  await zeroAccessNoted(app)
  accounts.database.exec('DELETE FROM user_keys')
  const again = start(app.device)
  // Uses the key from the file instead of making a new one, and gives out a new recovery code
  // because the old wrap went with the row.
  await again.auth.setupMissingEncryptionKeys(ANN, 'first password')
  expect(again.keys.status()).toMatchObject({ unlocked: true, mode: 'e2ee', hasPendingRecoveryCode: true })
  expect(again.keys.getSharedKey()).toEqual(app.keys.getMasterKey())
  // Covers the whole test, sign-up included: at no time was a copy of the key offered to the key
  // service.
  expect(router.requests.filter(({ method, path }) => method === 'POST' && path === ESCROW)).toEqual([])
})

test('zero-access that was turned off on another computer locks nobody out here', async () => {
  const { app } = await signUpE2ee()
  await zeroAccessNoted(app)
  const other = start()
  await other.auth.signIn(ANN, 'first password')
  await other.keys.optOut()
  // Without its key file this computer depends on the key service. The key that comes from there
  // has the noted fingerprint, so it is accepted.
  rmSync(join(app.device.folder, fileNames(app, 'mk-')[0] ?? ''))
  const again = start(app.device)
  await again.resume()
  expect(again.keys.getSharedKey()).toEqual(app.keys.getMasterKey())
})

test.each(['here', 'on another computer'])(
  'zero-access that was turned off %s stays off when the keys are set up again',
  async where => {
    const { app } = await signUpE2ee()
    await zeroAccessNoted(app)
    const other = start()
    await other.auth.signIn(ANN, 'first password')
    // Turned off here, the opt-out itself deletes the note. Turned off elsewhere, the note is
    // still in this folder, and both cases must lead to the same result.
    await (where === 'here' ? app : other).keys.optOut()
    // Only the row is lost; the copy at the key service stays.
    accounts.database.exec('DELETE FROM user_keys')
    const again = start(app.device)
    await again.auth.setupMissingEncryptionKeys(ANN, 'first password')
    expect([again.keys.status().mode, rowOf(ANN)?.mode]).toEqual(['standard', 'standard'])
    expect(again.keys.getSharedKey()).toEqual(app.keys.getMasterKey())
  },
)

test('after new keys were made elsewhere, the password opens them here, and then the web site may too', async () => {
  const { app } = await signUpE2ee()
  await zeroAccessNoted(app)
  accounts.database.exec('DELETE FROM user_keys')
  const other = start()
  await other.auth.setupMissingEncryptionKeys(ANN, 'first password')
  const key = other.keys.getMasterKey() ?? expect.unreachable()
  // The key in this computer's file and note is the old one. The typed password opens the new
  // wrap, and that is enough to accept the new key here.
  await app.auth.signIn(ANN, 'first password')
  expect(app.keys.getSharedKey()).toEqual(key)
  // Polled, because the note about a zero-access key is written without anybody waiting for it.
  await vi.waitFor(async () => expect(await byWebSite(app, key)).toBe(true))
})

// Each case breaks another step of completeOptIn: the comparison of the fingerprint, the write of
// the wrap, the reading back, and the removal of the copy.
test.each<[string, (app: ReturnType<typeof start>) => unknown, KeyModeResult]>([
  [
    'a row that does not name its key',
    () => accounts.database.exec('UPDATE user_keys SET mk_fp = NULL'),
    { ok: false, error: 'key_mismatch' },
  ],
  [
    'a code that is not stored',
    ({ device }) => {
      device.onRequest = method => {
        if (method === 'PATCH') throw new TypeError('fetch failed')
      }
    },
    { ok: false, error: 'write_failed' },
  ],
  [
    'a code replaced by another computer',
    ({ device }) => {
      device.onRequest = method => {
        // The hook replaces itself at the PATCH, so our wrap is stored first and then overwritten
        // before the next request. Reading back finds "x" instead of our wrap, which means
        // "already".
        if (method === 'PATCH')
          device.onRequest = () => accounts.database.exec("UPDATE user_keys SET enc_mk_rc = 'x'")
      }
    },
    { ok: false, error: 'already' },
  ],
  [
    'a removal whose answer got lost',
    ({ device }) => {
      device.onRequest = method => {
        if (method !== 'DELETE') return
        // Does by hand what the removal would have done, then fails the request. Reading the row
        // afterwards shows our wrap and "e2ee", so the result is a success.
        accounts.database.exec("DELETE FROM escrowed_keys; UPDATE user_keys SET mode = 'e2ee'")
        throw new TypeError('fetch failed')
      }
    },
    { ok: true, mode: 'e2ee' },
  ],
])('turning zero-access on meets %s', async (_, goes, result) => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  // The trouble starts after this call, so that completeOptIn is the one to meet it.
  await app.keys.prepareOptIn()
  goes(app)
  expect(await app.keys.completeOptIn()).toEqual(result)
  app.device.onRequest = undefined
  // The copy may be missing only if the switch succeeded. Each failure has to leave the key
  // service able to open the account.
  expect(copies()).toBe(result.ok ? 0 : 1)
  expect(app.keys.currentMode()).toBe(result.ok ? 'e2ee' : 'standard')
  expect(fileNames(app, 'optin')).toEqual([])
})

test('a switch that a crash cut off is told at the next start', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  // The content that markOptIn leaves behind when a crash comes between the mark and the end of
  // the switch; the presence of the file is what isOptInMarked looks at.
  writeFileSync(join(app.device.folder, `optin-${app.keys.currentUserId()}.json`), '{"stage":"writing"}')
  const again = start(app.device)
  await again.resume()
  expect(again.keys.status().optInInterrupted).toBe(true)
  again.keys.clearOptInInterrupted()
  expect([again.keys.status().optInInterrupted, fileNames(again, 'optin')]).toEqual([false, []])
})

test('the password changes only with the current one, and a half-done change is told', async () => {
  const { app } = await signUpE2ee()
  const change = (current: string, next: string) => app.auth.changePassword(ANN, current, next)
  const before = rowOf(ANN)
  await expect(change('wrong', 'second password')).rejects.toThrow('Current password is not correct.')
  // The first request for the row fails, which stops the change before the login password is
  // touched: the row is the same and the first password still works.
  router.faults.push({ path: ROWS, status: 503, times: 1 })
  await expect(change('first password', 'second password')).rejects.toThrow()
  expect(rowOf(ANN)).toEqual(before)
  await start().auth.signIn(ANN, 'first password')

  await change('first password', 'second password')
  const other = start()
  await other.auth.signIn(ANN, 'second password')
  expect(other.keys.isUnlocked()).toBe(true)

  // Here the row can be read and only writing fails. The login password has been changed by then,
  // so the message has to say that one half is done.
  app.device.onRequest = method => {
    if (method === 'PATCH') throw new TypeError('fetch failed')
  }
  await expect(change('second password', 'third password')).rejects.toThrow(
    /^Your password was changed, but re-encrypting your keys failed \(Tavrine could not be reached/,
  )
})

test('an account that was made with Google gets its first password without an earlier one', async () => {
  const app = start()
  await app.byGoogle(ANN)
  expect(app.keys.status().hasPasswordWrap).toBe(false)
  // An empty current password is accepted only while there is no password wrap; the second attempt
  // below is refused because there is one by then.
  await app.auth.changePassword(ANN, '', 'first password')
  expect(app.keys.status().hasPasswordWrap).toBe(true)
  await expect(app.auth.changePassword(ANN, '', 'second password')).rejects.toThrow('Current password')
  const other = start()
  await other.auth.signIn(ANN, 'first password')
  expect(other.keys.isUnlocked()).toBe(true)
})

test('a change whose answer got lost counts as made, or nothing is claimed', async () => {
  const { app, code } = await signUpE2ee()
  let isOffline = false
  const loseAnswerOf = (lost: string) => {
    app.device.onRequest = () => {
      if (isOffline) throw new TypeError('fetch failed')
    }
    // The change has reached the server when this fails. The application has to read the state
    // back to learn that it was made.
    app.device.onAnswer = method => {
      if (method === lost) throw new TypeError('fetch failed')
    }
  }
  loseAnswerOf('PATCH')
  const next = await app.keys.regenerateRecoveryCode()
  loseAnswerOf('PUT')
  await app.auth.changePassword(ANN, 'first password', 'second password')
  const other = start()
  await other.byGoogle(ANN)
  // The code from before is refused and the returned one accepted, so the replacement did take
  // effect although its answer never came.
  await expect(other.auth.unlockWithRecoveryCode(code, 'second password')).rejects.toThrow('not correct')
  await other.auth.unlockWithRecoveryCode(next, 'second password')

  app.device.onAnswer = method => {
    // Once the answer to a change is lost, the connection stays down, so reading back fails as
    // well. The application then knows neither outcome and has to say so.
    isOffline = method === 'PATCH' || method === 'PUT'
    if (isOffline) throw new TypeError('fetch failed')
  }
  await expect(app.keys.regenerateRecoveryCode()).rejects.toThrow('may have stopped working')
  // The connection comes back for the next change, until the answer to its PUT is lost in the same
  // way.
  isOffline = false
  await expect(app.auth.changePassword(ANN, 'second password', 'third password')).rejects.toThrow(
    'whether your password was changed',
  )
})

test('a change that never arrived is not taken for made because the typed password of old still works', async () => {
  // Made directly in the store with the typed password as login password, as opposed to sign-up,
  // which uses a derived one.
  await accounts.create(ANN, 'email', 'typed one')
  const app = start()
  app.device.onRequest = method => {
    // The PUT never reaches the server. The old password therefore still signs in, and this must
    // not be read as a sign that the change went through.
    if (method === 'PUT') throw new TypeError('fetch failed')
  }
  await app.auth.signIn(ANN, 'typed one')
  await expect(app.auth.changePassword(ANN, 'typed one', 'second password')).rejects.toThrow()
  expect(await accounts.withPassword(ANN, 'typed one')).not.toBeNull()
})

test('two computers that make a new recovery code: the second one’s is never shown', async () => {
  const { app } = await signUpE2ee()
  const guarded = { compareAndSwap: true, announce: true }
  const other = start()
  await other.auth.signIn(ANN, 'first password')
  other.device.onRequest = async method => {
    // Just before the other computer writes its wrap, this one stores a newer code. The wrap that
    // the other one had read is then no longer in the row, and its guarded write is refused.
    if (method === 'PATCH') await app.keys.regenerateRecoveryCode(guarded)
  }
  await expect(other.keys.regenerateRecoveryCode(guarded)).rejects.toThrow('changed on another device')
  expect(other.keys.getPendingRecoveryCode()).toBeNull()
  const third = start()
  await third.byGoogle(ANN)
  // The code of the computer that wrote first is the one that opens the account.
  await third.auth.unlockWithRecoveryCode(app.keys.getPendingRecoveryCode() ?? '', 'first password')
  expect(third.keys.isUnlocked()).toBe(true)
})

test('a recovery wrap that holds another key is refused with nothing written', async () => {
  await signUpE2ee()
  const { code, rcKey } = newRecoveryCode()
  // The code opens this wrap without an error, but a different master key comes out. Only the
  // comparison with the account's fingerprint can tell.
  const foreign = await wrapKey(rcKey, newMasterKey(), AAD_MK_RECOVERY)
  accounts.database.prepare('UPDATE user_keys SET enc_mk_rc = ?').run(foreign)
  const other = start()
  await other.byGoogle(ANN)
  const before = rowOf(ANN)
  await expect(other.auth.unlockWithRecoveryCode(code, 'x')).rejects.toThrow('opens a different key')
  expect([other.keys.isUnlocked(), rowOf(ANN)]).toEqual([false, before])
})

test('a handed-over key is taken only when it is proven to be this user’s', async () => {
  const { app } = await signUpE2ee()
  const key = app.keys.getMasterKey()!
  const check = (of: Uint8Array, userId: string) =>
    createHmac('sha256', of)
      .update(MK_CHECK_MESSAGE + userId)
      .digest('base64url')
  const other = start()
  await other.byGoogle(ANN)
  const userId = other.keys.currentUserId() ?? ''
  const adopt = (mk: Uint8Array, proof: string | null) => other.keys.adoptHandoffKey(userId, mk, proof)

  // The next three are refused without a single request: a proof for another user, a proof that
  // lacks a character, and a key of 31 bytes.
  const asked = router.requests.length
  expect(await adopt(key, check(key, 'somebody else'))).toBe(false)
  expect(await adopt(key, check(key, userId).slice(1))).toBe(false)
  expect(await adopt(key.subarray(1), null)).toBe(false)
  expect(router.requests).toHaveLength(asked)
  const foreign = newMasterKey()
  // The proof is correct for this key, so it takes the backend's row to show that the key is not
  // the account's.
  expect(await adopt(foreign, check(foreign, userId))).toBe(false)
  goWrong({ path: ROWS, status: 500, times: 1 })
  // Without a proof and with the row unreadable, nothing vouches for the key, so even the right
  // one is refused.
  expect(await adopt(key, null)).toBe(false)
  expect(other.keys.isUnlocked()).toBe(false)
  expect(await adopt(key, check(key, userId))).toBe(true)
  expect(other.keys.getMasterKey()).toEqual(key)
})

test('an account from before the encryption gets keys and its derived password', async () => {
  await accounts.create(ANN, 'email', 'typed one')
  const app = start()
  // Replacing the typed login password by the derived one fails at the first sign-in. The keys are
  // set up regardless, and the typed password stays valid for now.
  goWrong({ path: '/backend/auth/v1/user', status: 500, times: 1 })
  await app.auth.signIn(ANN, 'typed one')
  expect(app.keys.status()).toMatchObject({ unlocked: true, mode: 'e2ee', hasPendingRecoveryCode: true })
  expect(await accounts.withPassword(ANN, 'typed one')).not.toBeNull()
  const key = app.keys.getMasterKey()
  const again = start()
  await again.auth.signIn(ANN, 'typed one')
  expect(again.keys.getMasterKey()).toEqual(key)
  // The second sign-in made up for it: the typed text is no longer the login password. Signing in
  // with it still works below, because the derived one is computed from it.
  expect(await accounts.withPassword(ANN, 'typed one')).toBeNull()
  await start().auth.signIn(ANN, 'typed one')
})

test('nobody is asked for anything while a sign-in may still open the account by itself', async () => {
  const app = start()
  await app.auth.signUp(ANN, 'first password')
  // Slows the requests for the row down enough for the state in between to be observed.
  goWrong({ path: ROWS, delayMs: 100 })
  const other = start()
  const told: unknown[] = []
  other.keys.onStatusChange(() => told.push(other.keys.status().missingKeys))
  const signIn = other.auth.signIn(ANN, 'first password')
  // Locked but still unlocking: a user interface can wait instead of asking for a code or for new
  // keys.
  await vi.waitFor(() => expect(other.keys.status()).toMatchObject({ unlocked: false, unlocking: true }))
  await signIn
  expect(other.keys.status()).toMatchObject({ unlocked: true, unlocking: false })

  other.auth.signOut()
  // The account has no keys at the backend any more. This computer still has its key file and
  // unlocks by itself, while the third one has nothing and must report missing keys.
  accounts.database.exec('DELETE FROM user_keys; DELETE FROM escrowed_keys')
  await other.auth.signIn(ANN, 'first password')
  expect(other.keys.status()).toMatchObject({ unlocked: true, unlocking: false })
  const third = start()
  third.keys.onStatusChange(() => told.push(third.keys.status().missingKeys))
  await third.auth.signIn(ANN, 'first password')
  expect(third.keys.status()).toMatchObject({ unlocked: false, unlocking: false })
  // The last notification has to carry the final state, or whoever listens would never learn that
  // keys are missing.
  expect(told.at(-1)).toBe(true)
})

test('after a reset, the usual computer wraps the key under the new password, which then opens any other', async () => {
  const { app } = await signUpE2ee()
  await app.session.updatePassword((await deriveAuthKeys(ANN, 'second password')).authPassword)
  const usual = start(app.device)
  // Unlocks from the key file, so the key is at hand when the new password is typed and can be
  // wrapped under it without a recovery code.
  await usual.resume()
  await usual.auth.signIn(ANN, 'second password')
  expect(usual.keys.status()).toMatchObject({ unlocked: true, needsRecoveryCode: false })
  const fresh = start()
  await fresh.auth.signIn(ANN, 'second password')
  expect(fresh.keys.getMasterKey()).toEqual(app.keys.getMasterKey())
  // The first password no longer counts as the current one, although the account's key was once
  // wrapped under it.
  await expect(usual.auth.changePassword(ANN, 'first password', 'third password')).rejects.toThrow(
    'not correct',
  )
  await usual.auth.changePassword(ANN, 'second password', 'third password')
})

test('of two computers that turn zero-access on, the slower one learns that its code is not in use', async () => {
  const first = start()
  await first.auth.signUp(ANN, 'first password')
  const second = start()
  await second.auth.signIn(ANN, 'first password')
  // Both codes exist before either switch is completed; neither computer knows of the other's.
  const codes = [await first.keys.prepareOptIn(), await second.keys.prepareOptIn()]
  expect(await first.keys.completeOptIn()).toEqual({ ok: true, mode: 'e2ee' })
  // The row is already "e2ee" and its recovery wrap does not open with the second code, so that
  // code must not be presented as valid.
  expect(await second.keys.completeOptIn()).toEqual({ ok: false, error: 'already' })
  // The password was typed in this launch, so the first computer's code is enough.
  await second.auth.unlockWithRecoveryCode(codes[0] ?? '')
})

test('a switch whose answer was lost is told as it is, and another device learns of it by asking', async () => {
  const { app } = await signUpE2ee()
  const other = start()
  await other.auth.signIn(ANN, 'first password')
  app.device.onRequest = async (method, path) => {
    if (method === 'GET' || path !== ESCROW) return
    // Cleared first, because the launch below uses the same device and its requests would
    // otherwise run into this hook.
    app.device.onRequest = undefined
    // the request arrives, its answer doesn't
    await start(app.device).resume()
    await other.keys.optOut()
    throw new TypeError('fetch failed')
  }
  // The row reads "standard" when it is checked after the failure, so the opt-out counts as done.
  expect(await app.keys.optOut()).toEqual({ ok: true, mode: 'standard' })
  expect((await other.keys.refreshMode()).mode).toBe('standard')
  goWrong({ path: ROWS, status: 503 })
  // An unreadable row gives an error rather than the mode known from before.
  await expect(other.keys.refreshMode()).rejects.toThrow()
})

test('nothing can be sealed for others while the backend does not have the keys', async () => {
  goWrong({ path: ROWS, status: 503 })
  const app = start()
  const shared: boolean[] = []
  // Records at each unlock event whether the key could be shared at that moment.
  app.keys.onUnlock(() => shared.push(app.keys.getSharedKey() !== null))
  await app.auth.signUp(ANN, 'first password')
  expect([app.keys.isUnlocked(), shared]).toEqual([true, [false]])
  router.faults.length = 0
  app.timers.at(-1)?.work()
  // Storing the row raises the event a second time, so listeners that found no shared key at first
  // get another chance.
  await vi.waitFor(() => expect(shared).toEqual([false, true]))
})
