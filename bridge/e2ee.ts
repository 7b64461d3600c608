import { listener, request } from './contract.ts'

/**
 * "standard": the key service keeps a copy of the master key, so every device that signs in can unlock.
 * "e2ee": only the user's devices, password and recovery code open the meetings.
 */
export type KeyMode = 'standard' | 'e2ee'

export interface EncryptionStatus {
  /** The master key is held; everything else of the account can be opened. */
  unlocked: boolean
  /** It may still open without the user: after a sign-in, or while the key on this computer is read. */
  unlocking: boolean
  needsRecoveryCode: boolean
  /** The account has no keys yet; they can be set up with the password. */
  missingKeys: boolean
  /** Keys made here that the backend does not hold yet. */
  hasPendingUserKeys: boolean
  /** A new recovery code waits to be shown and saved. */
  hasPendingRecoveryCode: boolean
  /** A browser sign-in is being finished. */
  handoffBusy: boolean
  /** Null until the account's keys row has been read. */
  mode: KeyMode | null
  hasRecoveryWrap: boolean
  /** False where the account was made with Google or Apple and has no password. */
  hasPasswordWrap: boolean
  unlockError: 'key_mismatch' | 'escrow_unavailable' | null
  /** Turning on mode "e2ee" was cut off and left the account in "standard". */
  optInInterrupted: boolean
}

export type UnlockResult = 'unlocked' | 'failed' | 'missing-keys' | 'needs-recovery-code' | 'needs-password'

export type KeyModeResult = { ok: true; mode: KeyMode } | { ok: false; error: KeyModeError }
export type KeyModeError =
  | 'no_code'
  | 'locked'
  | 'escrow_unavailable'
  | 'key_mismatch'
  | 'write_failed'
  | 'verify_failed'
  | 'rate_limited'
  | 'no_recovery_wrap'
  /** Another device has turned it on, with another recovery code. */
  | 'already'
  /** The request may or may not have been carried out. */
  | 'unconfirmed'
  | 'other'

/** The reminder to save the recovery code: raised by a saved recording, or at the start after a "later". */
export interface RecoveryPrompt {
  canSkip: boolean
  trigger: 'start' | 'recording'
}

/** How far the meetings from before the encryption are sealed. */
export interface MigrationProgress {
  running: boolean
  total: number
  done: number
  failed: number
  /** ISO time of the last run that left nothing to do. */
  completedAt?: string
}

export interface MigrationFailure {
  meetingId: string
  error: string
  at: string
}

export const e2ee = {
  status: request<[], EncryptionStatus>(),
  /** Asks the backend; fails when it can't be reached. */
  refreshMode: request<[], EncryptionStatus>(),
  onChanged: listener<EncryptionStatus>(),
  pendingRecoveryCode: request<[], string | null>(),
  /** Asks for a place first; null when the user cancelled and nothing was saved. */
  saveRecoveryFile: request<[text: string], string | null>(),
  confirmRecoverySaved: request(),
  unlockWithRecoveryCode: request<[code: string, password?: string]>(),
  setupMissingKeys: request<[password: string]>(),
  /** Returns the new code; the old one stops working at once. */
  regenerateRecoveryCode: request<[], string>(),
  retryUnlock: request<[], UnlockResult>(),
  /** Returns the recovery code to save before `optInComplete`. */
  optInPrepare: request<[], string>(),
  optInComplete: request<[], KeyModeResult>(),
  optInCancel: request(),
  optOut: request<[], KeyModeResult>(),
  clearOptInInterrupted: request(),
  reminderPending: request<[], RecoveryPrompt | null>('recovery:pending'),
  reminderSkip: request<[], boolean>('recovery:skip'),
  reminderSave: request<[], 'already-saved' | 'started'>('recovery:save'),
  reminderDismissAfterError: request('recovery:dismissAfterError'),
  onReminder: listener<RecoveryPrompt | null, 'recovery:prompt'>('recovery:prompt'),
  migrate: request<[], MigrationProgress>(),
  migrationStatus: request<[], MigrationProgress>(),
  onMigration: listener<MigrationProgress>(),
  /** Deletes the share links from before share keys existed. */
  revokeOldShares: request<[], { revoked: number; failed: number }>(),
  /** Newest first. */
  failedDetails: request<[], MigrationFailure[]>(),
}
