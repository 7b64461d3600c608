/*
 * Holds one message and clears it after shownMs.
 */
import { useEffect, useState } from 'react'

export interface Status {
  kind: 'ok' | 'error'
  text: string
}

/** A status line that goes away by itself. */
export function usePassingStatus(shownMs: number) {
  const [status, setStatus] = useState<Status | null>(null)
  useEffect(() => {
    if (!status) return
    const timer = setTimeout(() => setStatus(null), shownMs)
    // A newer message cancels the old timer and gets its full time.
    return () => clearTimeout(timer)
  }, [status, shownMs])
  return [status, setStatus] as const
}
