import { type ReactNode, type Ref, useRef } from 'react'
import { useTranslate } from '../texts/language.tsx'
import { Button } from './Button.tsx'
import layout from './layout.module.css'
import { ModalDialog } from './ModalDialog.tsx'

interface ConfirmProps {
  confirmLabel: string
  busy?: boolean
  onConfirm: () => void
  onClose: () => void
}

/** Asks before something that can't be undone. The focus starts on Cancel, so a stray Enter does no harm. */
export function ConfirmDialog({
  title,
  body,
  children,
  ...buttons
}: ConfirmProps & { title: string; body: string; children?: ReactNode }) {
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog open title={title} description={body} initialFocusRef={cancel} onClose={buttons.onClose}>
      {children}
      <ConfirmButtons cancelRef={cancel} {...buttons} />
    </ModalDialog>
  )
}

/** For a dialog that asks in one of its own steps. */
export function ConfirmButtons({
  confirmLabel,
  busy,
  cancelRef,
  onConfirm,
  onClose,
}: ConfirmProps & { cancelRef?: Ref<HTMLButtonElement> }) {
  const t = useTranslate()
  return (
    <div className={layout.buttons}>
      <Button ref={cancelRef} type="button" variant="secondary" disabled={busy} onClick={onClose}>
        {t('common.cancel')}
      </Button>
      <Button type="button" variant="danger" disabled={busy} onClick={onConfirm}>
        {confirmLabel}
      </Button>
    </div>
  )
}
