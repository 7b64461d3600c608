/*
 * Checks the order of the gate's rules. Each row changes a few fields of a locked account and
 * names the expected step, and rows with two conditions at once show which one wins.
 */
import { expect, test } from 'vitest'
import type { EncryptionStatus } from '../../bridge/e2ee.ts'
import { encryptionGateStep } from './gate-step.ts'

/**
 * Unchanged, this leads to `password`, so every other result comes from the fields a row
 * overrides.
 */
const locked: EncryptionStatus = {
  unlocked: false,
  unlocking: false,
  needsRecoveryCode: false,
  missingKeys: false,
  hasPendingUserKeys: false,
  hasPendingRecoveryCode: false,
  handoffBusy: false,
  mode: 'e2ee',
  hasRecoveryWrap: true,
  hasPasswordWrap: true,
  unlockError: null,
  optInInterrupted: false,
}

test.each<[Partial<EncryptionStatus>, ReturnType<typeof encryptionGateStep>]>([
  [{}, 'password'],
  [{ needsRecoveryCode: true }, 'recovery'],
  // there the key service helps, so no code is ever asked for
  [{ needsRecoveryCode: true, mode: 'standard' }, 'password'],
  [{ missingKeys: true, needsRecoveryCode: true }, 'setup'],
  [{ missingKeys: true, mode: 'standard' }, 'retry'],
  [{ unlockError: 'escrow_unavailable', missingKeys: true }, 'retry'],
  [{ unlockError: 'key_mismatch', missingKeys: true }, 'mismatch'],
  [{ unlockError: 'key_mismatch', handoffBusy: true }, 'handoff'],
  [{ unlocked: true, handoffBusy: true }, 'none'],
])('%o leads to "%s", and a code to save comes before it', (status, step) => {
  expect(encryptionGateStep({ ...locked, ...status }, false)).toBe(step)
  // The same status with a pending code must give `ceremony` in every row, even the unlocked one.
  expect(encryptionGateStep({ ...locked, ...status }, true)).toBe('ceremony')
})
