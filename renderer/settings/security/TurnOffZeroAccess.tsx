/*
 * Leads through turning zero access off: a button, a confirmation, the wait, and a closing
 * message. `step` alone decides what is drawn, and `turnOff` moves it from the confirmation to
 * done or failed. Closing or cancelling returns to idle.
 */
import { useState } from 'react'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { useCompanyStore } from '../../company/company-store.ts'
import { Button } from '../../kit/Button.tsx'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import { StepDialog } from './StepDialog.tsx'

/**
 * Errors without an entry here, such as 'other', get the general failure text where it is looked
 * up.
 */
const failureTexts: Partial<Record<string, TextKey>> = {
  key_mismatch: 'keyModes.zaFailedMismatch',
  unconfirmed: 'keyModes.zaUnconfirmed',
}

type Step = { at: 'idle' | 'confirm' | 'working' | 'done' } | { at: 'failed'; error: string }

/** As `TurnOnZeroAccess`, it stays in place when the mode changes. */
export function TurnOffZeroAccess({ offered }: { offered: boolean }) {
  const t = useTranslate()
  // Set for an enterprise organisation only; it adds a sentence to the confirmation.
  const company = useCompanyStore(store => (store.me?.enterprise ? store.me.org.name : undefined))
  const [step, setStep] = useState<Step>({ at: 'idle' })

  // Two things can go wrong: the call itself, or a call that went through with a reply that isn't
  // `ok`. In the first case there is no reply, so the error becomes 'other'.
  const turnOff = async () => {
    setStep({ at: 'working' })
    const result = await resultOf(bridge()?.e2ee.optOut())
    const reply = result.success ? result.data : undefined
    if (reply?.ok) setStep({ at: 'done' })
    else setStep({ at: 'failed', error: reply?.error ?? 'other' })
  }
  // Spread into both closing dialogs, so they end the same way.
  const close = { primary: t('keyModes.zaClose'), onPrimary: () => setStep({ at: 'idle' }) }

  switch (step.at) {
    case 'idle':
      // `offered` counts in this step alone. A dialog that is already open stays when the mode
      // changes and `offered` turns false.
      return offered ? (
        <Button variant="secondary" onClick={() => setStep({ at: 'confirm' })}>
          {t('keyModes.zaTurnOff')}
        </Button>
      ) : null
    case 'confirm':
    // Both steps share one dialog, which keeps its place while the texts change and the buttons
    // lock.
    case 'working': {
      const working = step.at === 'working'
      const forCompany = company
        ? ` ${working ? t('keyModes.zaOffClosing') : t('keyModes.zaOffEnterprise', { org: company })}`
        : ''
      return (
        <StepDialog
          title={t('keyModes.zaOffConfirmTitle')}
          body={t('keyModes.zaOffConfirmBody') + forCompany}
          primary={t(working ? 'keyModes.zaOffWorking' : 'keyModes.zaOffConfirm')}
          onPrimary={turnOff}
          secondary={t('keyModes.zaCancel')}
          onSecondary={() => setStep({ at: 'idle' })}
          busy={working}
        />
      )
    }
    case 'done':
      return <StepDialog title={t('keyModes.zaSwitchTitle')} body={t('keyModes.zaOffDone')} {...close} />
    case 'failed':
      return (
        <StepDialog
          title={t('keyModes.zaSwitchTitle')}
          body={t(failureTexts[step.error] ?? 'keyModes.zaOffFailed')}
          {...close}
        />
      )
  }
}
