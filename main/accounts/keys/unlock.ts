import type { UnlockResult } from '../../../bridge/e2ee.ts'
import { applyRow, KeyServiceError, type KeySession, type KeyState } from './key-state.ts'
import { retryPendingUserKeys } from './keys-delivery.ts'
import { readKeysRow } from './keys-row.ts'
import { runUnlock } from './run-unlock.ts'

/** At the start, for an account that is still signed in: finishes what was left open and verifies the cached key. */
export async function ensureServerKeys(keys: KeyState, userId: string): Promise<void> {
  const session = keys.enter(userId)
  if (!session) return
  await retryPendingUserKeys(keys, session)
  if (!keys.files.hasPendingKeys(userId)) await verifyCachedKey(keys, session)
}

/** For a session whose row could not be read: until it is, nothing can be sealed with the key for other devices. */
export function verifyLater(keys: KeyState, session: KeySession, tries = 0): void {
  keys.retryLater(tries, () => verifyCachedKey(keys, session, tries + 1))
}

async function verifyCachedKey(keys: KeyState, session: KeySession, tries = 0): Promise<void> {
  if (!keys.isCurrent(session)) return
  const row = await readKeysRow(keys.client, session.userId).catch(() => undefined)
  if (!keys.isCurrent(session)) return
  if (row === undefined) return verifyLater(keys, session, tries)
  if (!row) {
    console.error('[E2EE] no user_keys row and no pending payload — hard-blocking content creation')
    keys.lockSession(session, 'missing-keys')
    return
  }
  applyRow(session, row)
  await resolveOptInMarker(keys, session)
  // the key was in use before, and what waited for its confirmation hears of it now
  if ((await runUnlock(keys, session, row, { useCache: true })) === 'unlocked') keys.notifyUnlock(session)
}

/** After a sign-in with a password, which gave the password key. */
export async function unlockAfterLogin(
  keys: KeyState,
  userId: string,
  email: string,
  encKey: Uint8Array,
): Promise<UnlockResult> {
  const session = keys.enter(userId)
  if (!session) return 'failed'
  session.email = email
  session.encKey = encKey
  session.unlockError = null
  await retryPendingUserKeys(keys, session)
  const row = await readKeysRow(keys.client, userId).catch(error => {
    verifyLater(keys, session)
    throw error
  })
  if (!keys.isCurrent(session)) return 'failed'
  if (row) return runUnlock(keys, session, row, { useCache: false })

  const cached = keys.files.hasPendingKeys(userId) ? await keys.files.readMasterKey(userId) : null
  if (cached) return (await keys.setUnlocked(session, cached)) ? 'unlocked' : 'failed'
  session.needsRecoveryCode = false
  session.missingKeys = true
  return 'missing-keys'
}

/** "Try again" of the unlock screen. */
export async function retryUnlock(keys: KeyState): Promise<UnlockResult> {
  const { session } = keys
  if (!session) throw new KeyServiceError('locked', 'errors.notSignedIn')
  const row = await readKeysRow(keys.client, session.userId)
  if (!keys.isCurrent(session)) return 'failed'
  if (!row) return 'missing-keys'
  return runUnlock(keys, session, row, { useCache: true })
}

/** A switch to mode "e2ee" that was cut off is told once, when it left the account in "standard". */
async function resolveOptInMarker(keys: KeyState, session: KeySession): Promise<void> {
  if (!keys.files.isOptInMarked(session.userId)) return
  if (session.mode === 'standard') session.optInInterrupted = true
  await keys.files.markOptIn(session.userId, null).catch(() => {})
}
