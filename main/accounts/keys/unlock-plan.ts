import type { KeyMode } from '../../../bridge/e2ee.ts'
import type { KeyEventFacts } from './key-events.ts'

/** Whether a key is the account's; "unavailable" when the backend could not say. */
export type KeyVerification = 'ok' | 'mismatch' | 'unavailable'
export type EscrowFailure = 'key_mismatch' | 'no_escrow' | 'escrow_unavailable'

interface RowInfo {
  mode: KeyMode
  mkFp: string | null
  hasPasswordWrap: boolean
}

interface UnlockSources {
  cachedKey: () => Promise<Uint8Array | null>
  /** Null without password key or password wrap. */
  passwordKey: () => Promise<Uint8Array | 'wrong_password' | null>
  escrowKey: () => Promise<Uint8Array | EscrowFailure>
  verify: (key: Uint8Array) => Promise<KeyVerification>
}

type UnlockVerdict = {
  /** The key on this computer is not the account's. */
  rejectedCache: boolean
} & (
  | {
      kind: 'unlocked'
      key: Uint8Array
      source: 'cache' | 'password' | 'escrow'
      backfillFp: boolean
      rewrapPassword: boolean
    }
  | {
      kind: 'failed'
      reason: 'key_mismatch' | 'escrow_unavailable' | 'no_wrap'
      source: 'password' | 'escrow'
    }
  | { kind: 'needs-password' }
  | { kind: 'needs-recovery'; reason: 'wrong_password' | 'no_wrap' }
)

const UNLOCK_FAILURE_REASON = {
  key_mismatch: 'key_mismatch',
  escrow_unavailable: 'escrow_unavailable',
  no_escrow: 'no_wrap',
} as const

/**
 * Tries the ways to the master key in order: this computer, the password, the key service. A key that the user's
 * own device or password gave is used even when the backend can't confirm it; one from the key service never is.
 */
export async function planUnlock(
  info: RowInfo,
  sources: UnlockSources,
  { useCache }: { useCache: boolean },
): Promise<UnlockVerdict> {
  let rejectedCache = false
  const unlocked = (
    key: Uint8Array,
    source: 'cache' | 'password' | 'escrow',
    { backfillFp = false, rewrapPassword = false } = {},
  ): UnlockVerdict => ({ kind: 'unlocked', key, source, backfillFp, rewrapPassword, rejectedCache })
  const failed = (
    reason: 'key_mismatch' | 'escrow_unavailable' | 'no_wrap',
    source: 'password' | 'escrow',
  ): UnlockVerdict => ({ kind: 'failed', reason, source, rejectedCache })

  const cached = useCache ? await sources.cachedKey() : null
  if (cached) {
    if ((await sources.verify(cached)) !== 'mismatch') return unlocked(cached, 'cache')
    rejectedCache = true
  }

  const fromPassword = await sources.passwordKey()
  const wrongPassword = fromPassword === 'wrong_password'
  if (fromPassword && !wrongPassword) {
    const answer = await sources.verify(fromPassword)
    if (answer === 'mismatch') return failed('key_mismatch', 'password')
    return unlocked(fromPassword, 'password', { backfillFp: answer === 'ok' && !info.mkFp })
  }

  // a sign-in has proven the password, which the row doesn't know since a reset, and this computer holds the key
  const known = useCache ? null : await sources.cachedKey()
  if (known && (await sources.verify(known)) === 'ok')
    return unlocked(known, 'cache', { backfillFp: !info.mkFp, rewrapPassword: true })

  if (info.mode === 'standard') {
    const kept = await sources.escrowKey()
    if (typeof kept === 'string') return failed(UNLOCK_FAILURE_REASON[kept], 'escrow')
    const answer = await sources.verify(kept)
    if (answer === 'ok') return unlocked(kept, 'escrow', { rewrapPassword: wrongPassword })
    return failed(answer === 'mismatch' ? 'key_mismatch' : 'escrow_unavailable', 'escrow')
  }

  if (wrongPassword) return { kind: 'needs-recovery', reason: 'wrong_password', rejectedCache }
  if (info.hasPasswordWrap) return { kind: 'needs-password', rejectedCache }
  return { kind: 'needs-recovery', reason: 'no_wrap', rejectedCache }
}

/** What the backend's counters hear of an unlock, in the order in which it happened. */
export function unlockMetricEvents(verdict: UnlockVerdict, mode?: KeyMode): KeyEventFacts[] {
  const events: KeyEventFacts[] = []
  if (verdict.rejectedCache) {
    events.push({ metric: 'unlock_failed', reason: 'key_mismatch', source: 'cache', mode })
  }
  if (verdict.kind === 'unlocked') events.push({ metric: 'unlock_source', source: verdict.source, mode })
  if (verdict.kind === 'failed') {
    events.push({ metric: 'unlock_failed', reason: verdict.reason, source: verdict.source, mode })
  }
  if (verdict.kind === 'needs-recovery' && verdict.reason === 'wrong_password') {
    events.push({ metric: 'unlock_failed', reason: 'wrong_password', source: 'password', mode })
  }
  return events
}
