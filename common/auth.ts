export interface AuthState {
  signedIn: boolean
  email: string | null
  userId: string | null
  /** The backend ended the sign-in, as it does after a change of the password elsewhere. */
  hasEnded?: boolean
}

export const SIGNED_OUT: AuthState = { signedIn: false, email: null, userId: null }

export type OAuthProvider = 'google' | 'apple'

/** How a sign-in that went through the browser goes on. */
export type HandoffEvent =
  | { type: 'failed' }
  | { type: 'expired' }
  /** The browser approved another account than the signed-in one; the user is asked before it switches. */
  | { type: 'confirm'; email: string }
  | { type: 'completed'; email: string }

export type AccountDeletionOutcome =
  'deleted' | 'expired' | 'unavailable' | 'ownsTeam' | 'partial' | 'mismatch' | 'error'

/** What came of the deletion of an account; without an answer of the backend it may still be there. */
export interface DeletionNews {
  userId: string
  email: string
  isDeleted: boolean
}

/** The typed address confirms a deletion only when it is the account's. */
export function emailsMatch(typed: string, accountEmail: string | null): boolean {
  return sameAddress(typed) !== '' && sameAddress(typed) === sameAddress(accountEmail)
}

/** The form in which two spellings of one address are equal. */
export function sameAddress(email: string | null): string {
  return email?.trim().toLowerCase() ?? ''
}

/** Links of this scheme open the application; a browser sign-in comes back by one. */
export const APP_URL_SCHEME = 'tavrine'

/** Of the password as it is typed. */
export const PASSWORD_MIN_CHARS = 6
