import { AAD_MK_PASSWORD } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { mainText } from '../../texts/main-text.ts'
import { BackendError } from '../backend-client.ts'
import { deriveAuthKeys } from '../sealing/key-derivation.ts'
import { unwrapKey, wrapKey } from '../sealing/sealed.ts'
import type { KeySession, KeyState } from './key-state.ts'
import { readKeysRow, updateKeysRow } from './keys-row.ts'
import { rewrapPassword } from './run-unlock.ts'
import { requireUnlockedAccountKey } from './verify-key.ts'

/**
 * Changes the account's password and wraps the master key under the new one. `provePassword` signs in with the current
 * one: the row may still have the key under an older password.
 */
export async function changePassword(
  keys: KeyState,
  email: string,
  currentPassword: string,
  newPassword: string,
  provePassword: (authPassword: string, typed: string) => Promise<unknown>,
): Promise<void> {
  const session = keys.requireSession()
  const current = await deriveAuthKeys(email, currentPassword)
  const masterKey = await provenMasterKey(keys, session, current.encKey, () =>
    provePassword(current.authPassword, currentPassword),
  )
  const { authPassword, encKey } = await deriveAuthKeys(email, newPassword)
  const wrap = await wrapKey(encKey, masterKey, AAD_MK_PASSWORD)
  // the request changes the password of whoever is signed in at that moment
  keys.requireCurrent(session)
  await keys.client
    .updatePassword(authPassword)
    .catch(error => settleLostAnswer(error, () => provePassword(authPassword, newPassword)))
  try {
    const stored = await updateKeysRow(keys.client, session.userId, { enc_mk_pw: wrap })
    if (!stored) throw new Error(mainText('e2ee.noKeys'))
  } catch (error) {
    session.encKey = encKey
    keys.retryLater(0, () => rewrapPassword(keys, session, masterKey, encKey, 1))
    throw new Error(mainText('e2ee.rewrapFailed', { detail: messageOf(error) }))
  }
  session.email = email
  session.encKey = encKey
  session.hasPasswordWrap = true
  await keys.setUnlocked(session, masterKey)
}

/** A change whose answer got lost was made if the new password signs in. */
async function settleLostAnswer(error: unknown, provePassword: () => Promise<unknown>): Promise<void> {
  const isUnclear = (failure: unknown) =>
    failure instanceof BackendError && (failure.status === 0 || failure.status >= 500)
  if (!isUnclear(error)) throw error
  await provePassword().catch(refusal => {
    throw isUnclear(refusal) ? new Error(mainText('e2ee.passwordUnconfirmed')) : error
  })
}

/** An account that was made with Google has no password to prove. */
async function provenMasterKey(
  keys: KeyState,
  session: KeySession,
  encKey: Uint8Array,
  provePassword: () => Promise<unknown>,
): Promise<Uint8Array> {
  if (session.masterKey) {
    const { key, row } = await requireUnlockedAccountKey(keys, session)
    if (!row) throw new Error(mainText('e2ee.noKeys'))
    if (row.enc_mk_pw) await provePassword()
    return key
  }
  const row = await readKeysRow(keys.client, session.userId)
  if (!row) throw new Error(mainText('e2ee.noKeys'))
  if (!row.enc_mk_pw) throw new Error(mainText('e2ee.unlockWithCodeFirst'))
  await provePassword()
  return unwrapKey(encKey, row.enc_mk_pw, AAD_MK_PASSWORD).catch(() => {
    throw new Error(mainText('e2ee.unlockWithCodeFirst'))
  })
}
