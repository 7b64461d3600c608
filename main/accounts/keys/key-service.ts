import type { EncryptionStatus, KeyMode } from '../../../bridge/e2ee.ts'
import { inBackground } from '../../basics/in-background.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { adoptHandoffKey } from './handoff-key.ts'
import { completeOptIn, optOut, prepareOptIn } from './key-mode.ts'
import {
  bootstrapOAuthKeys,
  createKeysForNewAccount,
  fetchSignupMode,
  migrateLegacyAccount,
  setupMissingKeys,
} from './key-setup.ts'
import { applyRow, isConfirmed, type KeyServiceOptions, KeyState } from './key-state.ts'
import { readKeysRow } from './keys-row.ts'
import { changePassword } from './password-change.ts'
import { regenerateRecoveryCode, unlockWithRecoveryCode } from './recovery.ts'
import { ensureServerKeys, retryUnlock, unlockAfterLogin } from './unlock.ts'

/**
 * The only holder of the master key, with which everything is sealed that leaves this computer. Every sign-in ends
 * here; whoever seals asks here for the key and waits for the unlock notice. An operation that is overtaken by a
 * change of account changes nothing and answers "failed", or throws "Not signed in."
 */
export class KeyService {
  readonly #state: KeyState
  /** Operations that run and may open the account by themselves. */
  #openings = 0

  /** Call it once at the start when somebody is still signed in. */
  readonly ensureServerKeys = this.#opening(ensureServerKeys)
  readonly unlockAfterLogin = this.#opening(unlockAfterLogin)
  readonly createKeysForNewAccount = this.#opening(createKeysForNewAccount)
  readonly bootstrapOAuthKeys = this.#opening(bootstrapOAuthKeys)
  readonly migrateLegacyAccount = this.#opening(migrateLegacyAccount)
  readonly retryUnlock = this.#operation(retryUnlock)
  readonly fetchSignupMode = this.#operation(fetchSignupMode)
  readonly setupMissingKeys = this.#operation(setupMissingKeys)
  readonly adoptHandoffKey = this.#operation(adoptHandoffKey)
  readonly unlockWithRecoveryCode = this.#operation(unlockWithRecoveryCode)
  readonly regenerateRecoveryCode = this.#operation(regenerateRecoveryCode)
  readonly changePassword = this.#operation(changePassword)
  readonly prepareOptIn = this.#operation(prepareOptIn)
  readonly completeOptIn = this.#operation(completeOptIn)
  readonly optOut = this.#operation(optOut)

