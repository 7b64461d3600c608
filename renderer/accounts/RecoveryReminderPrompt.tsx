/*
 * Asks the main process at mount whether a reminder is waiting and listens for new ones, both
 * through the same `show` function. The user can save the code, which closes the dialog on
 * success, or put it off where that is allowed. A failed save keeps the dialog open with an error
 * and a way to close it.
 */
import { useEffect, useState } from 'react'
import type { RecoveryPrompt } from '../../bridge/e2ee.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Message } from '../kit/Message.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './RecoveryReminderPrompt.module.css'

/** Reminds of a recovery code that was never saved, but never in the middle of a recording. */
export function RecoveryReminderPrompt() {
  const t = useTranslate()
  const recording = useMeetingStore(store => store.state !== 'idle')
  const [prompt, setPrompt] = useState<RecoveryPrompt | null>(null)
  const [busy, setBusy] = useState(false)
  const [failed, setFailed] = useState(false)

  useEffect(() => {
    const show = (next: RecoveryPrompt | null) => {
      setPrompt(next)
      // Only a new prompt clears the old error; a null one closes the dialog anyway.
      if (next) setFailed(false)
    }
    void resultOf(bridge()?.e2ee.reminderPending()).then(result => {
      if (result.success) show(result.data ?? null)
    })
    return bridge()?.e2ee.onReminder(show)
  }, [])
  // The prompt stays in state while a recording runs, so it appears once the meeting store is back
  // at `idle`. This return has to stand below the hooks, which must run on every render.
  if (!prompt || recording) return null

  const save = async () => {
    setBusy(true)
    setFailed(false)
    const result = await resultOf(bridge()?.e2ee.reminderSave())
    setBusy(false)
    if (result.success) setPrompt(null)
    else setFailed(true)
  }
  const putOff = () => {
    const e2ee = bridge()?.e2ee
    // The main process is told which of the two it was: closed after a failed save, or simply
    // skipped. The dialog doesn't wait for the reply.
    void (failed ? resultOf(e2ee?.reminderDismissAfterError()) : resultOf(e2ee?.reminderSkip()))
    setPrompt(null)
  }
  // Both conditions pick the first wording: trigger `recording` with `canSkip` false already gets
  // the one about meetings.
  const isFirst = prompt.trigger === 'recording' && prompt.canSkip
  return (
    <ModalDialog
      open
      title={
        <>
          <span className={styles.lead}>
            {t(isFirst ? 'e2ee.reminderLeadFirst' : 'e2ee.reminderLeadMeetings')}
          </span>
          {t('e2ee.reminderTitle')}
        </>
      }
      description={t('e2ee.reminderBody')}
      contentClassName={styles.content}
    >
      {failed && <Message kind="error">{t('e2ee.reminderError')}</Message>}
      <Button type="button" disabled={busy} onClick={save}>
        {busy && <Spinner />}
        {t('e2ee.reminderSave')}
      </Button>
      {(failed || prompt.canSkip) && (
        <Button type="button" variant="secondary" disabled={busy} onClick={putOff}>
          {t(failed ? 'e2ee.reminderClose' : 'e2ee.reminderLater')}
        </Button>
      )}
    </ModalDialog>
  )
}
