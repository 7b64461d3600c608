import type { OAuthProvider } from '../../../common/auth.ts'
import { mainText } from '../../texts/main-text.ts'
import type { AuthClient } from '../auth-client.ts'
import type { AuthService } from '../auth-service.ts'
import type { KeyService } from '../keys/key-service.ts'
import { linkKind } from './sign-in-links.ts'

const OAUTH_WINDOW_MS = 900_000

/**
 * Sign-in with Google or Apple: the browser goes to the provider and comes back with a link that holds the new
 * session. One link is taken for each start, within a quarter of an hour.
 */
export class OAuthSignIn {
  readonly #auth: AuthService
  readonly #session: AuthClient
  readonly #keys: KeyService
  readonly #scheme: string
  #pendingUntil = 0
  #provider: OAuthProvider = 'google'

  constructor(auth: AuthService, session: AuthClient, keys: KeyService, scheme: string) {
    this.#auth = auth
    this.#session = session
    this.#keys = keys
    this.#scheme = scheme
  }

  /** Whose sign-in was started last. */
  get provider(): OAuthProvider {
    return this.#provider
  }

  /** Returns the address to open in the browser. */
  startGoogleOAuth(provider: OAuthProvider = 'google'): string {
    this.#auth.getClient()
    this.#provider = provider
    this.#pendingUntil = Date.now() + OAUTH_WINDOW_MS
    return this.#session.authorizeAddress(provider, `${this.#scheme}://auth-callback`)
  }

  /** False for a link that nobody waits for; a failed sign-in throws. */
  async completeGoogleOAuth(link: string): Promise<boolean> {
    if (linkKind(link, this.#scheme) !== 'auth-callback') return false
    const expected = Date.now() <= this.#pendingUntil
    this.#pendingUntil = 0
    if (!expected) return false

    const answer = new URLSearchParams(new URL(link).hash.slice(1))
    const failure = answer.get('error_description') || answer.get('error')
    if (failure) throw new Error(failure)
    const refreshToken = answer.get('refresh_token')
    if (!answer.get('access_token') || !refreshToken) throw new Error(mainText('auth.signInIncomplete'))
    const session = await this.#session.adoptSession(refreshToken)
    await this.#keys.bootstrapOAuthKeys(session.user.id)
    return true
  }
}
