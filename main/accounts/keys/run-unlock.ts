import type { UnlockResult } from '../../../bridge/e2ee.ts'
import { AAD_MK_PASSWORD } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { unwrapKey, wrapKey } from '../sealing/sealed.ts'
import type { UnlockFailure } from './key-events.ts'
import { applyRow, type KeySession, type KeyState } from './key-state.ts'
import { type UserKeysRow, updateKeysRow } from './keys-row.ts'
import { type KeyVerification, verifyKey } from './verify-key.ts'

/** The master key, or what came in the way. */
type Search =
  | {
      key: Uint8Array
      source: 'cache' | 'password' | 'escrow'
      lacksFingerprint?: boolean
      /** The row has the key under another password. */
      lacksPassword?: boolean
    }
  | {
      result: 'failed' | 'needs-password' | 'needs-recovery-code'
      /** For the backend's counters. */
      reason?: UnlockFailure
      source?: 'password' | 'escrow'
    }

/** Opens the account's master key with what is at hand, and tells what the user must give when that isn't enough. */
export async function runUnlock(
  keys: KeyState,
  session: KeySession,
  row: UserKeysRow,
  { useCache }: { useCache: boolean },
): Promise<Exclude<UnlockResult, 'missing-keys'>> {
  if (!keys.isCurrent(session)) return 'failed'
  applyRow(session, row)
  const { encKey } = session
  const mode = row.mode ?? 'e2ee'
  const cached = useCache ? await cachedKey(keys, session) : null
  const found = await findKey(keys, session, row, cached)
  const isOpen = 'key' in found
  const isRejected = cached !== null && !(isOpen && found.key === cached)
  if (isRejected) keys.emit({ metric: 'unlock_failed', reason: 'key_mismatch', source: 'cache', mode })
  if (isOpen) keys.emit({ metric: 'unlock_source', source: found.source, mode })
  else if (found.reason)
    keys.emit({ metric: 'unlock_failed', reason: found.reason, source: found.source, mode })
  if (isRejected) await rejectCachedKey(keys, session, cached)
  if (!keys.isCurrent(session)) return 'failed'

  if (isOpen) {
    if (session.masterKey && isSameKey(session.masterKey, found.key)) session.unlockError = null
    else if (!(await keys.setUnlocked(session, found.key))) return 'failed'
    if (found.lacksFingerprint) await backfillFingerprint(keys, session, found.key)
    if (found.lacksPassword && encKey) await rewrapPassword(keys, session, found.key, encKey)
    keys.notifyStatus()
    return 'unlocked'
  }
  session.missingKeys = false
  session.needsRecoveryCode = found.result === 'needs-recovery-code'
  if (found.result === 'failed') {
    session.masterKey = null
    session.unlockError = found.reason === 'key_mismatch' ? 'key_mismatch' : 'escrow_unavailable'
  }
  keys.notifyUnlock(session)
  return found.result
}

const cachedKey = async (keys: KeyState, { masterKey, userId }: KeySession) =>
  masterKey ?? (await keys.files.readMasterKey(userId))

/**
 * Tries the ways to the master key in order: this computer, the password, the key service. A key that the user's
 * own device or password gave is used even when the backend can't confirm it; one from the key service never is.
 */
async function findKey(
  keys: KeyState,
  session: KeySession,
  row: UserKeysRow,
  cached: Uint8Array | null,
): Promise<Search> {
  const { userId, encKey } = session
  const verify = (key: Uint8Array) => verifyKey(keys.client, userId, key, row.mk_fp ?? null)
  if (cached && (await verify(cached)) !== 'mismatch') return { key: cached, source: 'cache' }

  const passwordWrap = encKey && row.enc_mk_pw
  if (encKey && passwordWrap) {
    const key = await unwrapKey(encKey, passwordWrap, AAD_MK_PASSWORD).catch(() => null)
    const answer = key && (await verify(key))
    if (answer === 'mismatch') return { result: 'failed', reason: 'key_mismatch', source: 'password' }
    if (key) return { key, source: 'password', lacksFingerprint: answer === 'ok' && !row.mk_fp }
  }

  // a sign-in has proven the password, which the row doesn't know since a reset, and this computer holds the key
  const known = cached ? null : await cachedKey(keys, session)
  if (known && (await verify(known)) === 'ok')
    return { key: known, source: 'cache', lacksFingerprint: !row.mk_fp, lacksPassword: true }

  if (row.mode === 'standard') {
    const kept = await withdrawKey(keys, session, verify)
    return typeof kept === 'string'
      ? { result: 'failed', reason: kept, source: 'escrow' }
      : { key: kept, source: 'escrow', lacksPassword: passwordWrap !== null }
  }
  if (passwordWrap) return { result: 'needs-recovery-code', reason: 'wrong_password', source: 'password' }
  return { result: row.enc_mk_pw ? 'needs-password' : 'needs-recovery-code' }
}

