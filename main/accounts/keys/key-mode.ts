/*
 * Switches an account between the modes "standard" and "e2ee". Turning "e2ee" on takes two calls:
 * the first leaves a new recovery code on the session, the second wraps the master key with it,
 * stores and checks that wrap, and has the key service remove its copy. Turning it off deposits
 * the key there again. Both directions read the row again when the key service reports an error,
 * so a lost answer is not mistaken for a failed switch. The session is brought into line with the
 * result before listeners are notified.
 */
import type { KeyMode, KeyModeError, KeyModeResult } from '../../../bridge/e2ee.ts'
import { AAD_MK_RECOVERY } from '../../../common/key-labels.ts'
import { logError } from '../../basics/error-log.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { newRecoveryCode, type RecoveryCode } from '../sealing/recovery-code.ts'
import { type SealedString, unwrapKey, wrapKey } from '../sealing/sealed.ts'
import type { EscrowAnswer } from './escrow-api.ts'
import { applyRow, KeyServiceError, type KeySession, type KeyState } from './key-state.ts'
import { readKeysRow, type UserKeysRow, updateKeysRow } from './keys-row.ts'
import { requireUnlockedAccountKey, verifyKey } from './verify-key.ts'

/** Returns the recovery code that the user must save before `completeOptIn`; nothing is written yet. */
export async function prepareOptIn(keys: KeyState): Promise<string> {
  const { session } = keys
  if (!session?.masterKey) throw new KeyServiceError('locked', 'e2ee.unlockFirst')
  // A KeyServiceError keeps its own code. Other failures, such as a lost connection, become a null
  // row and are reported as "escrow_unavailable".
  const { row } = await requireUnlockedAccountKey(keys, session).catch(error => {
    if (error instanceof KeyServiceError) throw error
    return { row: null }
  })
  if (!row) throw new KeyServiceError('escrow_unavailable', 'e2ee.unreachable')
  if (row.mode === 'e2ee') throw new KeyServiceError('already', 'e2ee.alreadyOn')
  // A second call replaces the code, so completeOptIn works with the one returned last.
  session.optIn = newRecoveryCode()
  return session.optIn.code
}

/** The user has saved the code: from now on only the user's devices, password and code open the account. */
export async function completeOptIn(keys: KeyState): Promise<KeyModeResult> {
  const { session } = keys
  if (!session?.optIn) return { ok: false, error: 'no_code' }
  if (!session.masterKey) return { ok: false, error: 'locked' }
  const result = await runOptIn(keys, session, session.masterKey, session.optIn)
  if (result.ok) {
    // Cleared on success only: after a failure the same code can be tried again without the user
    // saving a new one.
    session.optIn = null
    session.optInInterrupted = false
    session.hasRecoveryWrap = true
    changeMode(keys, session, 'e2ee')
  } else {
    // The failed run may have stored its wrap, or another device may have changed the mode, so the
    // session takes over what the row says now. If the row cannot be read, the session stays as it
    // is.
    const row = await readKeysRow(keys.client, session.userId).catch(() => null)
    if (row) applyRow(session, row)
  }
  keys.notifyStatus()
  return result
}

/** Gives the key service a copy of the master key again. */
export async function optOut(keys: KeyState): Promise<KeyModeResult> {
  const { session } = keys
  if (!session?.masterKey) return { ok: false, error: 'locked' }
  const result = await runOptOut(keys, session, session.masterKey)
  if (result.ok) {
    await keys.files.forgetZeroAccessKey(session.userId)
    changeMode(keys, session, 'standard')
  }
  keys.notifyStatus()
  return result
}

type ModeAnswer = { ok: true } | { error: KeyModeError }

/**
 * The copy at the key service goes last: only after the recovery wrap was written, read back and opened. A failure
 * before leaves the account as it was.
 */
