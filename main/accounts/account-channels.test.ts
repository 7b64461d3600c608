/*
 * Runs the sign-in and key channels against a test backend that is started anew before each test.
 * `start()` wires the services from `startSignIn` to recording or mocked neighbours, which push
 * what they are asked to do into one list, `done`. Because the funnel, the window and the pull
 * share that list, a test can check their order as well as their number.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { startBackend, startSignIn } from '../../tests/support/accounts.ts'
import { type AuthChannelServices, registerAuthHandlers } from './account-channels.ts'

let backend: Awaited<ReturnType<typeof startBackend>>
beforeEach(async () => {
  backend = await startBackend()
})

function start() {
  const signIn = startSignIn(backend)
  const done: unknown[] = []
  const keys = {
    ...signIn.keys,
    status: () => 'the status',
    onUnlock: vi.fn(),
    onStatusChange: vi.fn(),
    getPendingRecoveryCode: vi.fn((): string | null => null),
    confirmRecoveryCodeSaved: vi.fn(),
    completeOptIn: vi.fn(async (): Promise<object> => ({ ok: true })),
  }
  const services = {
    auth: signIn.auth,
    oauth: signIn.oauth,
    handoff: signIn.handoff,
    keys,
    reminder: { markSaved: async () => done.push('marked as saved') },
    pullAll: async () => done.push('pull'),
    // Keeps just the provider from the address. `push` returns the new length, which is not false,
    // so `oauthStart` takes the address as opened.
    openOutside: (address: string) => done.push(new URL(address).searchParams.get('provider')),
    sendToMainWindow: (channel: string) => done.push(channel),
    funnel: {
      signInStarted: (method: string) => done.push(`started ${method}`),
      signInFailed: (method: string, reason: string) => done.push(`failed ${method}: ${reason}`),
    },
  }
  // biome-ignore lint/suspicious/noExplicitAny: any channel of any namespace
  const channels: any = {}
  // A second call for the same namespace would replace the first one's handlers. That is enough
  // here, as `registerAuthHandlers` registers "auth" and "e2ee" once each.
  const handle = (namespace: string, handlers: object) => Object.assign(channels, { [namespace]: handlers })
  registerAuthHandlers(handle, services as unknown as AuthChannelServices)
  return { ...signIn, keys, channels, done }
}

test('a sign-in is counted, told to the window and followed by a pull', async () => {
  const { auth, channels, done } = start()
  await auth.signUp('ann@example.org', 'correct horse')
  auth.signOut()
  // Drops what the sign-up and sign-out recorded. The array is emptied in place because the
  // services hold on to this very one.
  done.length = 0
  await expect(channels.auth.signIn('ann@example.org', 'y')).rejects.toThrow('Invalid login credentials')
  await channels.auth.signIn('ann@example.org', 'correct horse')
  expect(done).toEqual([
    'started password',
    'failed password: invalid_credentials: Invalid login credentials',
    'started password',
    'auth:changed',
    'pull',
  ])
})

test('Apple is meant only by its exact name', async () => {
  const { channels, done } = start()
  for (const provider of ['apple', 'APPLE', undefined]) await channels.auth.oauthStart(provider)
  expect(done).toEqual(['started apple', 'apple', 'started google', 'google', 'started google', 'google'])
})

test('signed out, passwords and keys stay as they are', async () => {
  const { channels } = start()
  // `signedInEmail()` throws synchronously in these handlers; the async wrapper turns that into a
  // rejection, which `rejects` needs.
  await expect(async () => channels.auth.changePassword('a', 'b')).rejects.toThrow('Not signed in.')
  await expect(async () => channels.e2ee.setupMissingKeys('a')).rejects.toThrow('Not signed in.')
  expect(backend.router.requests).toEqual([])
})

test('a recovery code counts as saved only when one was shown', async () => {
  const { keys, channels, done } = start()
  await channels.e2ee.confirmRecoverySaved()
  expect(done).toEqual([])
  keys.getPendingRecoveryCode.mockReturnValue('code')
  await channels.e2ee.confirmRecoverySaved()
  expect(done).toEqual(['marked as saved'])
  keys.completeOptIn.mockRejectedValue(new Error('gone'))
  // `changedMode` turns the rejection into a result, and without `ok` no second mark as saved
  // follows.
  expect(await channels.e2ee.optInComplete()).toEqual({ ok: false, error: 'other' })
  expect(done).toEqual(['marked as saved'])
})
