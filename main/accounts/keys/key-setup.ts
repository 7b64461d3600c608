import type { KeyMode } from '../../../bridge/e2ee.ts'
import { AAD_MK_PASSWORD, AAD_MK_RECOVERY, KDF_RECORD } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { deriveAuthKeys, masterKeyFingerprint, newMasterKey } from '../sealing/key-derivation.ts'
import { newRecoveryCode } from '../sealing/recovery-code.ts'
import { wrapKey } from '../sealing/sealed.ts'
import { KeyServiceError, type KeySession, type KeyState } from './key-state.ts'
import { insertUserKeysDurably, keepPendingKeys, retryPendingUserKeys } from './keys-delivery.ts'
import { readKeysRow, type UserKeysRow } from './keys-row.ts'
import { runUnlock, unlockOrAskForCode } from './run-unlock.ts'
import { verifyLater } from './unlock.ts'

const ESCROW_DEPOSIT_TRIES = 2

/** "unsupported": no key service; "unknown": it gave no clear answer. */
export type SignupMode = KeyMode | 'unsupported' | 'unknown'

export async function fetchSignupMode(keys: KeyState): Promise<SignupMode> {
  if (!keys.escrow) return 'unsupported'
  return keys.escrow.signupMode().catch(() => 'unknown')
}

/** After a sign-up with a password. `mode` is what `fetchSignupMode` gave before the account was made. */
export async function createKeysForNewAccount(
  keys: KeyState,
  userId: string,
  email: string,
  encKey: Uint8Array,
  mode?: SignupMode,
): Promise<KeyMode> {
  const session = keys.enter(userId)
  if (session) rememberSignIn(session, email, encKey)
  return createKeys(keys, session, newMasterKey(), mode ?? (await fetchSignupMode(keys)))
}

/**
 * After a sign-in with Google or Apple, which gives no password key: unlocks the account, or makes its keys when
 * it is new.
 */
export async function bootstrapOAuthKeys(
  keys: KeyState,
  userId: string,
): Promise<'unlocked' | 'failed' | 'needs-recovery' | 'created'> {
  const session = keys.enter(userId)
  if (!session) return 'failed'
  session.encKey = null
  session.unlockError = null
  await retryPendingUserKeys(keys, session)
  const cached = await keys.files.readMasterKey(userId)
  const row = await readKeysRow(keys.client, userId).catch(error => {
    if (!cached) throw error
    verifyLater(keys, session)
    return null
  })
  if (!keys.isCurrent(session)) return 'failed'
  if (row) return unlockOrAskForCode(keys, session, row, { useCache: cached !== null })
  if (cached) return (await keys.setUnlocked(session, cached)) ? 'unlocked' : 'failed'
  if (keys.files.hasPendingKeys(userId)) {
    keys.askForRecoveryCode(session)
    return 'needs-recovery'
  }

  await createKeys(keys, session, newMasterKey(), await fetchSignupMode(keys))
  if (!keys.isCurrent(session)) return 'failed'
  // another device was faster and its key could not be opened here
  return session.masterKey ? 'created' : 'needs-recovery'
}

/** For an account that turned out to have no keys, once the user has typed the password. */
export async function setupMissingKeys(
  keys: KeyState,
  userId: string,
  email: string,
  encKey: Uint8Array,
): Promise<void> {
  const session = keys.enter(userId)
  if (!session) return
  const row = await readKeysRow(keys.client, userId)
  if (!keys.isCurrent(session)) return
  rememberSignIn(session, email, encKey)
  if (row) {
    await runUnlock(keys, session, row, { useCache: false })
    return
  }

  const cached = await keys.files.readMasterKey(userId)
  const kept = keys.escrow && keys.isCurrent(session) ? await keys.escrow.withdraw() : null
  if (!keys.isCurrent(session)) return
  if (kept && !('error' in kept)) {
    const isExpected = (key: Uint8Array) => masterKeyFingerprint(key) === kept.mkFp
    const known = await keys.files.readZeroAccessKey(userId)
    if (!isExpected(kept.mk) || (cached && !isExpected(cached)) || (known && known !== kept.mkFp)) {
      session.unlockError = 'key_mismatch'
      keys.emit({ metric: 'unlock_failed', reason: 'key_mismatch', source: 'escrow' })
      throw new KeyServiceError('key_mismatch', 'e2ee.accountKeyMismatch')
    }
    await keys.files.forgetZeroAccessKey(userId)
    const mode = await createKeys(keys, session, kept.mk, 'standard')
    keys.emit({ metric: 'unlock_source', source: 'escrow', mode })
    return
  }
  if (kept && kept.error !== 'no_escrow') {
    throw new KeyServiceError('escrow_unavailable', 'e2ee.unreachableNothingChanged')
  }
  await createKeys(keys, session, cached ?? newMasterKey(), await fetchSignupMode(keys))
}

