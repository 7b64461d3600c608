export interface AuthState {
  signedIn: boolean
  email: string | null
  userId: string | null
}

export const SIGNED_OUT: AuthState = { signedIn: false, email: null, userId: null }
