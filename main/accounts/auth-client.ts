import { DAY_MS } from '../../common/clock.ts'
import { fieldsOf, isRecord } from '../../common/values.ts'
import { logError } from '../basics/error-log.ts'
import { Listeners } from '../basics/listeners.ts'
import { mainText } from '../texts/main-text.ts'
import { BackendError } from './backend-client.ts'
import { askHosted, BAD_ANSWER, badAnswer, type HostedRequest, type HostedService } from './hosted-service.ts'
import type { SessionFileStorage } from './session-storage.ts'

export interface Session {
  accessToken: string
  refreshToken: string
  /** By this computer's clock, which may be wrong: only differences of it are used. */
  receivedAt: number
  lifetimeMs: number
  user: AuthUser
}

interface AuthUser {
  id: string
  email: string | null
  /** What the provider calls the user. Sessions stored by older versions don't have it. */
  name?: string
  /** How the account was made, such as "google"; the first one first. */
  providers: string[]
}

const USUAL_LIFETIME_S = 3600
/** The part of its life after which an access token is renewed. */
const FRESH_PART = 0.9
const CLOCK_TOLERANCE_MS = 60_000
const MIN_REFRESH_WAIT_MS = 10_000
const MAX_REFRESH_WAIT_MS = DAY_MS
const REFRESH_RETRY_MS = 30_000

/**
 * The session with the hosted accounts: opens it in every way there is, keeps it in its file, renews its access
 * token by itself and tells each change. An answer that arrives after the account has changed is dropped.
 */
export class AuthClient {
  readonly #service: HostedService
  readonly #storage: SessionFileStorage
  readonly #changes = new Listeners<[Session | null]>('AuthClient')
  #accountGone: (user: AuthUser) => void = () => {}
  #session: Session | null | undefined
  /** The service has ended the last session, and nobody has signed in since. */
  hasEnded = false
  #accountChanges = 0
  #refreshing: { token: string; done: Promise<void> } | null = null
  #refreshTimer: NodeJS.Timeout | undefined

  constructor(service: HostedService, storage: SessionFileStorage) {
    this.#service = service
    this.#storage = storage
  }

  /** Hears every new session, also a renewed one of the same account, and null at the end of one. */
  readonly onChange = this.#changes.add

  /** Hears when a session has ended because its account was deleted on another device. */
  onAccountGone(listener: (user: AuthUser) => void): void {
    this.#accountGone = listener
  }

  /** As it is stored; asks nobody. */
  get session(): Session | null {
    if (this.#session === undefined) {
      this.#session = storedSession(this.#storage.read())
      this.#planRefresh()
    }
    return this.#session
  }

  /** The account's token, renewed first when it has run out. Offline it is the old one. */
  async accessToken(): Promise<string | null> {
    const session = this.session
    if (!session) return null
    const age = Date.now() - session.receivedAt
    if (age < -CLOCK_TOLERANCE_MS || age >= session.lifetimeMs) await this.refresh().catch(() => {})
    return this.session?.user.id === session.user.id ? this.session.accessToken : null
  }

  signInWithPassword(email: string, password: string): Promise<Session> {
    return this.#openSession('/auth/v1/token?grant_type=password', { email, password })
  }

