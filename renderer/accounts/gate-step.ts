/*
 * Turns the account's encryption status into the one screen the gate has to show, without any
 * state of its own.
 */
import type { EncryptionStatus } from '../../bridge/e2ee.ts'

type GateStep = 'ceremony' | 'none' | 'handoff' | 'mismatch' | 'retry' | 'setup' | 'recovery' | 'password'

/** What stands between the user and the meetings; the first rule that applies wins. */
export function encryptionGateStep(status: EncryptionStatus, hasPendingCode: boolean): GateStep {
  // Comes before `unlocked`, or an account that is already open would never get to see its new
  // code.
  if (hasPendingCode) return 'ceremony'
  if (status.unlocked) return 'none'
  if (status.handoffBusy) return 'handoff'
  if (status.unlockError === 'key_mismatch') return 'mismatch'
  if (status.unlockError === 'escrow_unavailable') return 'retry'
  if (status.missingKeys) return status.mode === 'standard' ? 'retry' : 'setup'
  if (status.needsRecoveryCode && status.mode !== 'standard') return 'recovery'
  return 'password'
}
