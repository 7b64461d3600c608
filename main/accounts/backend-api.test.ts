/*
 * Exercises account deletion, support tickets, speech tokens, flags and the device id against a
 * backend that is started anew before each test. `start` wires a sign-in, a `Device` and a
 * `BackendApi` to that backend and collects the registered handlers in `channels`, so a test can
 * call them as the app does. What was sent is then read from `router.requests`, and answers are
 * replaced through `router.faults`. Several calls of `start` within one test share the backend and
 * its `userData` folder.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { startBackend, startSignIn } from '../../tests/support/accounts.ts'
import { serviceEndpoints } from '../settings/service-endpoints.ts'
import { registerAccountHandlers, registerSupportHandlers } from './account-channels.ts'
import { AccountDeletion } from './account-deletion.ts'
import { accountDeletionOutcome, BackendApi } from './backend-api.ts'
import { Device } from './device.ts'

let backend: Awaited<ReturnType<typeof startBackend>>
beforeEach(async () => {
  backend = await startBackend()
})

/**
 * Not emptied between tests: the exact comparison below holds because a single test here deletes
 * an account.
 */
const removed: string[] = []

function start(name: string | Promise<string> = 'Ann’s computer') {
  const signIn = startSignIn(backend)
  const { webBase, userData } = backend
  // The trailing slash is deliberate: `request` strips one, so the recorded paths still begin with
  // a single slash.
  const hosts = { webBase: `${webBase}/`, backendUrl: `${webBase}/backend`, backendPublicKey: 'local' }
  const endpoints = serviceEndpoints({ ...hosts, llmGateway: webBase, sttBackup: 'wss://backup' } as never)
  const device = new Device(
    userData,
    '1.3.72',
    () => 'en-US',
    'linux',
    async () => name,
  )
  const api = new BackendApi(signIn.auth, device, hosts as never, endpoints)
  // biome-ignore lint/suspicious/noExplicitAny: any channel of any namespace
  const channels: any = {}
  const handle = (namespace: string, handlers: object) => Object.assign(channels, { [namespace]: handlers })
  const files = { remove: async (id: string) => void removed.push(id) }
  registerAccountHandlers(handle, new AccountDeletion(signIn.auth, signIn.session, api, files, userData))
  registerSupportHandlers(handle, signIn.auth, api, device)
  return { ...signIn, api, device, channels }
}

test('only the right address deletes the account, with everything the backend has of it', async () => {
  const { auth, channels } = start()
  expect(await channels.account.delete('ann@example.org')).toEqual({ outcome: 'expired' })
  const { userId } = await auth.signUp('ann@example.org', 'correct horse')
  await channels.support.submit({ kind: 'bug', message: 'It squeaks.' })
  for (const typed of [7, '', 'ben@example.org']) {
    expect(await channels.account.delete(typed)).toEqual({ outcome: 'mismatch' })
  }
  // A mismatch could also come from the backend, as a 400 with `email_mismatch`. That no request
  // was recorded shows that the address was refused before anything was sent.
  expect(backend.router.requests.filter(({ path }) => path === '/api/account/delete')).toEqual([])
  expect(await channels.account.delete(' Ann@Example.org ')).toEqual({ outcome: 'deleted' })
  expect(auth.getState().signedIn).toBe(false)
  expect(removed).toEqual([userId])
  for (const table of ['accounts', 'sessions', 'support_tickets']) {
    expect(backend.accounts.database.prepare(`SELECT * FROM ${table}`).all()).toEqual([])
  }
})

// A status alone is rarely enough: 200 with "pending" passes the check of `ok`, fails that of the
// state and falls through to "error". A null reply must not throw, since that is what an
// unreadable body becomes.
test.each<[number, unknown, string]>([
  [200, { ok: true, status: 'pending' }, 'error'],
  [404, null, 'unavailable'],
  [409, { reason: 'owns_team' }, 'ownsTeam'],
  [409, { reason: 'other' }, 'error'],
  [500, { reason: 'partial' }, 'partial'],
  [200, null, 'error'],
])('a deletion answered %s %o is "%s"', (status, reply, outcome) => {
  expect(accountDeletionOutcome(status, reply)).toBe(outcome)
})

