import type { OAuthProvider } from '../../../common/auth.ts'

export type SignInMethod = 'password' | 'signup' | 'browser' | OAuthProvider

/** Follows a new installation up to its first sign-in. Nothing here waits, fails or sends for an old one. */
export interface InstallFunnel {
  signInStarted: (method: SignInMethod) => void
  /** `reason` is sorted into a few kinds; the text itself isn't sent. */
  signInFailed: (method: SignInMethod, reason: string) => void
  adoptHandoffDownloadId: (id: string | null) => void
}

/** Counts what signed-in users do. */
export interface UsageCounter {
  track: (metric: string, options?: { properties?: Record<string, unknown> }) => void
}
