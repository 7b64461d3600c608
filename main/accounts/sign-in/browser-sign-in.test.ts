/*
 * Plays both browser sign-ins from start to end against a local backend: the handoff that also
 * brings the master key, and the provider sign-in. approve stands for the web page, taking the
 * address that the application opened and returning the link that BrowserHandoff completes; the
 * outcome is then read from events. start() builds an application over the backend's folder, so a
 * second call is a restart. The backend's clock also governs the Date.now() that the handoff
 * windows are measured with.
 */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { ask, type WebSession } from '../../../local-services/accounts/pages/account.ts'
import { fromBase64Url, masterKeyCheck, wrapForApp } from '../../../local-services/accounts/pages/web-keys.ts'
import { startBackend, startSignIn } from '../../../tests/support/accounts.ts'
import { withSignInTicket } from './sign-in-ticket.ts'

const REDEEM = '/api/auth/desktop-handoff/redeem'
const masterKey = new Uint8Array(32).fill(7)

let backend: Awaited<ReturnType<typeof startBackend>>
beforeEach(async () => {
  backend = await startBackend()
})
const start = () => startSignIn(backend)

/** What the page does in the browser that the application opened; returns the link by which it comes back. */
async function approve(address: string | undefined, email: string): Promise<string> {
  // An empty address makes the URL constructor throw, so a browser that was not opened fails the
  // test here.
  const url = new URL(address ?? '')
  const state = url.searchParams.get('state') ?? ''
  // kx follows the #, a part that browsers don't send to the server; slice(1) removes the sign
  // itself.
  const kx = new URLSearchParams(url.hash.slice(1)).get('kx') ?? ''
  const account = backend.accounts.find(email) ?? (await backend.accounts.create(email, 'google'))
  const session: WebSession = backend.accounts.openSession(account as never)
  // The backend receives the master key wrapped under kx, without kx itself. The state goes into
  // the wrapping too, so the application can unwrap it just for the start it belongs to.
  const { code } = await ask<{ code: string }>(
    'POST',
    `${backend.webBase}/api/auth/desktop-handoff/code`,
    {
      state,
      challenge: url.searchParams.get('challenge'),
      wrapped_mk: await wrapForApp(fromBase64Url(kx), masterKey, state),
      mk_check: await masterKeyCheck(masterKey, session.user.id),
    },
    session.access_token,
  )
  return `tavrine://auth-handoff?${new URLSearchParams({ code, state })}`
}

test('a sign-in in the browser signs in here, also when the application was closed meanwhile', async () => {
  const before = start()
  before.handoff.startBrowserHandoff({ intent: 'signup' })
  // Unpadded base64url turns the 16 bytes of the state into 22 characters, and the 32 bytes of the
  // hash and of kx into 43. No language was passed, so ja comes from the device's locale.
  expect(before.opened[0]).toMatch(
    /\/app\/desktop-link\?state=[\w-]{22}&challenge=[\w-]{43}&lang=ja&intent=signup#kx=[\w-]{43}$/,
  )
  // The file holds the verifier and kx in plain text until the link comes back.
  expect(statSync(join(backend.userData, 'handoff-pending.json')).mode & 0o777).toBe(0o600)

  const link = await approve(before.opened[0], 'ann@example.org')
  // A new application has no start in memory, so completing the link depends on the stored file.
  const { auth, handoff, keys, events, counted } = start()
  expect(await handoff.completeBrowserHandoff(link)).toBe(true)
  expect(events).toEqual([{ type: 'completed', email: 'ann@example.org' }])
  expect(auth.getState().email).toBe('ann@example.org')
  expect(keys.adoptHandoffKey.mock.calls[0]?.slice(0, 2)).toEqual([
    auth.getState().userId,
    Buffer.from(masterKey),
  ])
  expect(keys.setHandoffBusy.mock.calls).toEqual([[true], [false]])
  // Nobody was signed in when the browser opened, so the start was not counted then. The flag
  // travelled in the file, and the count follows below, once the account and its provider are
  // known.
  expect(before.counted).toEqual([])
  expect(counted).toEqual([{ platform: 'linux', app_version: '1.3.72', provider: 'google' }])
  expect(await handoff.completeBrowserHandoff(link)).toBe(false)
})

// A dot is outside the base64url alphabet, so the first row is sure to change the state, whatever
// was drawn.
test.each<[string, (link: string) => string, number]>([
  ['another state', link => link.replace(/state=./, 'state=.'), 0],
  ['no state', link => link.replace(/&state.*/, ''), 0],
  ['no code', link => link.replace(/code=[^&]*/, 'code='), 0],
  ['another host', link => link.replace('auth-handoff', 'auth-callback'), 0],
  ['another scheme', link => link.replace('tavrine', 'https'), 0],
  ['too late', link => link, 600_001],
])('a link is ignored: %s', async (_, tamper, later) => {
  const { auth, handoff, opened, events } = start()
  handoff.startBrowserHandoff()
  const link = await approve(opened[0], 'ann@example.org')
  // The window is 600,000 ms and its last millisecond still counts, so the late row needs 600,001.
  backend.clock.now += later
  expect(await handoff.completeBrowserHandoff(tamper(link))).toBe(false)
  expect(events).toEqual([])
  expect(auth.getState().signedIn).toBe(false)
  // An ignored link must not use up the start: the untouched link still works afterwards, except
  // in the late row, where the start has been cleared.
  if (!later) expect(await handoff.completeBrowserHandoff(link)).toBe(true)
})

