/*
 * Draws a modal dialog with a title, an optional text and up to two buttons. It holds no state: it
 * is open as long as the caller renders it.
 */
import { Button } from '../../kit/Button.tsx'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import styles from './StepDialog.module.css'

interface StepDialogProps {
  title: string
  body?: string
  primary?: string
  onPrimary?: () => void
  secondary?: string
  onSecondary?: () => void
  /**
   * Disables both buttons. The spinner sits inside the primary button or, if there is none, stands
   * alone and larger.
   */
  busy?: boolean
}

/** One step of a change that must not be left half-way: only its buttons lead on. */
export function StepDialog({
  title,
  body,
  primary,
  onPrimary,
  secondary,
  onSecondary,
  busy,
}: StepDialogProps) {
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