/** For moments in which nobody can be asked for the password: what is left then is the recovery code. */
export async function unlockOrAskForCode(
  keys: KeyState,
  session: KeySession,
  row: UserKeysRow,
  how: { useCache: boolean },
): Promise<'unlocked' | 'failed' | 'needs-recovery'> {
  const result = await runUnlock(keys, session, row, how)
  if (result === 'unlocked' || result === 'failed') return result
  keys.askForRecoveryCode(session)
  return 'needs-recovery'
}

/** The copy at the key service, or why it can't be used. */
async function withdrawKey(
  keys: KeyState,
  session: KeySession,
  verify: (key: Uint8Array) => Promise<KeyVerification>,
): Promise<Uint8Array | UnlockFailure> {
  if (!keys.escrow || !keys.isCurrent(session)) return 'escrow_unavailable'
  const answer = await keys.escrow.withdraw()
  if ('error' in answer) {
    if (answer.error === 'no_escrow') return 'no_wrap'
    return answer.error === 'key_mismatch' ? answer.error : 'escrow_unavailable'
  }
  const known = await keys.files.readZeroAccessKey(session.userId)
  if (known && known !== masterKeyFingerprint(answer.mk)) return 'key_mismatch'
  const verification = await verify(answer.mk)
  if (verification === 'ok') return answer.mk
  return verification === 'mismatch' ? 'key_mismatch' : 'escrow_unavailable'
}

async function rejectCachedKey(keys: KeyState, session: KeySession, key: Uint8Array): Promise<void> {
  if (session.masterKey && isSameKey(session.masterKey, key)) session.masterKey = null
  await keys.files.setMasterKeyAside(session.userId, key).catch(error => {
    console.error('[E2EE] could not move a mismatched key cache aside:', messageOf(error))
  })
}

/** Rows from before fingerprints get theirs as soon as the key is certain. */
export async function backfillFingerprint(
  keys: KeyState,
  session: KeySession,
  key: Uint8Array,
): Promise<void> {
  if (!keys.isCurrent(session)) return
  const mkFp = masterKeyFingerprint(key)
  try {
    await updateKeysRow(keys.client, session.userId, { mk_fp: mkFp }, { mk_fp: null })
    session.mkFp = mkFp
  } catch (error) {
    console.error('[E2EE] fingerprint backfill failed (retried on a later unlock):', messageOf(error))
  }
}

/**
 * For a row whose password wrap is still that of an older password, as after a reset. It is tried until the backend
 * takes it, because other devices may have no other way in.
 */
export async function rewrapPassword(
  keys: KeyState,
  session: KeySession,
  key: Uint8Array,
  encKey: Uint8Array,
  tries = 0,
): Promise<void> {
  const wrap = await wrapKey(encKey, key, AAD_MK_PASSWORD)
  // a password changed since then has brought its own wrap
  if (!keys.isCurrent(session) || session.encKey !== encKey) return
  await updateKeysRow(keys.client, session.userId, { enc_mk_pw: wrap }).catch(error => {
    console.error('[E2EE] password re-wrap failed (will retry):', messageOf(error))
    keys.retryLater(tries, () => rewrapPassword(keys, session, key, encKey, tries + 1))
  })
}

function isSameKey(a: Uint8Array, b: Uint8Array): boolean {
  return Buffer.compare(a, b) === 0
}
