/*
 * Signs a person in by password or through Google and hands the result to the application. Both
 * ways end in `handOver`, which fetches the master key, trades it and the session for a code, and
 * opens the application's link with that code. `state`, `challenge` and `kx` are read once at load
 * and shared by all handlers, so they must be read before the address is changed.
 */
import { APP_URL_SCHEME, PASSWORD_MIN_CHARS } from '../../../common/auth.ts'
import { ask, FormError, masterKeyOf, type WebSession } from './account.ts'
import { element, onSubmit, run, showDone, showMessage } from './form.ts'
import { type Bytes, deriveAuthKeys, fromBase64Url, masterKeyCheck, wrapForApp } from './web-keys.ts'

// The application's key for this sign-in stands behind "#", so it is never sent. It has to outlive the way to
// Google and back, whose answer stands in the same place.
const KEPT = 'kx'
const query = new URLSearchParams(location.search)
const fragment = new URLSearchParams(location.hash.slice(1))
const state = query.get('state')
const challenge = query.get('challenge')
/**
 * After the return from Google the fragment holds `access_token` in place of `kx`, so the stored
 * copy steps in.
 */
const kx = fragment.get('kx') ?? sessionStorage.getItem(KEPT)
if (!state || !challenge || !kx) showMessage('incomplete')

onSubmit(async ({ email = '', password = '' }, button) => {
  if (button === 'signup' && password.length < PASSWORD_MIN_CHARS) throw new FormError('short')
  // `authPassword` goes to the server in place of the typed password; `encKey` stays in the page
  // for `masterKeyOf`.
  const { authPassword, encKey } = await deriveAuthKeys(email, password)
  const path = button === 'signup' ? '/backend/auth/v1/signup' : '/backend/auth/v1/token?grant_type=password'
  const session = await ask<WebSession>('POST', path, { email, password: authPassword }).catch(explain)
  await handOver(session, encKey)
})

element('#google').addEventListener('click', () => {
  sessionStorage.setItem(KEPT, kx ?? '')
  // The query carries `state` and `challenge` through the round trip. The fragment is left out,
  // which is why `kx` was stored first.
  const back = location.origin + location.pathname + location.search
  location.href = `/backend/auth/v1/authorize?${new URLSearchParams({ provider: 'google', redirect_to: back, ticket: query.get('ticket') ?? '' })}`
})

const token = fragment.get('access_token')
if (token) {
  // Takes the token out of the address bar and the history entry; its value is already in `token`.
  history.replaceState(null, '', location.pathname + location.search)
  void run(async () => {
    const user = await ask<WebSession['user']>('GET', '/backend/auth/v1/user', undefined, token)
    // No password was typed, so there is no key to open a wrapped master key with: `masterKeyOf`
    // then ends in "locked" unless a kept copy exists or the account has no keys yet.
    await handOver({ access_token: token, user }, null)
  })
}

/** Gives the application a code by which it gets its own session, and the master key under its key. */
async function handOver(session: WebSession, encKey: Bytes | null): Promise<void> {
  // The message shown at load does not stop the form from being sent, so the check is repeated
  // here.
  if (!state || !challenge || !kx) throw new FormError('incomplete')
  const masterKey = await masterKeyOf(session, encKey)
  const { code } = await ask<{ code: string }>(
    'POST',
    '/api/auth/desktop-handoff/code',
    {
      state,
      challenge,
      wrapped_mk: await wrapForApp(fromBase64Url(kx), masterKey, state),
      mk_check: await masterKeyCheck(masterKey, session.user.id),
    },
    session.access_token,
  )
  // Comes after the code request, which needs this session's token. A failure is ignored because
  // the code is already issued.
  await ask('POST', '/backend/auth/v1/logout', undefined, session.access_token).catch(() => {})
  sessionStorage.removeItem(KEPT)
  const link = `${APP_URL_SCHEME}://auth-handoff?${new URLSearchParams({ code, state })}`
  const open = showDone().querySelector('a') as HTMLAnchorElement
  // The same link stays on the page for a click, in case the browser does not follow the jump
  // below.
  open.href = link
  location.href = link
}

function explain(error: Error): never {
  if (error.message === 'invalid_credentials') throw new FormError('refused')
  if (error.message === 'user_already_exists') throw new FormError('taken')
  throw error
}
