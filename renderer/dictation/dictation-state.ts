import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'

export interface DictationStatus {
  /** Dictation can run on this machine. */
  available: boolean
}

/** The helper program takes a moment to report; asking again catches what was pushed before we listened. */
const ASK_AGAIN_MS = [1500, 5000, 15_000]

export function useDictationState(): { state: DictationStatus | null } {
  const [state, setState] = useState<DictationStatus | null>(null)
  useEffect(() => {
    const dictation = bridge()?.dictation
    const refresh = () =>
      void dictation
        ?.getState()
        .then(result => {
          if (result.success && result.data) setState(result.data as DictationStatus)
        })
        .catch(() => {})
    refresh()
    const timers = ASK_AGAIN_MS.map(delay => setTimeout(refresh, delay))
    const unsubscribe = dictation?.onState(status => setState(status as DictationStatus))
    window.addEventListener('focus', refresh)
    return () => {
      for (const timer of timers) clearTimeout(timer)
      window.removeEventListener('focus', refresh)
      unsubscribe?.()
    }
  }, [])
  return { state }
}
