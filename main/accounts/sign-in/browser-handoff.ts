import { createHash, randomBytes } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { type HandoffEvent, sameAddress } from '../../../common/auth.ts'
import { AAD_HANDOFF_PREFIX } from '../../../common/key-labels.ts'
import { fieldsOf, isRecord, isText } from '../../../common/values.ts'
import { isSameSecret } from '../../../platform/same-secret.ts'
import { logError } from '../../basics/error-log.ts'
import { Listeners } from '../../basics/listeners.ts'
import { readPrivateJson, writePrivateFile } from '../../basics/private-file.ts'
import type { AuthClient, Session } from '../auth-client.ts'
import type { AuthService } from '../auth-service.ts'
import type { DeviceContext } from '../device.ts'
import type { KeyService } from '../keys/key-service.ts'
import { base64UrlDecode } from '../sealing/encodings.ts'
import { unwrapKey } from '../sealing/sealed.ts'
import { linkKind } from './sign-in-links.ts'
import type { UsageCounter } from './sign-in-reports.ts'

const HANDOFF_WINDOW_MS = 600_000
const REDEEM_TIMEOUT_MS = 30_000

/** What this computer must remember between opening the browser and the link that comes back. */
interface PendingHandoff {
  /** Ties the link and the backend's reply to this start. */
  state: string
  /** Proves at the backend that this application started it. */
  verifier: string
  /** The web site wraps the master key under this one; it reaches the site in a part of the address that is never sent. */
  kx: string
  expires: number
  /** Signed out at the start, so the start is counted once an account is known. */
  startedEventPending: boolean
}

interface RedeemedHandoff {
  tokenHash: string
  mk: Uint8Array
  mkCheck: string | null
  email: string
  startedEventPending: boolean
}

interface BrowserHandoffOptions {
  auth: AuthService
  session: AuthClient
  keys: KeyService
  userData: string
  webBase: string
  scheme: string
  openOutside: (address: string) => unknown
  deviceContext: () => DeviceContext
  analytics: UsageCounter
}

/**
 * Sign-in through the user's own browser: one approval there signs the application in and unlocks its keys,
 * with no password typed here. The outcome arrives as a `HandoffEvent`, because the answer to the start is only
 * that the browser was opened.
 */
export class BrowserHandoff {
  readonly #options: BrowserHandoffOptions
  readonly #file: string
  readonly #events = new Listeners<[HandoffEvent]>('Auth')
  #pending: PendingHandoff | null = null
  #redeeming = false
  #awaitingConfirm: (RedeemedHandoff & { until: number }) | null = null

  constructor(options: BrowserHandoffOptions) {
    this.#options = options
    this.#file = join(options.userData, 'handoff-pending.json')
  }

  readonly onHandoffEvent = this.#events.add

