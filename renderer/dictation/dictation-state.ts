import { useEffect } from 'react'
import { emptyLexicon, type Lexicon } from '../../common/dictation/lexicon.ts'
import type { DictationSettings } from '../../common/dictation/settings.ts'
import type { DictationStatus } from '../../common/dictation/status.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { invalidate, setQueryData, useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'

const STATE = ['dictation', 'state'] as const
const LEXICON = ['dictation', 'lexicon'] as const
/** The helper takes a moment to report, and permissions are granted in another window. */
const ASK_AGAIN_MS = [1500, 5000, 15_000]

export function useDictationState(): { state: DictationStatus | null } {
  const { data } = useBridgeQuery(STATE, pellwyn => pellwyn.dictation.getState(), {
    refetchOn: pellwyn => [pellwyn.dictation.onState(status => setQueryData(STATE, status))],
  })
  useEffect(() => {
    const refresh = () => void invalidate(STATE)
    const timers = ASK_AGAIN_MS.map(delay => setTimeout(refresh, delay))
    window.addEventListener('focus', refresh)
    return () => {
      for (const timer of timers) clearTimeout(timer)
      window.removeEventListener('focus', refresh)
    }
  }, [])
  return { state: data ?? null }
}

/** The pages hold no unsaved copy: the stored settings come back with the next status. */
export function updateSettings(changes: Partial<DictationSettings>): void {
  void resultOf(bridge()?.dictation.setSettings(changes))
}

export function enableDictation(on: boolean): void {
  void resultOf(bridge()?.dictation.enable(on))
}

/** `change` works on the words as they are stored now: one may have been learned or synced since they were shown. */
export function useLexicon(): { lexicon: Lexicon; save: (change: (current: Lexicon) => Lexicon) => void } {
  const { data } = useBridgeQuery(LEXICON, pellwyn => pellwyn.dictation.lexicon.get())
  return { lexicon: data ?? emptyLexicon(), save: change => void changeLexicon(change) }
}

async function changeLexicon(change: (current: Lexicon) => Lexicon): Promise<void> {
  const lexicon = bridge()?.dictation.lexicon
  const current = await resultOf(lexicon?.get())
  if (!current.success || !current.data) return
  const saved = await resultOf(lexicon?.set(change(current.data)))
  if (saved.success && saved.data) setQueryData(LEXICON, saved.data)
}
