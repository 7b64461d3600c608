import type { UnlockResult } from '../../../bridge/e2ee.ts'
import { AAD_MK_PASSWORD } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { unwrapKey, wrapKey } from '../sealing/sealed.ts'
import { applyRow, type KeySession, type KeyState } from './key-state.ts'
import { type UserKeysRow, updateKeysRow } from './keys-row.ts'
import { type EscrowFailure, planUnlock, unlockMetricEvents } from './unlock-plan.ts'
import { verifyKey } from './verify-key.ts'

/** Opens the account's master key with what is at hand, and tells what the user must give when that isn't enough. */
export async function runUnlock(
  keys: KeyState,
  session: KeySession,
  row: UserKeysRow,
  { useCache }: { useCache: boolean },
): Promise<Exclude<UnlockResult, 'missing-keys'>> {
  if (!keys.isCurrent(session)) return 'failed'
  applyRow(session, row)
  const { userId, mkFp, encKey } = session
  const mode = session.mode ?? 'e2ee'
  let cached: Uint8Array | null = null
  const verdict = await planUnlock(
    { mode, mkFp, hasPasswordWrap: row.enc_mk_pw !== null },
    {
      cachedKey: async () => {
        cached = session.masterKey ?? (await keys.files.readMasterKey(userId))
        return cached
      },
      passwordKey: async () => {
        if (!encKey || !row.enc_mk_pw) return null
        return unwrapKey(encKey, row.enc_mk_pw, AAD_MK_PASSWORD).catch(() => 'wrong_password')
      },
      escrowKey: () => withdrawKey(keys, session),
      verify: key => verifyKey(keys.client, userId, key, mkFp),
    },
    { useCache },
  )
  for (const event of unlockMetricEvents(verdict, mode)) keys.emit(event)
  if (verdict.rejectedCache && cached) await rejectCachedKey(keys, session, cached)
  if (!keys.isCurrent(session)) return 'failed'

  if (verdict.kind === 'unlocked') {
    if (session.masterKey && isSameKey(session.masterKey, verdict.key)) session.unlockError = null
    else if (!(await keys.setUnlocked(session, verdict.key))) return 'failed'
    if (verdict.backfillFp) await backfillFingerprint(keys, session, verdict.key)
    if (verdict.rewrapPassword && encKey) await rewrapPassword(keys, session, verdict.key, encKey)
    keys.notifyStatus()
    return 'unlocked'
  }
  session.missingKeys = false
  session.needsRecoveryCode = verdict.kind === 'needs-recovery'
  if (verdict.kind === 'failed') {
    session.masterKey = null
    session.unlockError = verdict.reason === 'key_mismatch' ? 'key_mismatch' : 'escrow_unavailable'
  }
  keys.notifyUnlock(session)
  return verdict.kind === 'needs-recovery' ? 'needs-recovery-code' : verdict.kind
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

async function withdrawKey(keys: KeyState, session: KeySession): Promise<Uint8Array | EscrowFailure> {
  if (!keys.escrow || !keys.isCurrent(session)) return 'escrow_unavailable'
  const answer = await keys.escrow.withdraw()
  if (!('error' in answer)) return answer.mk
  return answer.error === 'key_mismatch' || answer.error === 'no_escrow' ? answer.error : 'escrow_unavailable'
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