  /** Opens the browser; a new start takes the place of an earlier one. */
  startBrowserHandoff({ lang, intent }: { lang?: 'en' | 'ja'; intent?: 'signin' | 'signup' } = {}): void {
    const { auth, deviceContext, webBase, openOutside } = this.#options
    const signedIn = auth.getState().signedIn
    const pending: PendingHandoff = {
      state: randomBytes(16).toString('base64url'),
      verifier: randomBytes(32).toString('base64url'),
      kx: randomBytes(32).toString('base64url'),
      expires: Date.now() + HANDOFF_WINDOW_MS,
      startedEventPending: !signedIn,
    }
    this.#pending = pending
    this.#awaitingConfirm = null
    try {
      writePrivateFile(this.#file, JSON.stringify(pending))
    } catch (error) {
      logError('Auth', 'could not persist pending browser handoff', error)
    }
    if (signedIn) this.#trackStarted()

    const query = new URLSearchParams({
      state: pending.state,
      challenge: createHash('sha256').update(pending.verifier).digest('base64url'),
      lang: lang ?? (deviceContext().app_locale.toLowerCase().startsWith('ja') ? 'ja' : 'en'),
      ...(intent === 'signup' ? { intent } : {}),
    })
    openOutside(`${webBase}/app/desktop-link?${query}#kx=${pending.kx}`)
  }

  /** False for a link that belongs to no start of ours; every other outcome is an event. */
  async completeBrowserHandoff(link: string): Promise<boolean> {
    if (linkKind(link, this.#options.scheme) !== 'auth-handoff') return false
    const pending = this.#loadPending()
    const query = new URL(link).searchParams
    const code = query.get('code')
    if (!pending || !code || this.#redeeming) return false
    if (!isSameSecret(query.get('state') ?? '', pending.state)) return false
    this.#redeeming = true
    try {
      await this.#whileBusy(() => this.#redeem(pending, code))
    } finally {
      this.#redeeming = false
    }
    return true
  }

  /** The user's answer to a "confirm" event; true when the application switched to the approved account. */
  async confirmBrowserHandoff(accept: boolean): Promise<boolean> {
    const waiting = this.#awaitingConfirm
    this.#awaitingConfirm = null
    if (!waiting || Date.now() > waiting.until || accept !== true) return false
    await this.#whileBusy(() => this.#finish(waiting))
    return true
  }

  async #redeem(pending: PendingHandoff, code: string): Promise<void> {
    const reply = await this.#askBackend(pending, code)
    if ('type' in reply) return this.#events.tell(reply)
    // a later start has taken this one's place while the backend answered
    if (this.#pending !== pending) return
    this.#clearPending()

    const account = this.#options.auth.getState()
    if (account.signedIn && sameAddress(account.email) !== sameAddress(reply.email)) {
      this.#awaitingConfirm = { ...reply, until: Date.now() + HANDOFF_WINDOW_MS }
      return this.#events.tell({ type: 'confirm', email: reply.email })
    }
    await this.#finish(reply)
  }

  /** Until the key is out of its wrap the start stays open, so a further link can try again. */
  async #askBackend(pending: PendingHandoff, code: string): Promise<RedeemedHandoff | HandoffEvent> {
    const { webBase, deviceContext } = this.#options
    try {
      const response = await fetch(`${webBase}/api/auth/desktop-handoff/redeem`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ code, verifier: pending.verifier, context: deviceContext() }),
        signal: AbortSignal.timeout(REDEEM_TIMEOUT_MS),
      })
      if (response.status === 400) return { type: 'expired' }
      if (!response.ok) return { type: 'failed' }
      const reply: unknown = await response.json()
      if (!isRecord(reply) || !isText(reply.state)) return { type: 'failed' }
      if (!isSameSecret(reply.state, pending.state)) return { type: 'failed' }
      const { token_hash: tokenHash, wrapped_mk: wrapped, email, mk_check: mkCheck } = reply
      if (!isText(tokenHash) || !isText(wrapped) || !isText(email)) return { type: 'failed' }
      const mk = await unwrapKey(base64UrlDecode(pending.kx), wrapped, AAD_HANDOFF_PREFIX + pending.state)
      const { startedEventPending } = pending
      return { tokenHash, mk, mkCheck: isText(mkCheck) ? mkCheck : null, email, startedEventPending }
    } catch {
      return { type: 'failed' }
    }
  }

  async #finish({ tokenHash, mk, mkCheck, email, startedEventPending }: RedeemedHandoff): Promise<void> {
    const { auth, session, keys } = this.#options
    const before = auth.getState()
    let opened: Session
    try {
      opened = await session.redeemOneTimeToken(tokenHash)
    } catch (error) {
      logError('Auth', 'browser handoff session exchange failed', error)
      return this.#events.tell({ type: 'failed' })
    }
    const userId = opened.user.id
    if (!(await keys.adoptHandoffKey(userId, mk, mkCheck).catch(() => false))) {
      logError('Auth', 'browser handoff key did not verify; discarded')
      if (before.userId !== userId && auth.getState().userId === userId) auth.signOut()
      return this.#events.tell({ type: 'failed' })
    }
    if (startedEventPending) {
      this.#trackStarted(opened.user.providers.includes('google') ? 'google' : 'password')
    }
    this.#events.tell({ type: 'completed', email })
  }

  #trackStarted(provider?: 'google' | 'password'): void {
    const { analytics, deviceContext } = this.#options
    const { platform, app_version } = deviceContext()
    const properties = { platform, app_version, ...(provider ? { provider } : {}) }
    analytics.track('Desktop Handoff Started', { properties })
  }

  /** The unlock screen waits meanwhile, in place of asking for a password. */
  async #whileBusy(work: () => Promise<void>): Promise<void> {
    const { keys } = this.#options
    keys.setHandoffBusy(true)
    try {
      await work()
    } finally {
      keys.setHandoffBusy(false)
    }
  }

  /** Also one that was started before the application was last closed. */
  #loadPending(): PendingHandoff | null {
    this.#pending ??= storedHandoff(this.#file)
    if (this.#pending && Date.now() > this.#pending.expires) this.#clearPending()
    return this.#pending
  }

  #clearPending(): void {
    this.#pending = null
    try {
      rmSync(this.#file, { force: true })
    } catch {
      // it runs out by itself
    }
  }
}

function storedHandoff(file: string): PendingHandoff | null {
  const { state, verifier, kx, expires, startedEventPending } = fieldsOf(readPrivateJson(file))
  const isComplete = isText(state) && isText(verifier) && isText(kx) && typeof expires === 'number'
  return isComplete
    ? { state, verifier, kx, expires, startedEventPending: startedEventPending === true }
    : null
}
