/*
 * Starts an approval in the browser and follows it through events from the main process. `busy`
 * lasts from the start until a final event, a failed start, or the user's return to the window
 * after a while.
 */
import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { useBrowserReturn } from './browser-return.ts'
import type { SignInMode } from './sign-in-messages.ts'

/** The approval in the user's browser. `report` gets what came in the way, and an empty text with every new start. */
export function useBrowserHandoff(report: (problem: string) => void) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [busy, setBusy] = useState(false)
  const noteBrowser = useBrowserReturn(() => setBusy(false))

  useEffect(
    () =>
      bridge()?.auth.onHandoffEvent(({ type }) => {
        // `confirm` is only a question in between, answered in `HandoffSwitchDialog`, so the
        // waiting goes on.
        if (type === 'confirm') return
        noteBrowser(false)
        setBusy(false)
        if (type !== 'completed') report(t(type === 'expired' ? 'auth.handoffExpired' : 'auth.handoffFailed'))
      }),
    [t],
  )

  const start = async (mode: SignInMode) => {
    if (busy) return
    setBusy(true)
    report('')
    noteBrowser(true)
    const result = await resultOf(bridge()?.auth.handoffStart(lang, mode))
    // A successful start only means that the approval is under way; its end comes as an event.
    if (result.success) return
    setBusy(false)
    report(t('auth.genericError'))
  }
  return { busy, start }
}
