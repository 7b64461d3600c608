/*
 * Decides whether a master key handed over by the web site belongs to the account, and if so
 * unlocks the account's session with it. The key has to pass the site's proof, if there is one,
 * then the fingerprints known here and in the account's row, then verifyKey. Only after that is
 * the session changed. False means that the key was not adopted.
 */
import { createHmac } from 'node:crypto'
import { MK_CHECK_MESSAGE } from '../../../common/key-labels.ts'
import { isSameSecret } from '../../../platform/same-secret.ts'
import { KEY_BYTES, masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { applyRow, type KeyState } from './key-state.ts'
import { retryPendingUserKeys } from './keys-delivery.ts'
import { readKeysRow } from './keys-row.ts'
import { verifyLater } from './unlock.ts'
import { verifyKey } from './verify-key.ts'

/**
 * Takes over the master key that the web site handed to this computer, when it is the account's. `mkCheck` is the
 * site's proof that it meant this user; without it the backend has to confirm the key.
 */
export async function adoptHandoffKey(
  keys: KeyState,
  userId: string,
  masterKey: Uint8Array,
  mkCheck: string | null,
): Promise<boolean> {
  const session = userId && masterKey.length === KEY_BYTES ? keys.enter(userId) : null
  if (!session || (mkCheck && !isProof(mkCheck, masterKey, userId))) return false

  // A failed read becomes undefined. With a proof the key can still be adopted and is verified
  // later; without one there is nothing to go by.
  const row = await readKeysRow(keys.client, userId).catch(() => undefined)
  if (row === undefined && !mkCheck) return false
  const known = await keys.files.readZeroAccessKey(userId)
  const fingerprint = masterKeyFingerprint(masterKey)
  // Either fingerprint alone can rule the key out; one that is missing has no say.
  if ([row?.mk_fp, known].some(mkFp => mkFp && mkFp !== fingerprint)) {
    keys.emit({ metric: 'unlock_failed', reason: 'key_mismatch', source: 'handoff', mode: row?.mode })
    return false
  }
  const verification = await verifyKey(keys.client, userId, masterKey, row?.mk_fp ?? null)
  if (verification === 'mismatch' || (verification === 'unavailable' && !mkCheck)) return false

  // The awaits above leave time for the account to change, so this must come before the first
  // write to the session.
  if (!keys.isCurrent(session)) return false
  session.encKey = null
  if (row) applyRow(session, row)
  if (!(await keys.setUnlocked(session, masterKey))) return false
  if (row === undefined) verifyLater(keys, session)
  keys.emit({ metric: 'unlock_source', source: 'handoff', mode: row?.mode })
  void retryPendingUserKeys(keys, session)
  return true
}

function isProof(mkCheck: string, masterKey: Uint8Array, userId: string): boolean {
  // The user's id is part of the signed text, so a proof made for one user doesn't fit another,
  // even with the same key.
  const expected = createHmac('sha256', masterKey)
    .update(MK_CHECK_MESSAGE + userId)
    .digest('base64url')
  return isSameSecret(mkCheck, expected)
}
