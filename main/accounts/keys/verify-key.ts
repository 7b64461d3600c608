import { aadContentKey } from '../../../common/key-labels.ts'
import type { BackendClient } from '../backend-client.ts'
import { rowsOf } from '../hosted-tables.ts'
import { masterKeyFingerprint } from '../sealing/key-derivation.ts'
import { unwrapKey } from '../sealing/sealed.ts'
import type { UnlockSource } from './key-events.ts'
import { applyRow, KeyServiceError, type KeySession, type KeyState } from './key-state.ts'
import { readKeysRow, type UserKeysRow } from './keys-row.ts'

const NEWEST_MEETINGS = 10

/** Whether a key is the account's; "unavailable" when the backend could not say. */
export type KeyVerification = 'ok' | 'mismatch' | 'unavailable'

/**
 * Whether that is the account's key. Its fingerprint decides; rows from before fingerprints leave the meetings, of
 * which any single one may be damaged.
 */
export async function verifyKey(
  client: BackendClient,
  userId: string,
  key: Uint8Array,
  expectedFp: string | null,
): Promise<KeyVerification> {
  if (expectedFp) return masterKeyFingerprint(key) === expectedFp ? 'ok' : 'mismatch'
  try {
    const meetings = await rowsOf<{ id: string; enc_key: string }>(
      client
        .from('meetings')
        .select('id, enc_key')
        .eq('user_id', userId)
        .not('enc_key', 'is', null)
        .is('deleted_at', null)
        .order('date', { ascending: false })
        .limit(NEWEST_MEETINGS),
    )
    const opened = await Promise.all(meetings.map(meeting => opensMeeting(key, meeting)))
    if (meetings.length === 0 || opened.includes(true)) return 'ok'
    return meetings.length === 1 ? 'unavailable' : 'mismatch'
  } catch {
    return 'unavailable'
  }
}

async function opensMeeting(key: Uint8Array, meeting: { id: string; enc_key: string }): Promise<boolean> {
  return unwrapKey(key, meeting.enc_key, aadContentKey(meeting.id)).then(
    () => true,
    () => false,
  )
}

/** The key in use, proven to be the account's, with the account's row. */
export async function requireUnlockedAccountKey(
  keys: KeyState,
  session: KeySession,
): Promise<{ key: Uint8Array; row: UserKeysRow | null }> {
  const key = session.masterKey
  if (!key) throw new KeyServiceError('locked', 'e2ee.locked')
  const row = await readKeysRow(keys.client, session.userId)
  if (row) {
    applyRow(session, row)
    await requireAccountKey(keys, session, key, 'cache')
  }
  keys.requireCurrent(session)
  return { key, row }
}

/** Refuses a key that is not the account's; `source` tells where it came from. */
export async function requireAccountKey(
  keys: KeyState,
  session: KeySession,
  key: Uint8Array,
  source: UnlockSource,
): Promise<void> {
  if ((await verifyKey(keys.client, session.userId, key, session.mkFp)) !== 'mismatch') return
  const mode = session.mode ?? undefined
  keys.emit({ metric: 'unlock_failed', reason: 'key_mismatch', source, mode })
  const text = source === 'cache' ? 'e2ee.localKeyMismatch' : 'e2ee.recoveryCodeOtherKey'
  throw new KeyServiceError('key_mismatch', text)
}
