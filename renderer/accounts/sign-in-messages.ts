import type { Translate } from '../texts/language.tsx'

export type SignInMode = 'signin' | 'signup'

const WRONG_PASSWORD = /invalid login credentials/i

/** What a refused e-mail sign-in tells the user. Other messages arrive already worded for them. */
export function authErrorMessage(error: string | undefined, mode: SignInMode, translate: Translate): string {
  if (!error) return translate('auth.genericError')
  if (mode === 'signin' && WRONG_PASSWORD.test(error)) {
    return translate('auth.invalidCredentials')
  }
  if (mode === 'signup' && /already registered|already exists/i.test(error)) {
    return translate('auth.alreadyRegistered')
  }
  if (/validate email|invalid email/i.test(error)) return translate('auth.invalidEmail')
  return error
}

/** The same for an account that is signed in but locked. */
export function unlockErrorMessage(error: string | undefined, translate: Translate): string {
  return !error || WRONG_PASSWORD.test(error) ? translate('e2ee.unlockFailed') : error
}
