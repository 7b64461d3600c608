import { useReducer } from 'react'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { useCompanyStore } from '../../company/company-store.ts'
import { Button } from '../../kit/Button.tsx'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import { e2eeOptOutReducer } from './key-mode-steps.ts'
import { StepDialog } from './StepDialog.tsx'

const failureTexts: Partial<Record<string, TextKey>> = {
  key_mismatch: 'keyModes.zaFailedMismatch',
  unconfirmed: 'keyModes.zaUnconfirmed',
}

/** As `TurnOnZeroAccess`, it stays in place when the mode changes. */
export function TurnOffZeroAccess({ offered }: { offered: boolean }) {
  const t = useTranslate()
  const company = useCompanyStore(store => (store.me?.enterprise ? store.me.org.name : undefined))
  const [step, send] = useReducer(e2eeOptOutReducer, { at: 'idle' })

  const turnOff = async () => {
    send({ type: 'confirm' })
    const result = await resultOf(bridge()?.e2ee.optOut())
    const reply = result.success ? result.data : undefined
    if (reply?.ok) send({ type: 'completed' })
    else send({ type: 'failed', error: reply?.error ?? 'other' })
  }
  const close = { primary: t('keyModes.zaClose'), onPrimary: () => send({ type: 'close' }) }

  switch (step.at) {
    case 'idle':
      return offered ? (
        <Button variant="secondary" onClick={() => send({ type: 'start' })}>
          {t('keyModes.zaTurnOff')}
        </Button>
      ) : null
    case 'confirm':
    case 'working': {
      const working = step.at === 'working'
      const forCompany = company ? ` ${t('keyModes.zaOffEnterprise', { org: company })}` : ''
      return (
        <StepDialog
          title={t('keyModes.zaOffConfirmTitle')}
          body={t('keyModes.zaOffConfirmBody') + forCompany}
          primary={t(working ? 'keyModes.zaOffWorking' : 'keyModes.zaOffConfirm')}
          onPrimary={turnOff}
          secondary={t('keyModes.zaCancel')}
          onSecondary={() => send({ type: 'cancel' })}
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
