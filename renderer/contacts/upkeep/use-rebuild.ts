/*
 * Starts a rebuild of the vault and keeps a line of progress text while it runs, ending with a
 * notice if no store comes back.
 */
import { useState } from 'react'
import { bridge } from '../../bridge/pellwyn.ts'
import type { Notify } from '../../kit/notice.ts'
import { useTranslate } from '../../texts/language.tsx'
import { changeVault } from '../change-vault.ts'

export interface Rebuild {
  /** Null while none runs. */
  progress: string | null
  start: () => Promise<void>
}

/** Learns the contacts again from the meetings. */
export function useRebuild(notify: Notify): Rebuild {
  const t = useTranslate()
  const [progress, setProgress] = useState<string | null>(null)
  async function start() {
    setProgress(t('vault.readingMeetings'))
    // Subscribed before the rebuild is asked for, so that early counts aren't missed. It is ended
    // before the progress is cleared, or a late count could bring the text back.
    const unsubscribe = bridge()?.vault.onRebuildProgress(counts =>
      setProgress(t('vault.learningMeetings', counts)),
    )
    const store = await changeVault(bridge()?.vault.rebuild())
    unsubscribe?.()
    setProgress(null)
    if (!store) notify({ text: t('chat.somethingWrong'), shownMs: 5000 })
  }
  return { progress, start }
}
