import type { EncryptionStatus, KeyMode } from '../../../bridge/e2ee.ts'
import { messageOf } from '../../../common/values.ts'
import type { SecureStorage } from '../../../platform/secure-storage.ts'
import { Listeners } from '../../basics/listeners.ts'
import { CodedError } from '../../basics/requests.ts'
import { type MainTextKey, mainText } from '../../texts/main-text.ts'
import type { BackendClient } from '../backend-client.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import type { RecoveryCode } from '../sealing/recovery-code.ts'
import type { KeyEscrowApi } from './escrow-api.ts'
import type { KeyEventFacts, KeyEventQueue } from './key-events.ts'
import { KeyFiles } from './key-files.ts'
import type { UserKeysRow } from './keys-row.ts'

const RETRY_DELAYS_MS = [2000, 5000, 15_000, 60_000]

/** A refusal that the user reads and a page may act on. */
export class KeyServiceError extends CodedError {
  override readonly name = 'KeyServiceError'

  constructor(
    code:
      | 'key_mismatch'
      | 'escrow_unavailable'
      | 'no_recovery_wrap'
      | 'locked'
      | 'already'
      | 'password_needed',
    text: MainTextKey,
  ) {
    super(code, mainText(text))
  }
}

/** All that is known of the signed-in account's keys. */
export interface KeySession {
  readonly userId: string
  email: string | null
  masterKey: Uint8Array | null
  /** The password key of this sign-in; none after a browser sign-in or a restart. */
  encKey: Uint8Array | null
  needsRecoveryCode: boolean
  /** The account has no keys, here or at the backend. */
  missingKeys: boolean
  /** A recovery code made here that the user has not confirmed as saved. */
  pendingRecoveryCode: string | null
  /** The key on this computer must not be taken up again by itself. */
  hardLocked: boolean
  /** These four stand in the account's row; null until it has been read. */
  mode: KeyMode | null
  mkFp: string | null
  hasRecoveryWrap: boolean
  hasPasswordWrap: boolean
  unlockError: EncryptionStatus['unlockError']
  /** A prepared switch to mode "e2ee". */
  optIn: RecoveryCode | null
  optInInterrupted: boolean
}

export interface KeyServiceOptions {
  /** Where the key files lie. */
  folder: string
  secureStorage: Pick<SecureStorage, 'isAvailable' | 'seal' | 'open'>
  /** The account's tables at the backend. */
  client: BackendClient
  setTimer?: typeof setTimeout
}

/**
 * The state behind the key service, which its operations receive. Each change of account puts a new session in the
 * old one's place. An operation keeps the session that it began with and asks after each wait whether it is still
 * the current one: so an answer that comes too late changes nothing.
 */
export class KeyState {
  readonly files: KeyFiles
  readonly client: BackendClient
  readonly setTimer: typeof setTimeout
  readonly unlocks = new Listeners<[userId: string]>('E2EE')
  readonly statusChanges = new Listeners<[]>('E2EE')
  session: KeySession | null = null
  escrow: KeyEscrowApi | null = null
  events: KeyEventQueue | null = null
  clientId = 'desktop/unknown'
  /** Without its success the account stays in mode "e2ee". */
  beforeOptOut: () => Promise<void> = async () => {}
  handoffBusy = false
  retryTimer: NodeJS.Timeout | undefined

  constructor({ folder, secureStorage, client, setTimer = setTimeout }: KeyServiceOptions) {
    this.files = new KeyFiles(folder, secureStorage)
    this.client = client
    this.setTimer = setTimer
  }

  /** Follows the sign-in. The key on this computer is used at once; `ensureServerKeys` verifies it later. */
  async setActiveUser(userId: string | null, email: string | null): Promise<void> {
    if (userId !== (this.session?.userId ?? null)) this.session = userId ? newSession(userId, email) : null
    const session = this.session
    if (!session) return
    session.email = email ?? session.email
    const isSettled = () => session.masterKey !== null || session.hardLocked
    if (isSettled()) return
    const key = await this.files.readMasterKey(session.userId)
    if (!key || isSettled() || !this.isCurrent(session)) return
    session.masterKey = key
    this.notifyUnlock(session)
  }

  /** The session in which an operation for that account runs; null when another account is signed in by now. */
  enter(userId: string): KeySession | null {
    this.session ??= newSession(userId, null)
    return this.session.userId === userId ? this.session : null
  }

  isCurrent(session: KeySession): boolean {
    return this.session === session
  }

  requireSession(): KeySession {
    if (!this.session) throw new Error(mainText('errors.notSignedIn'))
    return this.session
  }

  requireCurrent(session: KeySession): void {
    if (!this.isCurrent(session)) throw new Error(mainText('errors.notSignedIn'))
  }

  /** Takes the master key into use, once it lies safely on this computer. False when the account has changed. */
  async setUnlocked(session: KeySession, key: Uint8Array): Promise<boolean> {
    if (!this.isCurrent(session)) return false
    await this.files.writeMasterKey(session.userId, key).catch(error => {
      console.error('[E2EE] failed to cache master key:', messageOf(error))
    })
    if (!this.isCurrent(session)) return false
    session.masterKey = key
    session.hardLocked = false
    session.needsRecoveryCode = false
    session.missingKeys = false
    session.unlockError = null
    this.notifyUnlock(session)
    return true
  }

  /** Takes the key out of use for as long as this session lasts, or until another route unlocks. */
  lockSession(session: KeySession, reason: 'missing-keys' | 'conflict'): void {
    session.masterKey = null
    session.hardLocked = true
    session.needsRecoveryCode = false
    if (reason === 'missing-keys') session.missingKeys = true
    this.notifyUnlock(session)
  }

  askForRecoveryCode(session: KeySession): void {
    session.needsRecoveryCode = true
    session.missingKeys = false
    this.notifyUnlock(session)
  }

  notifyUnlock(session: KeySession): void {
    if (this.isCurrent(session)) this.unlocks.tell(session.userId)
  }

  notifyStatus(): void {
    this.statusChanges.tell()
  }

  /** For a request that the backend could not take. `tries` counts those before. */
  retryLater(tries: number, work: () => unknown): NodeJS.Timeout {
    const delay = RETRY_DELAYS_MS[tries] ?? RETRY_DELAYS_MS.at(-1)
    return this.setTimer(() => void work(), delay).unref()
  }

  emit(event: KeyEventFacts): void {
    const complete = { ...event, client: this.clientId, at: new Date().toISOString() }
    this.events?.emit(complete).catch(() => {})
  }
}

/** By the account's row as this run has read it. Rows from before fingerprints were compared by their meetings. */
export function isConfirmed({ masterKey, mode, mkFp }: KeySession): boolean {
  return masterKey !== null && mode !== null && (!mkFp || masterKeyFingerprint(masterKey) === mkFp)
}

export function applyRow(session: KeySession, row: UserKeysRow): void {
  session.mode = row.mode ?? 'e2ee'
  session.mkFp = row.mk_fp ?? null
  session.hasRecoveryWrap = row.enc_mk_rc !== null
  session.hasPasswordWrap = row.enc_mk_pw !== null
}

function newSession(userId: string, email: string | null): KeySession {
  return {
    userId,
    email,
    masterKey: null,
    encKey: null,
    needsRecoveryCode: false,
    missingKeys: false,
    pendingRecoveryCode: null,
    hardLocked: false,
    mode: null,
    mkFp: null,
    hasRecoveryWrap: false,
    hasPasswordWrap: false,
    unlockError: null,
    optIn: null,
    optInInterrupted: false,
  }
}