test('a support ticket brings the address to answer to and the facts of the computer', async () => {
  const { auth, channels } = start()
  const ticket = { kind: 'bug', message: 'It squeaks.', replyEmail: '  ' }
  await expect(channels.support.submit(ticket)).rejects.toThrow('Please sign in again')
  await auth.signUp('ann@example.org', 'correct horse')
  expect((await channels.support.submit(ticket)).ticketId).toBeTruthy()
  const sent = JSON.parse(backend.router.requests.at(-1)?.body ?? '')
  expect(sent).toMatchObject({ replyEmail: 'ann@example.org', platform: 'linux', appVersion: '1.3.72' })
  // The body isn't JSON, so it is read as null and offers no error text of its own; the ticket
  // then fails with the general code.
  backend.router.faults.push({ path: '*', status: 502, body: '<html>' })
  await expect(channels.support.submit(ticket)).rejects.toThrow('send-failed')
})

test('the keys for speech and the flags of the account', async () => {
  // Each rocket takes two UTF-16 units. The 60 expected below are therefore whole characters,
  // where a cut at 60 units would leave 30. Percent-encoding makes the name fit for a header.
  const { auth, api } = start(`${'🚀'.repeat(70)}.local`)
  expect(await api.fetchClientFlags()).toBeNull()
  await auth.signUp('ann@example.org', 'correct horse')
  expect(await api.fetchSttToken()).toBeTruthy()
  expect(backend.router.requests.at(-1)?.headers).toMatchObject({
    'x-tavrine-device-kind': 'desktop',
    'x-tavrine-device-name': encodeURIComponent('🚀'.repeat(60)),
  })
  const { url, headers } = await api.fetchSttBackupAuth()
  expect(url).toBe('wss://backup/v1/listen')
  expect(headers.Authorization).toMatch(/^Bearer ./)
  expect(await api.fetchClientFlags()).toEqual({ live_speakers: true })

  // Valid JSON, but no record. The fault stays in force for both calls; the later ones overwrite
  // entry 0 instead of adding another.
  backend.router.faults.push({ path: '*', status: 200, body: '[]' })
  expect(await api.fetchClientFlags()).toBeNull()
  await expect(api.fetchSttToken()).rejects.toThrow('Transcription token fetch returned no token')
  backend.router.faults[0] = { path: '*', status: 402, body: 'x'.repeat(300) }
  await expect(api.fetchSttToken()).rejects.toMatchObject({ code: 'stt_no_credit' })
  backend.router.faults[0] = { path: '*', status: 401, body: '{"error_type":"unauthenticated"}' }
  await expect(api.fetchSttToken()).rejects.toMatchObject({ code: 'stt_key_refused' })
  // Neither status nor body names a known refusal, so the fallback `CodedError` is thrown, with a
  // code and an empty message.
  backend.router.faults[0] = { path: '*', status: 500, body: '<html>' }
  await expect(api.fetchSttToken()).rejects.toMatchObject({ code: 'unreachable', message: '' })
})

test('a request that waits for the name of the computer never gets the next account’s token', async () => {
  const name = Promise.withResolvers<string>()
  const { auth, api } = start(name.promise)
  await auth.signUp('ann@example.org', 'correct horse')
  // Also needed for its effect: it marks the token as just checked, so the request below takes it
  // without asking the server again. A check still running at the sign-out would end in null, and
  // the request would fail.
  const token = await api.getSupabaseBearer()
  // Not awaited: it has to hold Ann's token and hang on the unresolved name while the account
  // changes. If `request` built the device headers first, it would pick up Ben's token.
  const request = api.request('/api/dictate/usage', { body: { items: [] }, withDevice: true })
  auth.signOut()
  await auth.signUp('ben@example.org', 'correct horse')
  name.resolve('Ann’s computer')
  await request
  const sent = backend.router.requests.findLast(({ path }) => path === '/api/dictate/usage')
  expect(sent?.headers.authorization).toBe(`Bearer ${token}`)
})

test('the device keeps its id; one that the backend would refuse is replaced', () => {
  const file = join(backend.userData, 'device-id.json')
  // A new `Device` each time, so an equal id can only have come from the shared folder.
  const id = () => start().device.backendDeviceId()
  const first = id()
  expect(first).toMatch(/^[\w-]{16,64}$/)
  expect(id()).toBe(first)
  // In turn: 15 characters, one too few; 20 characters, long enough but with dots; and a file that
  // doesn't parse.
  for (const bad of ['{"id":"fifteen-letters"}', '{"id":"with.dots.in.it.here"}', '{']) {
    writeFileSync(file, bad)
    const next = id()
    expect(next).toMatch(/^[\w-]{16,64}$/)
    // The replacement has to be on disk too, or the next start would make yet another id.
    expect(JSON.parse(readFileSync(file, 'utf8')).id).toBe(next)
  }
})
