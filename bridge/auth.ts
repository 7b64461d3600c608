import type { AuthState, HandoffEvent, OAuthProvider } from '../common/auth.ts'
import type { UiLanguage } from '../common/text-lookup.ts'
import { listener, request } from './contract.ts'

export const auth = {
  getState: request<[], AuthState>(),
  /** Opens the browser; the result arrives as "changed", or as an error notice. */
  oauthStart: request<[provider: OAuthProvider]>(),
  /** Opens the browser; the result arrives as a hand-off event. */
  handoffStart: request<[lang?: UiLanguage, intent?: 'signin' | 'signup']>(),
  /** The answer to a "confirm" event; false when nothing was switched. */
  handoffConfirm: request<[accept: boolean], boolean>(),
  onHandoffEvent: listener<HandoffEvent>(),
  signIn: request<[email: string, password: string], AuthState>(),
  signUp: request<[email: string, password: string], AuthState>(),
  signOut: request(),
  resetPassword: request<[email: string, lang?: UiLanguage]>(),
  changePassword: request<[currentPassword: string, newPassword: string]>(),
  onChanged: listener<AuthState>(),
}
