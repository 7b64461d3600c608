/*
 * Sets a new password for whoever opens a recovery link. The token from the fragment is traded for
 * a session, whose email address is needed to derive the new password before it is stored.
 */
import { ask, FormError, type WebSession } from './account.ts'
import { onSubmit, showDone } from './form.ts'
import { deriveAuthKeys } from './web-keys.ts'

let session: WebSession | null = null

onSubmit(async ({ password = '' }) => {
  const token = new URLSearchParams(location.hash.slice(1)).get('token')
  // the letter's link works once, the password may take more tries
  session ??= await ask<WebSession>('POST', '/backend/auth/v1/verify', {
    type: 'recovery',
    token_hash: token,
  }).catch(() => {
    throw new FormError('incomplete')
  })
  const { authPassword } = await deriveAuthKeys(session.user.email, password)
  await ask('PUT', '/backend/auth/v1/user', { password: authPassword }, session.access_token)
  // The new password is already set, so a failed logout does not count as a failure.
  await ask('POST', '/backend/auth/v1/logout', undefined, session.access_token).catch(() => {})
  showDone()
})