  /** Null when the address must be confirmed by e-mail first. */
  async signUp(email: string, password: string): Promise<Session | null> {
    const before = this.#accountChanges
    const answer = await this.#ask({
      method: 'POST',
      path: '/auth/v1/signup',
      body: { email, password },
      token: null,
    })
    if (!isRecord(answer)) throw badAnswer()
    return 'access_token' in answer ? this.#install(answer, before) : null
  }

  /**
   * Takes over a session whose tokens came in a link. They are exchanged at once, so the refresh token that
   * stays behind in the browser's history is worth nothing.
   */
  adoptSession(refreshToken: string): Promise<Session> {
    return this.#openSession('/auth/v1/token?grant_type=refresh_token', { refresh_token: refreshToken })
  }

  redeemOneTimeToken(tokenHash: string): Promise<Session> {
    return this.#openSession('/auth/v1/verify', { type: 'magiclink', token_hash: tokenHash })
  }

  /** Where the browser starts a sign-in with another service. */
  authorizeAddress(provider: string, redirectTo: string): string {
    const query = new URLSearchParams({ provider, redirect_to: redirectTo })
    return `${this.#service.url}/auth/v1/authorize?${query}`
  }

  /** Fails with the server's status when it doesn't accept the token. */
  async checkToken(token: string): Promise<void> {
    await this.#ask({ method: 'GET', path: '/auth/v1/user', token })
  }

  /** Null when the service can't say. */
  async hasAccount(token: string): Promise<boolean | null> {
    try {
      await this.checkToken(token)
      return true
    } catch (error) {
      const code = error instanceof BackendError ? error.code : ''
      // it looks for the account first, and then for the sign-in
      return code === 'user_not_found' ? false : code === 'session_not_found' ? true : null
    }
  }

  async updatePassword(password: string): Promise<void> {
    const token = await this.accessToken()
    await this.#ask({ method: 'PUT', path: '/auth/v1/user', body: { password }, token })
  }

  async sendResetEmail(email: string, redirectTo: string): Promise<void> {
    const query = new URLSearchParams({ redirect_to: redirectTo })
    await this.#ask({ method: 'POST', path: `/auth/v1/recover?${query}`, body: { email }, token: null })
  }

  /**
   * Renews the access token. When the server refuses, the session has ended; when it can't be reached, the
   * session stays and is tried again. `refusedWith` is the status that the old token got, for the log.
   */
  refresh(refusedWith?: number): Promise<void> {
    const session = this.session
    if (!session) return Promise.resolve()
    if (this.#refreshing?.token !== session.refreshToken) {
      const done = this.#refresh(session, refusedWith).finally(() => {
        if (this.#refreshing?.done === done) this.#refreshing = null
      })
      this.#refreshing = { token: session.refreshToken, done }
    }
    return this.#refreshing.done
  }

  /** Before its time, as after a new password: then the session is renewed, or it has ended. */
  tokenRefused(token: string): void {
    const { session } = this
    // a backend that refuses even new tokens isn't asked for more of them
    if (session?.accessToken !== token || Date.now() - session.receivedAt < MIN_REFRESH_WAIT_MS) return
    this.refresh(401).catch(() => {})
  }

  /** Ends the session on this computer at once; the backend is told when it can be reached. */
  signOut(): void {
    const token = this.session?.accessToken
    if (!token) return
    this.#keep(null)
    void this.#ask({ method: 'POST', path: '/auth/v1/logout?scope=local', token }).catch(() => {})
  }

  async #refresh(session: Session, refusedWith?: number): Promise<void> {
    const isCurrent = () => this.session?.refreshToken === session.refreshToken
    try {
      const answer = await this.#ask({
        method: 'POST',
        path: '/auth/v1/token?grant_type=refresh_token',
        body: { refresh_token: session.refreshToken },
        token: null,
      })
      const renewed = this.#sessionFrom(answer)
      if (renewed.user.id !== session.user.id) throw badAnswer()
      if (isCurrent()) this.#keep(renewed)
    } catch (error) {
      if (!isCurrent()) return
      if (endsSession(error)) {
        const status = refusedWith ?? error.status
        logError('AuthService', `session no longer valid (${status}); signing out locally`)
        const isGone = (await this.hasAccount(session.accessToken)) === false
        if (!isCurrent()) return
        this.hasEnded = true
        this.#keep(null)
        if (isGone) this.#accountGone(session.user)
      } else {
        this.#startTimer(REFRESH_RETRY_MS)
      }
      throw error
    }
  }

  async #openSession(path: string, body: Record<string, string>): Promise<Session> {
    const before = this.#accountChanges
    return this.#install(await this.#ask({ method: 'POST', path, body, token: null }), before)
  }

  #install(answer: unknown, accountChanges: number): Session {
    const session = this.#sessionFrom(answer)
    if (accountChanges !== this.#accountChanges) {
      throw new BackendError(mainText('auth.signInFailedRetry'), 'superseded')
    }
    this.#keep(session)
    return session
  }

  #keep(session: Session | null): void {
    if (session?.user.id !== this.session?.user.id) this.#accountChanges++
    this.#session = session
    if (session) {
      this.hasEnded = false
      this.#storage.write(JSON.stringify(session))
    } else this.#storage.remove()
    this.#planRefresh()
    this.#changes.tell(session)
  }

  #planRefresh(): void {
    clearTimeout(this.#refreshTimer)
    if (!this.#session) return
    const { receivedAt, lifetimeMs } = this.#session
    const wait = receivedAt + lifetimeMs * FRESH_PART - Date.now()
    this.#startTimer(Math.min(Math.max(wait, MIN_REFRESH_WAIT_MS), MAX_REFRESH_WAIT_MS))
  }

  #startTimer(wait: number): void {
    clearTimeout(this.#refreshTimer)
    this.#refreshTimer = setTimeout(() => void this.refresh().catch(() => {}), wait)
    this.#refreshTimer.unref()
  }

  #sessionFrom(answer: unknown): Session {
    const fields = fieldsOf(answer)
    const { access_token, refresh_token, expires_in, user } = fields
    if (typeof access_token !== 'string' || typeof refresh_token !== 'string') throw badAnswer()
    if (!isRecord(user) || typeof user.id !== 'string' || !user.id) throw badAnswer()
    const lifetime = typeof expires_in === 'number' && expires_in > 0 ? expires_in : USUAL_LIFETIME_S
    return {
      accessToken: access_token,
      refreshToken: refresh_token,
      receivedAt: Date.now(),
      lifetimeMs: lifetime * 1000,
      user: {
        id: user.id,
        email: typeof user.email === 'string' && user.email ? user.email : null,
        name: nameOf(user.user_metadata),
        providers: providersOf(user.app_metadata),
      },
    }
  }

  #ask(request: HostedRequest): Promise<unknown> {
    return askHosted(this.#service, request)
  }
}

/** The service itself refused the refresh token; a limit, a fault or a foreign answer doesn't end a session. */
function endsSession(error: unknown): error is BackendError {
  return error instanceof BackendError && error.code !== BAD_ANSWER && [400, 401, 403].includes(error.status)
}

function nameOf(metadata: unknown): string | undefined {
  if (!isRecord(metadata)) return undefined
  return [metadata.full_name, metadata.name, metadata.display_name]
    .map(name => (typeof name === 'string' ? name.trim() : ''))
    .find(Boolean)
}

function providersOf(metadata: unknown): string[] {
  if (!isRecord(metadata)) return []
  const listed = Array.isArray(metadata.providers) ? metadata.providers : []
  const names = [metadata.provider, ...listed].filter(name => typeof name === 'string')
  return [...new Set(names)]
}

function storedSession(text: string | null): Session | null {
  try {
    const session = JSON.parse(text ?? 'null') as Session | null
    const complete =
      session?.accessToken && session.refreshToken && session.user?.id && session.lifetimeMs > 0
    return complete ? session : null
  } catch {
    return null
  }
}
