/*
 * Gives the gate's cards a shared full-window frame, and a sign-out button they can place among
 * their children. The frame holds no state: what it shows comes in through its props.
 */
import type { ReactNode } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './EncryptionGate.module.css'

interface GateScreenProps {
  title: ReactNode
  text?: string
  children?: ReactNode
}

/** Fills the window: nothing behind it can be seen or reached. */
export function GateScreen({ title, text, children }: GateScreenProps) {
  return (
    <ModalDialog
      open
      title={title}
      description={text}
      backdropClassName={styles.screen}
      panelClassName={styles.panel}
      contentClassName={styles.content}
    >
      {children}
    </ModalDialog>
  )
}

/**
 * Changes nothing in the window itself; it only asks the main process to sign out.
 */
export function SignOut() {
  const t = useTranslate()
  return (
    <Button type="button" variant="ghost" size="sm" onClick={() => resultOf(bridge()?.auth.signOut())}>
      {t('e2ee.signOut')}
    </Button>
  )
}