  constructor(options: KeyServiceOptions) {
    this.#state = new KeyState(options)
    const remember = () =>
      inBackground('E2EE', 'the zero-access key could not be noted', () => this.#rememberZeroAccess())
    this.onUnlock(remember)
    this.onStatusChange(remember)
  }

  /** The backend's key service, once there is a sign-in that can talk to it, and what must be done before an opt-out. */
  configure(parts: Partial<Pick<KeyState, 'escrow' | 'events' | 'clientId' | 'beforeOptOut'>>): void {
    Object.assign(this.#state, parts)
  }

  dispose(): void {
    clearTimeout(this.#state.retryTimer)
    this.#state.events?.dispose()
  }

  getMasterKey(): Uint8Array | null {
    return this.#state.session?.masterKey ?? null
  }

  /**
   * The key for whatever leaves this computer. While the backend doesn't have the account's keys, another device may
   * still set up others, and what was sealed with these would open nowhere. The same holds for a key from a file that
   * the backend hasn't confirmed in this run.
   */
  getSharedKey(): Uint8Array | null {
    const { session, files } = this.#state
    return session && isConfirmed(session) && !files.hasPendingKeys(session.userId) ? session.masterKey : null
  }

  isUnlocked(): boolean {
    return this.getMasterKey() !== null
  }

  /** Null until the account's row has been read. */
  currentMode(): KeyMode | null {
    return this.#state.session?.mode ?? null
  }

  currentUserId(): string | null {
    return this.#state.session?.userId ?? null
  }

  status(): EncryptionStatus {
    const { session, files, handoffBusy } = this.#state
    return {
      unlocked: this.isUnlocked(),
      unlocking: this.#openings > 0 && !this.isUnlocked(),
      needsRecoveryCode: session?.needsRecoveryCode ?? false,
      missingKeys: session?.missingKeys ?? false,
      hasPendingUserKeys: session !== null && files.hasPendingKeys(session.userId),
      hasPendingRecoveryCode: this.getPendingRecoveryCode() !== null,
      handoffBusy,
      mode: this.currentMode(),
      hasRecoveryWrap: session?.hasRecoveryWrap ?? false,
      hasPasswordWrap: session?.hasPasswordWrap ?? false,
      unlockError: session?.unlockError ?? null,
      optInInterrupted: session?.optInInterrupted ?? false,
    }
  }

  /** Hears whenever the account was unlocked or locked, or needs something of the user to unlock. */
  onUnlock(listener: (userId: string) => void): () => void {
    return this.#state.unlocks.add(listener)
  }

  /** Hears of every other change of `status`. */
  onStatusChange(listener: () => void): () => void {
    return this.#state.statusChanges.add(listener)
  }

  setHandoffBusy(busy: boolean): void {
    if (busy === this.#state.handoffBusy) return
    this.#state.handoffBusy = busy
    this.#state.notifyStatus()
  }

  /** A recovery code that waits to be shown and saved. */
  getPendingRecoveryCode(): string | null {
    return this.#state.session?.pendingRecoveryCode ?? null
  }

  confirmRecoveryCodeSaved(): void {
    if (this.#state.session) this.#state.session.pendingRecoveryCode = null
  }

  /** Call it on every change of the sign-in and once at the start. It ends when the cached key has been tried. */
  setActiveUser(userId: string | null, email: string | null): Promise<void> {
    return this.#whileOpening(this.#state.setActiveUser(userId, email))
  }

  /** Reads the account's row again; fails when the backend can't be asked. */
  async refreshMode(): Promise<EncryptionStatus> {
    const session = this.#state.requireSession()
    const row = await readKeysRow(this.#state.client, session.userId)
    this.#state.requireCurrent(session)
    if (row) applyRow(session, row)
    this.#state.notifyStatus()
    return this.status()
  }

  cancelOptIn(): void {
    if (this.#state.session) this.#state.session.optIn = null
  }

  /** The user has read that a switch to mode "e2ee" was interrupted. */
  clearOptInInterrupted(): void {
    const { session } = this.#state
    if (!session?.optInInterrupted) return
    session.optInInterrupted = false
    this.#state.notifyStatus()
  }

  /**
   * The backend alone says whether an account is zero-access. So that it can't end this by itself, only the key in use
   * then is taken from it later, or one that the password or the recovery code has opened here since.
   */
  async #rememberZeroAccess(): Promise<void> {
    const { session, files } = this.#state
    const key = this.getSharedKey()
    if (!session || !key) return
    const { userId, mode } = session
    const mkFp = masterKeyFingerprint(key)
    const known = await files.readZeroAccessKey(userId)
    if (known !== mkFp && (known || mode === 'e2ee')) await files.writeZeroAccessKey(userId, mkFp)
  }

  #operation<Args extends unknown[], Result>(run: (keys: KeyState, ...args: Args) => Result) {
    return (...args: Args) => run(this.#state, ...args)
  }

  /** For operations that may open the account by themselves. */
  #opening<Args extends unknown[], Result>(run: (keys: KeyState, ...args: Args) => Promise<Result>) {
    return (...args: Args) => this.#whileOpening(run(this.#state, ...args))
  }

  /** Ends with a notice when the account stays locked: only now is it time to ask the user. */
  async #whileOpening<T>(work: Promise<T>): Promise<T> {
    this.#openings++
    try {
      return await work
    } finally {
      this.#openings--
      if (!this.#openings && !this.isUnlocked()) this.#state.notifyStatus()
    }
  }
}