/** The backend still knows this account by the typed password; from now on it knows the derived one. */
export async function migrateLegacyAccount(
  keys: KeyState,
  userId: string,
  email: string,
  password: string,
): Promise<void> {
  const session = keys.enter(userId)
  if (!session) return
  const { authPassword, encKey } = await deriveAuthKeys(email, password)
  const row = await readKeysRow(keys.client, userId)
  if (!keys.isCurrent(session)) return
  rememberSignIn(session, email, encKey)
  if (row) await runUnlock(keys, session, row, { useCache: false })
  else await createKeys(keys, session, newMasterKey(), 'e2ee')
  if (!keys.isCurrent(session)) return
  await keys.client.updatePassword(authPassword).catch(error => {
    console.error('[E2EE] password upgrade failed (will retry next sign-in):', messageOf(error))
  })
}

function rememberSignIn(session: KeySession, email: string, encKey: Uint8Array): void {
  session.email = email
  session.encKey = encKey
}

/**
 * Takes a master key into use for an account that has none, and stores it wrapped. "standard" needs a copy at the
 * key service; when that can't be had, the account becomes "e2ee" and gets a recovery code.
 */
async function createKeys(
  keys: KeyState,
  session: KeySession | null,
  masterKey: Uint8Array,
  wished: SignupMode,
): Promise<KeyMode> {
  // whatever the backend says, only the user ends zero-access encryption
  const wasZeroAccess = session && (await keys.files.readZeroAccessKey(session.userId)) !== null
  const standard = !wasZeroAccess && (wished === 'standard' || wished === 'unknown')
  if (!session || !keys.isCurrent(session)) return standard ? 'standard' : 'e2ee'
  const { userId, encKey } = session
  const mkFp = masterKeyFingerprint(masterKey)
  const row: UserKeysRow = {
    user_id: userId,
    kdf: KDF_RECORD,
    enc_mk_pw: encKey && (await wrapKey(encKey, masterKey, AAD_MK_PASSWORD)),
    enc_mk_rc: null,
    mk_fp: mkFp,
  }
  session.mkFp = mkFp

  if (standard) {
    const standardRow: UserKeysRow = { ...row, mode: 'standard' }
    session.mode = 'standard'
    session.hasRecoveryWrap = false
    // before the key is used: nothing sealed with it may leave until the backend has it
    await keepPendingKeys(keys, { ...standardRow, needs_escrow: true })
    if (!(await keys.setUnlocked(session, masterKey))) return 'standard'
    if (await depositWithRetry(keys, session, masterKey, mkFp)) {
      await insertUserKeysDurably(keys, session, standardRow)
      keys.notifyStatus()
      return 'standard'
    }
    if (!keys.isCurrent(session)) return 'standard'
  }

  const { code, rcKey } = newRecoveryCode()
  const enc_mk_rc = await wrapKey(rcKey, masterKey, AAD_MK_RECOVERY)
  if (!keys.isCurrent(session)) return 'e2ee'
  session.mode = 'e2ee'
  session.hasRecoveryWrap = true
  session.pendingRecoveryCode = code
  await keepPendingKeys(keys, { ...row, enc_mk_rc })
  if (!standard && !(await keys.setUnlocked(session, masterKey))) return 'e2ee'
  await insertUserKeysDurably(keys, session, { ...row, enc_mk_rc })
  keys.notifyStatus()
  return 'e2ee'
}

/** Tries again only when the key service could not be reached: a refusal stays one. */
async function depositWithRetry(
  keys: KeyState,
  session: KeySession,
  masterKey: Uint8Array,
  fingerprint: string,
): Promise<boolean> {
  for (let tries = 0; tries < ESCROW_DEPOSIT_TRIES; tries++) {
    // the request goes out for whoever is signed in at that moment
    if (!keys.escrow || !keys.isCurrent(session)) return false
    const answer = await keys.escrow.deposit(masterKey, fingerprint)
    if (!('error' in answer)) return true
    if (answer.error !== 'escrow_unavailable') return false
  }
  return false
}
