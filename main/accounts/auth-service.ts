import { type AuthState, PASSWORD_MIN_CHARS, SIGNED_OUT } from '../../common/auth.ts'
import { isRecord, messageOf } from '../../common/values.ts'
import { logError } from '../basics/error-log.ts'
import { Listeners } from '../basics/listeners.ts'
import { mainText } from '../texts/main-text.ts'
import type { AuthClient, Session } from './auth-client.ts'
import { type BackendClient, BackendError } from './backend-client.ts'
import type { DerivedSignIns } from './derived-sign-ins.ts'
import { BAD_ANSWER } from './hosted-service.ts'
import type { KeyService } from './keys/key-service.ts'
import { deriveAuthKeys } from './sealing/key-derivation.ts'

const LIVE_TOKEN_RECHECK_MS = 300_000
const RESET_TIMEOUT_MS = 15_000

interface AuthServiceOptions {
  /** False in a build without hosted accounts. */
  configured: boolean
  session: AuthClient
  tables: BackendClient
  keys: KeyService
  webBase: string
  derivedSignIns?: DerivedSignIns
  /** Hears of each refused password, never the password. */
  reportAuthFailure?: (email: string, reason: string) => void
}

/**
 * The one owner of the user's sign-in. Every other service hears of the account from here, in the order in which
 * they subscribed, and takes the token of its backend requests from here. The typed password stays on this
 * computer: the backend knows one that is derived from it.
 */
export class AuthService {
  readonly #options: AuthServiceOptions
  readonly #session: AuthClient
  readonly #keys: KeyService
  readonly #changes = new Listeners<[AuthState]>('AuthService')
  #liveCheckedAt = 0

  constructor(options: AuthServiceOptions) {
    this.#options = options
    this.#session = options.session
    this.#keys = options.keys
    this.#session.onChange(session => this.#changes.tell(toAuthState(session)))
  }

  isConfigured(): boolean {
    return this.#options.configured
  }

  /** The account's tables and procedures. */
  getClient(): BackendClient {
    this.#requireConfigured()
    return this.#options.tables
  }

  /** Hears every change, also a renewed token of the same account. */
  readonly onChange = this.#changes.add

  getState(): AuthState {
    if (!this.#options.configured) return SIGNED_OUT
    const { session, hasEnded } = this.#session
    return { ...toAuthState(session), ...(hasEnded && { hasEnded }) }
  }

  /** The name that came with the account, such as from a Google sign-in. */
  accountName(): string | null {
    return this.#session.session?.user.name ?? null
  }

  async signIn(email: string, password: string): Promise<AuthState> {
    const { authPassword, encKey } = await this.#derive(email, password)
    const { session, legacy } = await this.#proveSignIn(email, authPassword, password, message =>
      this.#options.reportAuthFailure?.(email, message),
    )
    const unlock = legacy
      ? this.#keys.migrateLegacyAccount(session.user.id, email, password)
      : this.#keys.unlockAfterLogin(session.user.id, email, encKey)
    await unlock.catch(error => {
      const what = legacy ? 'legacy E2EE migration' : 'E2EE unlock'
      console.error(`[Auth] ${what} failed:`, messageOf(error))
    })
    return toAuthState(session)
  }

  async signUp(email: string, password: string): Promise<AuthState> {
    requireLength(password)
    const { authPassword, encKey } = await this.#derive(email, password)
    const mode = await this.#keys.fetchSignupMode()
    const session = await this.#session.signUp(email, authPassword)
    if (!session) throw new Error(mainText('auth.accountCreatedConfirm'))
    this.#options.derivedSignIns?.add(email)
    await this.#keys.createKeysForNewAccount(session.user.id, email, encKey, mode)
    return toAuthState(session)
  }

  /** Makes the keys of a signed-in account that has none; signing in again proves the password. */
  async setupMissingEncryptionKeys(email: string, password: string): Promise<void> {
    const { authPassword, encKey } = await this.#derive(email, password)
    const { session, legacy } = await this.#proveSignIn(email, authPassword, password)
    if (legacy) await this.#keys.migrateLegacyAccount(session.user.id, email, password)
    else await this.#keys.setupMissingKeys(session.user.id, email, encKey)
  }

  async changePassword(email: string, currentPassword: string, newPassword: string): Promise<void> {
    requireLength(newPassword)
    const prove = (authPassword: string, typed: string) => this.#provePassword(email, authPassword, typed)
    await this.#keys.changePassword(email, currentPassword, newPassword, prove)
    this.#options.derivedSignIns?.add(email)
  }

