/*
 * Signs in with the email and a password derived from the typed one, then uses the access token
 * from that reply to switch the live relay to what the pressed button says.
 */
import { ask, FormError, type WebSession } from '../../accounts/pages/account.ts'
import { onSubmit, showMessage } from '../../accounts/pages/form.ts'
import { deriveAuthKeys } from '../../accounts/pages/web-keys.ts'

onSubmit(async ({ email = '', password = '' }, button) => {
  const { authPassword } = await deriveAuthKeys(email, password)
  const session = await ask<WebSession>('POST', '/backend/auth/v1/token?grant_type=password', {
    email,
    password: authPassword,
  }).catch(error => {
    throw error.message === 'invalid_credentials' ? new FormError('refused') : error
  })
  await ask('PUT', '/api/live/settings', { enabled: button === 'on' }, session.access_token)
  showMessage(button)
})