async function runOptIn(
  keys: KeyState,
  session: KeySession,
  key: Uint8Array,
  { rcKey }: RecoveryCode,
): Promise<KeyModeResult> {
  const { userId } = session
  // A mark that cannot be written or removed does not stop the switch.
  const markStage = (stage: Parameters<KeyState['files']['markOptIn']>[1]) =>
    keys.files.markOptIn(userId, stage).catch(() => {})
  const fail = async (error: KeyModeError): Promise<KeyModeResult> => {
    await markStage(null)
    return { ok: false, error }
  }
  const fingerprint = masterKeyFingerprint(key)
  const opensKey = async (wrap: SealedString) =>
    masterKeyFingerprint(await unwrapKey(rcKey, wrap, AAD_MK_RECOVERY)) === fingerprint

  const row = await readAccountRow(keys, userId).catch(() => null)
  // Not through fail(): while the row is unreadable, a mark from an earlier run stays on disk.
  if (!row) return { ok: false, error: 'escrow_unavailable' }
  if (row.mode === 'e2ee') {
    await markStage(null)
    // another device may have been faster: then its code is the one that counts
    const isOurs = row.enc_mk_rc && (await opensKey(row.enc_mk_rc).catch(() => false))
    // A retry after "unconfirmed" ends here with ok if the removal did arrive: the stored wrap
    // then opens with this same code.
    return isOurs ? { ok: true, mode: 'e2ee' } : { ok: false, error: 'already' }
  }
  // A row without a fingerprint ends here too, since null never equals the computed one.
  if (row.mk_fp !== fingerprint) return { ok: false, error: 'key_mismatch' }

  const wrap = await wrapKey(rcKey, key, AAD_MK_RECOVERY)
  await markStage('writing')
  const isWritten = await updateKeysRow(keys.client, userId, { enc_mk_rc: wrap }).catch(() => false)
  if (!isWritten) return fail('write_failed')
  await markStage('rc-written')
  try {
    const stored = (await readAccountRow(keys, userId)).enc_mk_rc
    // another device wrote its own code after ours
    if (stored && stored !== wrap) return fail('already')
    if (!stored || !(await opensKey(stored))) return fail('verify_failed')
  } catch {
    return fail('verify_failed')
  }

  // The steps before took several requests, and the user may have signed out or changed accounts
  // meanwhile.
  const removed: ModeAnswer =
    keys.escrow && keys.isCurrent(session)
      ? modeAnswer(await keys.escrow.remove(fingerprint, wrap), OPT_IN_ERRORS)
      : { error: 'escrow_unavailable' }
  if ('error' in removed) {
    // the copy may be gone and only the answer lost
    const after = await readAccountRow(keys, userId).catch(() => null)
    if (!after) return fail('unconfirmed')
    if (after.enc_mk_rc !== wrap) return fail('already')
    // Our wrap is stored but the mode did not change, so the reported error holds. With "e2ee"
    // here the removal did happen and the run ends as a success.
    if (after.mode !== 'e2ee') return fail(removed.error)
  }
  await markStage(null)
  return { ok: true, mode: 'e2ee' }
}

async function runOptOut(keys: KeyState, session: KeySession, key: Uint8Array): Promise<KeyModeResult> {
  const { userId } = session
  // Decides what an exception means: before the deposit nothing was sent, after it the copy may
  // exist and the result is "unconfirmed".
  let asked = false
  try {
    const row = await readAccountRow(keys, userId)
    if (row.mode === 'standard') return { ok: true, mode: 'standard' }
    const verification = await verifyKey(keys.client, userId, key, row.mk_fp ?? null)
    if (verification !== 'ok')
      return { ok: false, error: verification === 'mismatch' ? 'key_mismatch' : 'escrow_unavailable' }
    await keys.beforeOptOut()
    if (!keys.escrow || !keys.isCurrent(session)) return { ok: false, error: 'escrow_unavailable' }
    asked = true
    const deposited = modeAnswer(await keys.escrow.deposit(key, masterKeyFingerprint(key)), OPT_OUT_ERRORS)
    if (!('error' in deposited)) return { ok: true, mode: 'standard' }
    // only the answer may have been lost
    if ((await readAccountRow(keys, userId)).mode === 'standard') return { ok: true, mode: 'standard' }
    return { ok: false, error: deposited.error }
  } catch (error) {
    logError('E2EE', 'zero-access encryption could not be turned off', error)
    return { ok: false, error: asked ? 'unconfirmed' : 'escrow_unavailable' }
  }
}

async function readAccountRow({ client }: KeyState, userId: string): Promise<UserKeysRow> {
  const row = await readKeysRow(client, userId)
  if (!row) throw new Error('the account has no keys row')
  return row
}

/** The key service changes the row; this only follows it. */
function changeMode(keys: KeyState, session: KeySession, to: KeyMode): void {
  const from = session.mode
  session.mode = to
  // A session whose mode was not known yet reports no change.
  if (from && from !== to) keys.emit({ metric: 'mode_changed', to, from })
}

const OPT_OUT_ERRORS = ['key_mismatch', 'rate_limited', 'escrow_unavailable'] as const
const OPT_IN_ERRORS = [...OPT_OUT_ERRORS, 'no_recovery_wrap'] as const

/**
 * Codes outside the given list become "other"; "no_recovery_wrap" is passed on for opting in but
 * not for opting out.
 */
function modeAnswer(answer: EscrowAnswer, known: readonly KeyModeError[]): ModeAnswer {
  if (!('error' in answer)) return { ok: true }
  return { error: known.find(code => code === answer.error) ?? 'other' }
}
