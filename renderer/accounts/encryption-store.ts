import { create } from 'zustand'
import type { EncryptionStatus } from '../../bridge/e2ee.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'

interface EncryptionStore {
  /** Null until the main process has replied for this account. */
  status: EncryptionStatus | null
  /** A new recovery code that waits to be shown and saved. */
  pendingCode: string | null
  /** Asks the main process again. A failed answer leaves what is known. */
  refresh: () => Promise<void>
}

const NOTHING_KNOWN = { status: null, pendingCode: null }
/** Only the answer to the latest question counts. */
let lastAsked = 0

/** How the account's keys stand. The gate keeps it true for every other component. */
export const useEncryptionStore = create<EncryptionStore>()(set => ({
  ...NOTHING_KNOWN,
  refresh: async () => {
    const asked = ++lastAsked
    const e2ee = bridge()?.e2ee
    const result = await resultOf(e2ee?.status())
    if (!result.success || !result.data) return
    const status = result.data
    const code = status.hasPendingRecoveryCode ? await resultOf(e2ee?.pendingRecoveryCode()) : null
    if (asked === lastAsked) set({ status, pendingCode: (code?.success && code.data) || null })
  },
}))

/** Follows the keys of the signed-in account until the returned function is called. */
export function followEncryption(): () => void {
  const { refresh } = useEncryptionStore.getState()
  const unsubscribe = [bridge()?.e2ee.onChanged(refresh), bridge()?.auth.onChanged(refresh)]
  void refresh()
  return () => {
    for (const end of unsubscribe) end?.()
    // the next account must not see this one's code, not even for a moment
    lastAsked++
    useEncryptionStore.setState(NOTHING_KNOWN)
  }
}
