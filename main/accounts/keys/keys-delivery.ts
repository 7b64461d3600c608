import { AAD_MK_PASSWORD } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { unwrapKey } from '../sealing/sealed.ts'
import type { PendingUserKeys } from './key-files.ts'
import { applyRow, type KeySession, type KeyState } from './key-state.ts'
import { insertKeysRow, isDuplicateRow, readKeysRow, type UserKeysRow } from './keys-row.ts'
import { unlockOrAskForCode } from './run-unlock.ts'

/**
 * Brings a new keys row to the backend. It waits in a file until the backend has it, however often that takes and
 * through restarts; the keys work on this computer meanwhile.
 */
export async function insertUserKeysDurably(
  keys: KeyState,
  session: KeySession,
  row: UserKeysRow,
): Promise<void> {
  await keepPendingKeys(keys, row)
  await deliver(keys, session, row)
}

/** A full disk must not stop the keys from reaching the backend. */
export async function keepPendingKeys(keys: KeyState, pending: PendingUserKeys): Promise<void> {
  await keys.files.writePendingKeys(pending).catch(error => {
    console.error('[E2EE] new keys could not be kept for a later try:', messageOf(error))
  })
}

/** Takes up a row that an earlier run, or an earlier sign-in, could not deliver. */
export async function retryPendingUserKeys(keys: KeyState, session: KeySession): Promise<void> {
  const pending = await keys.files.readPendingKeys(session.userId).catch(() => null)
  if (pending) await deliver(keys, session, pending)
}

/** Ends with the account's session: the backend takes the row from no other, and the file stays for the next one. */
async function deliver(
  keys: KeyState,
  session: KeySession,
  pending: PendingUserKeys,
  tries = 0,
): Promise<void> {
  if (!keys.isCurrent(session)) return
  clearTimeout(keys.retryTimer)
  const outcome = await submitPendingKeys(keys, session, pending)
  if (outcome !== 'later' || !keys.isCurrent(session)) return
  clearTimeout(keys.retryTimer)
  keys.retryTimer = keys.retryLater(tries, () => deliver(keys, session, pending, tries + 1))
}

/** "blocked": nothing can be done before the next sign-in. */
type Delivery = 'done' | 'later' | 'blocked'

async function submitPendingKeys(
  keys: KeyState,
  session: KeySession,
  pending: PendingUserKeys,
): Promise<Delivery> {
  if (pending.needs_escrow) {
    const outcome = await depositPending(keys, session, pending)
    // the key service holds another key: some device has set the account up meanwhile
    if (outcome === 'key_mismatch') return settleWithStoredRow(keys, session, pending)
    if (outcome !== 'done') return outcome
  }
  const { needs_escrow: _, ...row } = pending
  try {
    await insertKeysRow(keys.client, row)
  } catch (error) {
    if (isDuplicateRow(error)) return settleWithStoredRow(keys, session, pending)
    console.error('[E2EE] user_keys insert failed (will retry):', messageOf(error))
    return 'later'
  }
  await keys.files.deletePendingKeys(row.user_id)
  // what is sealed with them may leave this computer from now on
  applyRow(session, row)
  keys.notifyUnlock(session)
  return 'done'
}

async function depositPending(
  keys: KeyState,
  session: KeySession,
  pending: PendingUserKeys,
): Promise<Delivery | 'key_mismatch'> {
  const key =
    session.masterKey ??
    (await keys.files.readMasterKey(session.userId)) ??
    (session.encKey && pending.enc_mk_pw
      ? await unwrapKey(session.encKey, pending.enc_mk_pw, AAD_MK_PASSWORD).catch(() => null)
      : null)
  if (!keys.escrow || !key || !pending.mk_fp || masterKeyFingerprint(key) !== pending.mk_fp) return 'blocked'
  if (!keys.isCurrent(session)) return 'blocked'
  const answer = await keys.escrow.deposit(key, pending.mk_fp)
  if ('error' in answer) return answer.error === 'key_mismatch' ? 'key_mismatch' : 'later'
  delete pending.needs_escrow
  await keepPendingKeys(keys, pending)
  return 'done'
}

/** The account has a row already: ours, when an earlier answer got lost, or that of a device which was faster. */
async function settleWithStoredRow(
  keys: KeyState,
  session: KeySession,
  pending: PendingUserKeys,
): Promise<Delivery> {
  let stored: UserKeysRow | null
  try {
    stored = await readKeysRow(keys.client, pending.user_id)
  } catch (error) {
    console.error('[E2EE] user_keys conflict fetch failed (will retry):', messageOf(error))
    return 'later'
  }
  if (!stored) return 'later'
  await keys.files.deletePendingKeys(pending.user_id)
  if (!keys.isCurrent(session)) return 'done'
  // a code that the stored row doesn't know opens nothing
  if (stored.enc_mk_rc !== pending.enc_mk_rc) session.pendingRecoveryCode = null
  if (!isSameKeyMaterial(stored, pending)) await adoptStoredKey(keys, session, stored)
  else {
    applyRow(session, stored)
    keys.notifyUnlock(session)
  }
  return 'done'
}

function isSameKeyMaterial(stored: UserKeysRow, ours: UserKeysRow): boolean {
  if (stored.mk_fp && ours.mk_fp) return stored.mk_fp === ours.mk_fp
  // rows without any wrap look alike whatever their key is
  const hasWrap = ours.enc_mk_pw !== null || ours.enc_mk_rc !== null
  return hasWrap && stored.enc_mk_pw === ours.enc_mk_pw && stored.enc_mk_rc === ours.enc_mk_rc
}

async function adoptStoredKey(keys: KeyState, session: KeySession, row: UserKeysRow): Promise<void> {
  console.warn('[E2EE] user_keys conflict: another device won — adopting the server key material')
  const ours = session.masterKey ?? (await keys.files.readMasterKey(session.userId))
  keys.lockSession(session, 'conflict')
  if (ours) await keys.files.setMasterKeyAside(session.userId, ours).catch(() => {})
  await unlockOrAskForCode(keys, session, row, { useCache: false })
}
