import type { KeyMode, KeyModeError, KeyModeResult } from '../../../bridge/e2ee.ts'
import { AAD_MK_RECOVERY } from '../../../common/key-labels.ts'
import { logError } from '../../basics/error-log.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { newRecoveryCode, type RecoveryCode } from '../sealing/recovery-code.ts'
import { type SealedString, unwrapKey, wrapKey } from '../sealing/sealed.ts'
import type { EscrowAnswer } from './escrow-api.ts'
import { applyRow, KeyServiceError, type KeySession, type KeyState } from './key-state.ts'
import { readKeysRow, type UserKeysRow, updateKeysRow } from './keys-row.ts'
import type { KeyVerification } from './unlock-plan.ts'
import { requireUnlockedAccountKey, verifyKey } from './verify-key.ts'

/** Returns the recovery code that the user must save before `completeOptIn`; nothing is written yet. */
export async function prepareOptIn(keys: KeyState): Promise<string> {
  const { session } = keys
  if (!session?.masterKey) throw new KeyServiceError('locked', 'e2ee.unlockFirst')
  const { row } = await requireUnlockedAccountKey(keys, session).catch(error => {
    if (error instanceof KeyServiceError) throw error
    return { row: null }
  })
  if (!row) throw new KeyServiceError('escrow_unavailable', 'e2ee.unreachable')
  if (row.mode === 'e2ee') throw new KeyServiceError('already', 'e2ee.alreadyOn')
  session.optIn = newRecoveryCode()
  return session.optIn.code
}

/** The user has saved the code: from now on only the user's devices, password and code open the account. */
export async function completeOptIn(keys: KeyState): Promise<KeyModeResult> {
  const { session } = keys
  if (!session?.optIn) return { ok: false, error: 'no_code' }
  if (!session.masterKey) return { ok: false, error: 'locked' }
  const { userId } = session
  const result = await runOptIn(session.masterKey, session.optIn, {
    readRow: () => readAccountRow(keys, userId),
    fingerprint: masterKeyFingerprint,
    wrapRecovery: (rcKey, key) => wrapKey(rcKey, key, AAD_MK_RECOVERY),
    writeRecoveryWrap: async wrap => {
      if (!(await updateKeysRow(keys.client, userId, { enc_mk_rc: wrap }))) throw new Error('no row')
    },
    unwrapRecovery: (rcKey, wrap) => unwrapKey(rcKey, wrap, AAD_MK_RECOVERY),
    deleteEscrow: async (fingerprint, wrap) => {
      if (!keys.escrow || !keys.isCurrent(session)) return { error: 'escrow_unavailable' }
      return optInAnswer(await keys.escrow.remove(fingerprint, wrap))
    },
    markStage: stage => keys.files.markOptIn(userId, stage).catch(() => {}),
  })
  if (result.ok) {
    session.optIn = null
    session.optInInterrupted = false
    session.hasRecoveryWrap = true
    changeMode(keys, session, 'e2ee')
  } else {
    const row = await readKeysRow(keys.client, userId).catch(() => null)
    if (row) applyRow(session, row)
  }
  keys.notifyStatus()
  return result
}

/** Gives the key service a copy of the master key again. */
export async function optOut(keys: KeyState): Promise<KeyModeResult> {
  const { session } = keys
  if (!session?.masterKey) return { ok: false, error: 'locked' }
  const { userId } = session
  const result = await runOptOut(session.masterKey, {
    readRow: () => readAccountRow(keys, userId),
    fingerprint: masterKeyFingerprint,
    verify: (key, fingerprint) => verifyKey(keys.client, userId, key, fingerprint),
    prepare: keys.beforeOptOut,
    deposit: async (key, fingerprint) => {
      if (!keys.escrow || !keys.isCurrent(session)) return { error: 'escrow_unavailable' }
      return optOutAnswer(await keys.escrow.deposit(key, fingerprint))
    },
  })
  if (result.ok) changeMode(keys, session, 'standard')
  keys.notifyStatus()
  return result
}

interface OptInPorts {
  /** Fails when the row is missing or can't be read. */
  readRow: () => Promise<UserKeysRow>
  fingerprint: (key: Uint8Array) => string
  wrapRecovery: (rcKey: Uint8Array, key: Uint8Array) => Promise<SealedString>
  writeRecoveryWrap: (wrap: SealedString) => Promise<void>
  unwrapRecovery: (rcKey: Uint8Array, wrap: SealedString) => Promise<Uint8Array>
  deleteEscrow: (fingerprint: string, wrap: SealedString) => Promise<ModeAnswer>
  markStage: (stage: 'writing' | 'rc-written' | null) => Promise<void>
}

