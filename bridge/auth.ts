import type { AuthState } from '../common/auth.ts'
import { listener, request } from './contract.ts'

export const auth = {
  getState: request<[], AuthState>(),
  oauthStart: request<[unknown], unknown>(),
  handoffStart: request<[unknown, unknown], unknown>(),
  handoffConfirm: request<[unknown], unknown>(),
  onHandoffEvent: listener<unknown>(),
  signIn: request<[email: string, password: string], unknown>(),
  signUp: request<[email: string, password: string], unknown>(),
  signOut: request(),
  resetPassword: request<[unknown, unknown], unknown>(),
  changePassword: request<[unknown, unknown], unknown>(),
  onChanged: listener<AuthState>(),
}