test('failures before the key is out leave the start open for another link', async () => {
  const { handoff, opened, events } = start()
  handoff.startBrowserHandoff()
  // Complete except for a foreign state, which is compared before unwrapping, so the unusable key
  // is not what fails here.
  const reply = { token_hash: 'x', wrapped_mk: 'v1.x.x', email: 'a@example.org', state: 'other' }
  backend.router.faults.push(
    { path: REDEEM, status: 400, times: 1 },
    { path: REDEEM, status: 500, times: 1 },
    { path: REDEEM, status: 200, body: '<html>', times: 1 },
    { path: REDEEM, status: 200, body: JSON.stringify(reply), times: 1 },
  )
  // One fault is spent on each of the first four rounds, and the fifth reaches the real route. The
  // same opened address serves them all, because the start is cleared after a good reply.
  for (let i = 0; i < 5; i++) {
    await handoff.completeBrowserHandoff(await approve(opened[0], 'ann@example.org'))
  }
  expect(events.map(event => event.type)).toEqual(['expired', 'failed', 'failed', 'failed', 'completed'])
})

test('another account than the signed-in one is asked about first', async () => {
  const { auth, handoff, opened, events } = start()
  await auth.signUp('ann@example.org', 'correct horse')
  const approveBen = async () => {
    handoff.startBrowserHandoff()
    await handoff.completeBrowserHandoff(await approve(opened.at(-1), 'ben@example.org'))
    expect(events.at(-1)).toEqual({ type: 'confirm', email: 'ben@example.org' })
    expect(auth.getState().email).toBe('ann@example.org')
  }
  await approveBen()
  // Anything but the boolean true is a refusal, and the waiting handoff is dropped before the
  // answer is looked at; that is why the proper true on the next line comes too late.
  expect(await handoff.confirmBrowserHandoff('true' as never)).toBe(false)
  expect(await handoff.confirmBrowserHandoff(true)).toBe(false)
  await approveBen()
  backend.clock.now += 600_001
  expect(await handoff.confirmBrowserHandoff(true)).toBe(false)
  expect(auth.getState().email).toBe('ann@example.org')
  // Needs a whole new start, since redeeming cleared the pending one and the late answer dropped
  // the waiting account.
  await approveBen()
  expect(await handoff.confirmBrowserHandoff(true)).toBe(true)
  expect(auth.getState().email).toBe('ben@example.org')
})

test('a key that does not verify ends a new session, but not the one of the same account', async () => {
  const { auth, handoff, keys, opened, events } = start()
  keys.adoptHandoffKey.mockResolvedValue(false)
  const attempt = async () => {
    handoff.startBrowserHandoff()
    await handoff.completeBrowserHandoff(await approve(opened.at(-1), 'ann@example.org'))
    expect(events.at(-1)).toEqual({ type: 'failed' })
  }
  // Nobody was signed in before, so the session opened by the link has to be closed again when its
  // key is discarded.
  await attempt()
  expect(auth.getState().signedIn).toBe(false)
  await auth.signUp('other@example.org', 'correct horse')
  auth.signOut()
  // The account was created through Google, so it gets a password here to sign in with before the
  // second attempt.
  await backend.accounts.setPassword(backend.accounts.find('ann@example.org') as never, 'typed')
  await auth.signIn('ann@example.org', 'typed')
  // The link now opens a session for the account that is already signed in. The attempt still
  // reports a failure, but signing out would punish the user for a bad link.
  await attempt()
  expect(auth.getState().email).toBe('ann@example.org')
})

test('Google answers with one link for each start, and its tokens do not outlive it', async () => {
  const { auth, oauth, keys } = start()
  const authorize = async (): Promise<string> => {
    const address = withSignInTicket(oauth.startGoogleOAuth('apple'), backend.accounts.ticketFolder)
    // Sends the form of the local sign-in page. The redirect is left alone because fetch can't
    // follow the application's own scheme; the link is read from the header.
    const answer = await fetch(address, {
      method: 'POST',
      body: new URLSearchParams({ email: 'ann@example.org' }),
      redirect: 'manual',
    })
    return answer.headers.get('location') ?? ''
  }
  const link = await authorize()
  expect(await oauth.completeGoogleOAuth(link)).toBe(true)
  expect(auth.getState().email).toBe('ann@example.org')
  expect(keys.bootstrapOAuthKeys).toHaveBeenCalledOnce()
  expect(await oauth.completeGoogleOAuth(link)).toBe(false)

  const late = await authorize()
  backend.clock.now += 900_001
  expect(await oauth.completeGoogleOAuth(late)).toBe(false)
  // Completing clears the wait before it reads the answer, so each failing link needs its own
  // start; without one the result would be false, not an error.
  oauth.startGoogleOAuth()
  await expect(oauth.completeGoogleOAuth('tavrine://auth-callback#error=access_denied')).rejects.toThrow(
    'access_denied',
  )
  oauth.startGoogleOAuth()
  await expect(oauth.completeGoogleOAuth('tavrine://auth-callback#access_token=x')).rejects.toThrow(
    'did not complete',
  )
  expect(auth.getState().email).toBe('ann@example.org')

  const foreign = oauth.startGoogleOAuth().replace(/redirect_to=.*/, 'redirect_to=https%3A%2F%2Fexample.org')
  expect((await fetch(foreign)).status).toBe(400)
})

test.each([
  ['handoff', 403],
  ['speech', 403],
  ['recovery', 200],
])('a one-time secret for "%s" answers a request for a session with %i', async (type, status) => {
  const account = await backend.accounts.create('ann@example.org', 'google')
  // Issued under the same type that the request names, and valid for a minute, so a 403 is about
  // the type and not about a mismatch or age.
  const token_hash = backend.accounts.issueToken(account!, type, 60_000)
  const reply = await fetch(`${backend.webBase}/backend/auth/v1/verify`, {
    method: 'POST',
    headers: { apikey: 'local' },
    body: JSON.stringify({ type, token_hash }),
  })
  expect(reply.status).toBe(status)
})
