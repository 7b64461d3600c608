import { AAD_MK_PASSWORD, AAD_MK_RECOVERY } from '../../../common/key-labels.ts'
import { mainText } from '../../texts/main-text.ts'
import { type AuthKeys, deriveAuthKeys } from '../sealing/key-derivation.ts'
import { newRecoveryCode, recoveryCodeKey } from '../sealing/recovery-code.ts'
import { type SealedString, unwrapKey, wrapKey } from '../sealing/sealed.ts'
import { applyRow, KeyServiceError, type KeySession, type KeyState } from './key-state.ts'
import { readKeysRow, updateKeysRow } from './keys-row.ts'
import { backfillFingerprint } from './run-unlock.ts'
import { requireAccountKey, requireUnlockedAccountKey } from './verify-key.ts'

/**
 * Opens the account with its recovery code. Where it also has a password, the key is wrapped under the current
 * one, so that the next sign-in needs no code; the password must be typed beside the code when this sign-in
 * doesn't know it. `provePassword` then signs in with it: a slip would lock every other computer.
 */
export async function unlockWithRecoveryCode(
  keys: KeyState,
  code: string,
  password: string | undefined,
  provePassword: (authPassword: string) => Promise<unknown>,
): Promise<void> {
  const session = keys.requireSession()
  const { userId } = session
  const row = await readKeysRow(keys.client, userId)
  if (!row) throw new Error(mainText('e2ee.noKeys'))
  applyRow(session, row)
  if (!row.enc_mk_rc) throw new KeyServiceError('no_recovery_wrap', 'e2ee.noRecoveryCode')
  const typed = row.enc_mk_pw && !session.encKey ? await typedPassword(session, password) : null
  const encKey = row.enc_mk_pw ? (typed?.encKey ?? session.encKey) : null
  const key = await openRecoveryWrap(row.enc_mk_rc, code)
  await requireAccountKey(keys, session, key, 'recovery')
  if (typed) await provePassword(typed.authPassword)
  if (encKey) {
    const wrap = await wrapKey(encKey, key, AAD_MK_PASSWORD)
    keys.requireCurrent(session)
    const stored = await updateKeysRow(keys.client, userId, { enc_mk_pw: wrap })
    if (!stored) throw new Error(mainText('e2ee.noKeys'))
    session.encKey = encKey
  }
  if (!(await keys.setUnlocked(session, key))) throw new Error(mainText('errors.notSignedIn'))
  if (!row.mk_fp) await backfillFingerprint(keys, session, key)
  keys.emit({ metric: 'unlock_source', source: 'recovery', mode: row.mode })
  keys.notifyStatus()
}

async function typedPassword(session: KeySession, password?: string): Promise<AuthKeys> {
  if (!password || !session.email) throw new KeyServiceError('password_needed', 'e2ee.passwordWithCode')
  return deriveAuthKeys(session.email, password)
}

async function openRecoveryWrap(wrap: SealedString, code: string): Promise<Uint8Array> {
  try {
    return await unwrapKey(recoveryCodeKey(code), wrap, AAD_MK_RECOVERY)
  } catch {
    throw new Error(mainText('e2ee.wrongRecoveryCode'))
  }
}

export interface NewCodeOptions {
  /** Replaces only the code that this computer knows of, so that a second device's new one survives. */
  compareAndSwap?: boolean
  /** Lets the unlock screen show the code. */
  announce?: boolean
}

/** Returns a new recovery code; the old one stops working the moment this is stored. */
export async function regenerateRecoveryCode(
  keys: KeyState,
  { compareAndSwap = false, announce = false }: NewCodeOptions = {},
): Promise<string> {
  const session = keys.requireSession()
  const { key, row } = await requireUnlockedAccountKey(keys, session)
  if (!row || (compareAndSwap && !row.enc_mk_rc)) throw new Error(mainText('e2ee.noKeys'))
  const { code, rcKey } = newRecoveryCode()
  const wrap = await wrapKey(rcKey, key, AAD_MK_RECOVERY)
  keys.requireCurrent(session)
  const unchanged = compareAndSwap ? { enc_mk_rc: row.enc_mk_rc } : {}
  const stored = await updateKeysRow(keys.client, session.userId, { enc_mk_rc: wrap }, unchanged).catch(
    async error => {
      // the answer may have got lost after the change
      const now = await readKeysRow(keys.client, session.userId).catch(() => undefined)
      if (now === undefined) throw new Error(mainText('e2ee.recoveryCodeUnconfirmed'))
      if (now?.enc_mk_rc !== wrap) throw error
      return true
    },
  )
  if (!stored) throw new Error(mainText(compareAndSwap ? 'e2ee.recoveryChangedElsewhere' : 'e2ee.noKeys'))
  keys.requireCurrent(session)
  session.hasRecoveryWrap = true
  session.pendingRecoveryCode = code
  if (announce) keys.notifyStatus()
  return code
}