type ModeAnswer = { ok: true } | { error: KeyModeError }

/**
 * The copy at the key service goes last: only after the recovery wrap was written, read back and opened. A failure
 * before leaves the account as it was.
 */
async function runOptIn(key: Uint8Array, { rcKey }: RecoveryCode, ports: OptInPorts): Promise<KeyModeResult> {
  const fail = async (error: KeyModeError): Promise<KeyModeResult> => {
    await ports.markStage(null)
    return { ok: false, error }
  }
  const row = await ports.readRow().catch(() => null)
  if (!row) return { ok: false, error: 'escrow_unavailable' }
  const fingerprint = ports.fingerprint(key)
  if (row.mode === 'e2ee') {
    await ports.markStage(null)
    // another device may have been faster: then its code is the one that counts
    const opened = row.enc_mk_rc && (await ports.unwrapRecovery(rcKey, row.enc_mk_rc).catch(() => null))
    const isOurs = opened && ports.fingerprint(opened) === fingerprint
    return isOurs ? { ok: true, mode: 'e2ee' } : { ok: false, error: 'already' }
  }
  if (row.mk_fp !== fingerprint) return { ok: false, error: 'key_mismatch' }

  const wrap = await ports.wrapRecovery(rcKey, key)
  await ports.markStage('writing')
  try {
    await ports.writeRecoveryWrap(wrap)
  } catch {
    return fail('write_failed')
  }
  await ports.markStage('rc-written')
  try {
    const stored = (await ports.readRow()).enc_mk_rc
    // another device wrote its own code after ours
    if (stored && stored !== wrap) return fail('already')
    if (!stored) return fail('verify_failed')
    if (ports.fingerprint(await ports.unwrapRecovery(rcKey, stored)) !== fingerprint)
      return fail('verify_failed')
  } catch {
    return fail('verify_failed')
  }

  const removed = await ports
    .deleteEscrow(fingerprint, wrap)
    .catch(() => ({ error: 'escrow_unavailable' as const }))
  if ('error' in removed) {
    // the copy may be gone and only the answer lost
    const after = await ports.readRow().catch(() => null)
    if (!after) return fail('unconfirmed')
    if (after.enc_mk_rc !== wrap) return fail('already')
    if (after.mode !== 'e2ee') return fail(removed.error)
  }
  await ports.markStage(null)
  return { ok: true, mode: 'e2ee' }
}

interface OptOutPorts {
  readRow: () => Promise<UserKeysRow>
  fingerprint: (key: Uint8Array) => string
  verify: (key: Uint8Array, fingerprint: string | null) => Promise<KeyVerification>
  prepare: () => Promise<void>
  deposit: (key: Uint8Array, fingerprint: string) => Promise<ModeAnswer>
}

async function runOptOut(key: Uint8Array, ports: OptOutPorts): Promise<KeyModeResult> {
  let asked = false
  try {
    const row = await ports.readRow()
    if (row.mode === 'standard') return { ok: true, mode: 'standard' }
    const fingerprint = ports.fingerprint(key)
    const verification = await ports.verify(key, row.mk_fp ?? null)
    if (verification !== 'ok')
      return { ok: false, error: verification === 'mismatch' ? 'key_mismatch' : 'escrow_unavailable' }
    await ports.prepare()
    asked = true
    const deposited = await ports
      .deposit(key, fingerprint)
      .catch(() => ({ error: 'escrow_unavailable' as const }))
    if (!('error' in deposited)) return { ok: true, mode: 'standard' }
    // only the answer may have been lost
    if ((await ports.readRow()).mode === 'standard') return { ok: true, mode: 'standard' }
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
  if (from && from !== to) keys.emit({ metric: 'mode_changed', to, from })
}

const OPT_OUT_ERRORS = ['key_mismatch', 'rate_limited', 'escrow_unavailable'] as const
const OPT_IN_ERRORS = [...OPT_OUT_ERRORS, 'no_recovery_wrap'] as const

const optInAnswer = (answer: EscrowAnswer) => modeAnswer(answer, OPT_IN_ERRORS)
const optOutAnswer = (answer: EscrowAnswer) => modeAnswer(answer, OPT_OUT_ERRORS)

function modeAnswer(answer: EscrowAnswer, known: readonly KeyModeError[]): ModeAnswer {
  if (!('error' in answer)) return { ok: true }
  return { error: known.find(code => code === answer.error) ?? 'other' }
}