  unlockWithRecoveryCode(code: string, password = ''): Promise<void> {
    const prove = (authPassword: string) =>
      this.#provePassword(this.getState().email ?? '', authPassword, password)
    return this.#keys.unlockWithRecoveryCode(code, password, prove)
  }

  /** On this computer only; other devices stay signed in. */
  signOut(): void {
    this.#session.signOut()
  }

  /**
   * The token for a backend request, or null when nobody is signed in. Every five minutes the server is asked
   * whether it still takes it; only its refusal ends the sign-in.
   */
  async liveAccessToken(): Promise<string | null> {
    const userId = this.getState().userId
    const token = userId && (await this.#session.accessToken())
    if (!token || Date.now() - this.#liveCheckedAt < LIVE_TOKEN_RECHECK_MS) return token
    try {
      await this.#session.checkToken(token)
    } catch (error) {
      const status = error instanceof BackendError ? error.status : 0
      if (status !== 401 && status !== 403) return token
      try {
        await this.#session.refresh(status)
      } catch {
        return this.getState().userId === userId ? token : null
      }
    }
    const session = this.#session.session
    // whoever asked did so for the account of that moment
    if (session?.user.id !== userId) return null
    this.#liveCheckedAt = Date.now()
    return session.accessToken
  }

  async resetPassword(email: string, lang: 'en' | 'ja' = 'en'): Promise<void> {
    this.#requireConfigured()
    if (await this.#sendLocalizedReset(email, lang)) return
    console.warn('[Auth] the localized reset e-mail is unavailable; the standard one is sent')
    await this.#session.sendResetEmail(email, `${this.#options.webBase}/reset`)
  }

  async #sendLocalizedReset(email: string, lang: string): Promise<boolean> {
    try {
      const response = await fetch(`${this.#options.webBase}/api/auth/reset-email`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ email, lang }),
        signal: AbortSignal.timeout(RESET_TIMEOUT_MS),
      })
      const answer: unknown = await response.json()
      return response.ok && isRecord(answer) && answer.ok === true
    } catch {
      return false
    }
  }

  async #derive(email: string, password: string) {
    this.#requireConfigured()
    return deriveAuthKeys(email, password)
  }

  /**
   * Signs in with the derived password. An older account is known by the typed one still: that is tried once, where
   * the derived one has never worked, and `legacy` then tells that it has to be brought up to date. A failure is the
   * first attempt's.
   */
  async #proveSignIn(
    email: string,
    authPassword: string,
    password: string,
    refused?: (message: string) => void,
  ): Promise<{ session: Session; legacy: boolean }> {
    try {
      const session = await this.#session.signInWithPassword(email, authPassword)
      this.#options.derivedSignIns?.add(email)
      return { session, legacy: false }
    } catch (error) {
      if (!isInvalidCredentials(error)) throw error
      if (this.#options.derivedSignIns?.has(email)) {
        refused?.(error.message)
        throw error
      }
      try {
        return { session: await this.#session.signInWithPassword(email, password), legacy: true }
      } catch {
        refused?.(error.message)
        throw error
      }
    }
  }

  async #provePassword(email: string, authPassword: string, password: string): Promise<void> {
    try {
      await this.#proveSignIn(email, authPassword, password)
    } catch (error) {
      throw isInvalidCredentials(error) ? new Error(mainText('e2ee.wrongCurrentPassword')) : error
    }
  }

  #requireConfigured(): void {
    if (this.#options.configured) return
    logError('AuthService', 'the backend endpoint and the public client key are missing')
    throw new Error(mainText('auth.accountsUnavailable'))
  }
}

/** The backend sees only the derived password, which is always long. */
function requireLength(password: string): void {
  if (password.length < PASSWORD_MIN_CHARS) throw new Error(mainText('auth.passwordTooShort'))
}

function toAuthState(session: Session | null): AuthState {
  return session ? { signedIn: true, email: session.user.email, userId: session.user.id } : SIGNED_OUT
}

function isInvalidCredentials(error: unknown): error is BackendError {
  if (!(error instanceof BackendError) || error.code === BAD_ANSWER) return false
  // older backends give no code
  return error.code === 'invalid_credentials' || /^invalid login credentials$/i.test(error.message)
}
