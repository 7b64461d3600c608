/*
 * Stays invisible until a handoff event of type `confirm` brings an address, then asks the user
 * about it. That address is both the text shown and the flag that opens the dialog. Either answer
 * goes to the main process through `handoffConfirm`, and the dialog closes once the reply is in.
 */
import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './HandoffSwitchDialog.module.css'

/** Asks before the window changes to another account, which the user's browser approved. */
export function HandoffSwitchDialog() {
  const t = useTranslate()
  const [email, setEmail] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)
  useEffect(
    () =>
      bridge()?.auth.onHandoffEvent(event => {
        // Other handoff events pass by here; `useBrowserHandoff` deals with them.
        if (event.type === 'confirm') setEmail(event.email)
      }),
    [],
  )
  if (email === null) return null

  const decide = async (accept: boolean) => {
    // Both buttons stay disabled until the reply, so one question cannot get two answers.
    setBusy(true)
    await resultOf(bridge()?.auth.handoffConfirm(accept))
    setBusy(false)
    setEmail(null)
  }
  return (
    <ModalDialog
      open
      title={t('auth.handoffSwitchTitle', { email })}
      description={t('auth.handoffSwitchBody', { email })}
      backdropClassName={styles.backdrop}
      panelClassName={styles.panel}
      contentClassName={styles.buttons}
    >
      <Button type="button" disabled={busy} className={styles.accept} onClick={() => decide(true)}>
        {busy && <Spinner />}
        <span>{t('auth.handoffSwitchYes', { email })}</span>
      </Button>
      <Button type="button" variant="secondary" disabled={busy} onClick={() => decide(false)}>
        {t('auth.handoffSwitchNo')}
      </Button>
    </ModalDialog>
  )
}
