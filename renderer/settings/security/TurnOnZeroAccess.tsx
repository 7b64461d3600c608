/*
 * Leads through turning zero access on: explanation, preparation, the recovery code, saving, and a
 * closing message. The change is made in two calls: `prepare` fetches a code, and `complete`
 * finishes once the ceremony has been confirmed. Giving up before that goes through `cancel`,
 * which tells the backend too.
 */
import { useState } from 'react'
import { RecoveryCodeCeremony } from '../../accounts/RecoveryCodeCeremony.tsx'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import { StepDialog } from './StepDialog.tsx'

/**
 * 'alreadyOn' is a name made up in `prepare`, to tell two meanings of 'already' apart.
 */
const failureTexts: Partial<Record<string, TextKey>> = {
  key_mismatch: 'keyModes.zaFailedMismatch',
  alreadyOn: 'keyModes.zaAlreadyOn',
  already: 'keyModes.zaOtherCode',
  unconfirmed: 'keyModes.zaUnconfirmed',
}

/**
 * The code travels inside its step, so it is gone from this state as soon as the step is left.
 */
type Step =
  | { at: 'idle' | 'explain' | 'preparing' | 'saving' | 'done' }
  | { at: 'ceremony'; code: string }
  | { at: 'failed'; error: string }

/**
 * Explained, confirmed, and done only once a recovery code is saved. The mode may change before the last step is
 * read, so the caller hides the button (`offered`) and leaves the component in place.
 */
export function TurnOnZeroAccess({ offered }: { offered: boolean }) {
  const t = useTranslate()
  const [step, setStep] = useState<Step>({ at: 'idle' })

  const prepare = async () => {
    setStep({ at: 'preparing' })
    const result = await resultOf(bridge()?.e2ee.optInPrepare())
    // A success without a code counts as a failure, since there would be nothing to save.
    if (result.success && result.data) setStep({ at: 'ceremony', code: result.data })
    else {
      const error = (!result.success && result.error) || 'other'
      // At this point 'already' is told as the mode being on. The same word from `complete` keeps
      // its name and leads to the text about another code.
      setStep({ at: 'failed', error: error === 'already' ? 'alreadyOn' : error })
    }
  }
  const complete = async () => {
    setStep({ at: 'saving' })
    const result = await resultOf(bridge()?.e2ee.optInComplete())
    // A successful call can still carry a refusal, so `ok` decides and not `success`.
    const reply = result.success ? result.data : undefined
    if (reply?.ok) setStep({ at: 'done' })
    else setStep({ at: 'failed', error: reply?.error ?? 'other' })
  }
  // The dialog closes without waiting for the backend, and a failed cancel goes unreported. It
  // also runs from the explanation, before a code was asked for.
  const cancel = () => {
    void resultOf(bridge()?.e2ee.optInCancel())
    setStep({ at: 'idle' })
  }
  const close = { primary: t('keyModes.zaClose'), onPrimary: () => setStep({ at: 'idle' }) }

  switch (step.at) {
    case 'idle':
      // Hides just the starting button; the later steps are drawn whatever `offered` says.
      return offered ? (
        <Button variant="secondary" onClick={() => setStep({ at: 'explain' })}>
          {t('keyModes.zaTurnOn')}
        </Button>
      ) : null
    case 'explain':
    case 'preparing':
      return (
        <StepDialog
          title={t('keyModes.zaExplainTitle')}
          body={`${t('keyModes.zaExplainBody')} ${t('keyModes.zaExplainFromNow')}`}
          primary={t('keyModes.zaExplainContinue')}
          onPrimary={prepare}
          secondary={t('keyModes.zaCancel')}
          onSecondary={cancel}
          busy={step.at === 'preparing'}
        />
      )
    case 'ceremony':
      return (
        <RecoveryCodeCeremony
          code={step.code}
          title={t('keyModes.zaCodeTitle')}
          body={t('keyModes.zaCodeBody')}
          onConfirm={complete}
          onCancel={cancel}
        />
      )
    // No buttons here: once completion is under way there is nothing to cancel.
    case 'saving':
      return <StepDialog title={t('keyModes.zaSaving')} busy />
    case 'done':
      return <StepDialog title={t('keyModes.zaDoneTitle')} body={t('keyModes.zaDoneBody')} {...close} />
    case 'failed':
      return (
        <StepDialog
          title={t('keyModes.zaSwitchTitle')}
          body={t(failureTexts[step.error] ?? 'keyModes.zaFailed')}
          {...close}
        />
      )
  }
}
