/*
 * Turns zero access on or off from a single button. `isOn` picks the path: turning on goes through
 * an explanation, a prepared recovery code and its ceremony; turning off takes a confirmation.
 * Both paths meet in the step 'over', which shows success or failure until it is closed. Every
 * call moves `step` to a waiting state first, and its answer then picks the next one.
 */
import { useState } from 'react'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { KeyModeResult } from '../../../bridge/e2ee.ts'
import { RecoveryCodeCeremony } from '../../accounts/RecoveryCodeCeremony.tsx'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { useCompanyMember } from '../../company/company-store.ts'
import { Button } from '../../kit/Button.tsx'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import styles from './ZeroAccessSwitch.module.css'

/**
 * Shared by both directions. An error that isn't listed gets the general text that the caller of
 * `fail` passes along.
 */
const failureTexts: Partial<Record<string, TextKey>> = {
  key_mismatch: 'keyModes.zaFailedMismatch',
  alreadyOn: 'keyModes.zaAlreadyOn',
  already: 'keyModes.zaOtherCode',
  unconfirmed: 'keyModes.zaUnconfirmed',
}

/**
 * 'over' carries its texts with it. By then `isOn` may have changed, so it couldn't tell which
 * direction has just ended.
 */
type Step =
  | { at: 'idle' | 'explain' | 'preparing' | 'saving' | 'confirm' | 'working' }
  | { at: 'ceremony'; code: string }
  | { at: 'over'; title: TextKey; body: TextKey }

/**
 * Turned on only once it is explained and a recovery code is saved, and off once it is confirmed. The mode changes
 * before the last step is read.
 */
export function ZeroAccessSwitch({ isOn }: { isOn: boolean }) {
  const t = useTranslate()
  // Undefined for someone who isn't a company member; the confirmation then leaves out the
  // sentence about the organisation.
  const org = useCompanyMember()?.org.name
  const [step, setStep] = useState<Step>({ at: 'idle' })
  const close = () => setStep({ at: 'idle' })
  // For example, 'key_mismatch' finds its own text in either direction, while 'other' ends in
  // `zaFailed` or `zaOffFailed`, depending on who called.
  const fail = (error: string, otherwise: TextKey) =>
    setStep({ at: 'over', title: 'keyModes.zaSwitchTitle', body: failureTexts[error] ?? otherwise })

  // First half of turning on: it fetches the code but doesn't complete the change, which is left
  // to `turnOn`.
  const prepare = async () => {
    setStep({ at: 'preparing' })
    const result = await resultOf(bridge()?.e2ee.optInPrepare())
    if (result.success && result.data) return setStep({ at: 'ceremony', code: result.data })
    const error = (!result.success && result.error) || 'other'
    // 'already' is renamed in this call alone. Coming from `turnOn` it keeps its name and so gets
    // the text about another code.
    fail(error === 'already' ? 'alreadyOn' : error, 'keyModes.zaFailed')
  }
  // Called when the ceremony is confirmed, so it relies on `prepare` having succeeded before.
  const turnOn = async () => {
    setStep({ at: 'saving' })
    const error = await errorOf(bridge()?.e2ee.optInComplete())
    if (error) fail(error, 'keyModes.zaFailed')
    else setStep({ at: 'over', title: 'keyModes.zaDoneTitle', body: 'keyModes.zaDoneBody' })
  }
  // Needs no preparation, so its cancel button uses plain `close` and not `cancel`.
  const turnOff = async () => {
    setStep({ at: 'working' })
    const error = await errorOf(bridge()?.e2ee.optOut())
    if (error) fail(error, 'keyModes.zaOffFailed')
    else setStep({ at: 'over', title: 'keyModes.zaSwitchTitle', body: 'keyModes.zaOffDone' })
  }
  // For the way on only: it also tells the backend to drop the prepared change. The dialog doesn't
  // wait for that, and the result is ignored.
  const cancel = () => {
    void resultOf(bridge()?.e2ee.optInCancel())
    close()
  }

  switch (step.at) {
    case 'idle':
      // The one step that reads `isOn`. From here on the direction lies in the step, so a mode
      // that changes midway doesn't swap the dialog.
      return (
        <Button variant="secondary" onClick={() => setStep({ at: isOn ? 'confirm' : 'explain' })}>
          {t(isOn ? 'keyModes.zaTurnOff' : 'keyModes.zaTurnOn')}
        </Button>
      )
    case 'explain':
    // Drawn as the same dialog as the explanation, with its buttons locked until the code arrives.
    case 'preparing':
      return (
        <StepDialog
          title={t('keyModes.zaExplainTitle')}
          body={t('keyModes.zaExplainBody')}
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
          onConfirm={turnOn}
          onCancel={cancel}
        />
      )
    // Without a primary button, `busy` makes the dialog show its large spinner, and there is
    // nothing to press until the answer is in.
    case 'saving':
      return <StepDialog title={t('keyModes.zaSaving')} busy />
    case 'confirm':
    case 'working': {
      const working = step.at === 'working'
      // The leading space parts this sentence from the body it is appended to. It names the
      // organisation at first and changes to the closing text while the call runs.
      const forCompany = org
        ? ` ${t(working ? 'keyModes.zaOffClosing' : 'keyModes.zaOffEnterprise', { org })}`
        : ''
      return (
        <StepDialog
          title={t('keyModes.zaOffConfirmTitle')}
          body={t('keyModes.zaOffConfirmBody') + forCompany}
          primary={t(working ? 'keyModes.zaOffWorking' : 'keyModes.zaOffConfirm')}
          onPrimary={turnOff}
          secondary={t('keyModes.zaCancel')}
          onSecondary={close}
          busy={working}
        />
      )
    }
    case 'over':
      return (
        <StepDialog
          title={t(step.title)}
          body={t(step.body)}
          primary={t('keyModes.zaClose')}
          onPrimary={close}
        />
      )
  }
}

/** Null when the mode has changed. */
async function errorOf(change: Promise<IpcResult<KeyModeResult>> | undefined): Promise<string | null> {
  const result = await resultOf(change)
  // A failed call leaves no reply and ends as 'other'; its own error isn't passed on. A reply that
  // isn't `ok` gives its error, or 'other' if it names none, so the result of a failure is never
  // null.
  const reply = result.success ? result.data : undefined
  return reply?.ok ? null : (reply?.error ?? 'other')
}

/**
 * Without `primary` or `secondary` that button is left out, so a step with neither can't be left
 * by the user through a button.
 */
interface StepDialogProps {
  title: string
  body?: string
  primary?: string
  onPrimary?: () => void
  secondary?: string
  onSecondary?: () => void
  busy?: boolean
}

/** One step of a change that must not be left half-way: only its buttons lead on. */
function StepDialog({ title, body, primary, onPrimary, secondary, onSecondary, busy }: StepDialogProps) {
  // `open` is fixed: the dialog goes away when the switch moves to a step that doesn't render it.
  return (
    <ModalDialog open title={title} description={body} contentClassName={styles.content}>
      {busy && !primary && <Spinner size={20} />}
      {primary && (
        <Button disabled={busy} onClick={onPrimary}>
          {busy && <Spinner />}
          {primary}
        </Button>
      )}
      {secondary && (
        <Button variant="secondary" disabled={busy} onClick={onSecondary}>
          {secondary}
        </Button>
      )}
    </ModalDialog>
  )
}
