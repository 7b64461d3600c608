import type { TiptapEditorHTMLElement } from '@tiptap/core'
import { X } from 'lucide-react'
import { type ReactNode, type RefObject, useCallback, useEffect, useId, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslate } from '../texts/language.tsx'
import { isComposing } from './behaviour/composing.ts'
import { focusableElements, wrapTab } from './behaviour/focus.ts'
import { keepFocus } from './behaviour/keep-focus.ts'
import { lockBodyScroll } from './behaviour/scroll-lock.ts'
import { classNames } from './class-names.ts'
import { IconButton } from './IconButton.tsx'
import layout from './layout.module.css'
import styles from './ModalDialog.module.css'

type CloseReason = 'escapeKey' | 'backdrop' | 'closeButton'

interface DialogProps {
  title: ReactNode
  description?: ReactNode
  children?: ReactNode
  closeLabel?: string
  /** Heard by assistive technology only. */
  escapeHint?: string
  /**
   * The dialog never closes itself: the caller sets `open` to false. Without this the dialog asks something that
   * must be answered: it has no close button, and neither Escape nor the backdrop closes it.
   */
  onClose?: () => void
  /** Awaited before `onClose`; it can delay the close, not prevent it. */
  onBeforeClose?: (reason: CloseReason) => unknown
  closeOnBackdrop?: boolean
  initialFocusRef?: RefObject<HTMLElement | null>
  backdropClassName?: string
  panelClassName?: string
  contentClassName?: string
}

export function ModalDialog({ open, ...props }: DialogProps & { open: boolean }) {
  return open ? createPortal(<OpenDialog {...props} />, document.body) : null
}

const FLOATING = '[data-radix-popper-content-wrapper], [role=combobox][aria-haspopup][aria-expanded=true]'

/** Only the topmost dialog listens to the keyboard. */
const openDialogs: symbol[] = []

function OpenDialog({
  title,
  description,
  children,
  closeLabel,
  escapeHint,
  onClose,
  onBeforeClose,
  closeOnBackdrop = true,
  initialFocusRef,
  backdropClassName,
  panelClassName,
  contentClassName,
}: DialogProps) {
  const t = useTranslate()
  const id = useId()
  // taken before a field of the dialog can have it
  const [focusBefore] = useState(() => document.activeElement)
  const panel = useRef<HTMLDivElement>(null)
  const closing = useRef(false)
  const latest = useRef({ onClose, onBeforeClose })
  latest.current = { onClose, onBeforeClose }

  const close = useCallback(async (reason: CloseReason) => {
    if (closing.current || !latest.current.onClose) return
    closing.current = true
    try {
      await latest.current.onBeforeClose?.(reason)
    } catch {
      // what failed there must not trap the user in here
    }
    try {
      latest.current.onClose?.()
    } finally {
      closing.current = false
    }
  }, [])

  useEffect(() => {
    const self = Symbol()
    openDialogs.push(self)
    const unlock = lockBodyScroll()
    const endKeeping = keepFocus(panel.current)
    const frame = requestAnimationFrame(() => {
      const element = panel.current
      if (!element || element.contains(document.activeElement)) return
      const wished = initialFocusRef?.current
      ;(wished && element.contains(wished) ? wished : (focusableElements(element)[0] ?? element)).focus()
    })
    const onKeyDown = (event: KeyboardEvent) => {
      if (isComposing(event) || openDialogs.at(-1) !== self || !panel.current) return
      // an open menu, popover or list of suggestions gets the keys first
      if ((event.target as Element).closest?.(FLOATING)) return
      if (event.key === 'Escape') {
        event.preventDefault()
        void close('escapeKey')
      } else if (event.key === 'Tab') wrapTab(event, panel.current)
    }
    document.addEventListener('keydown', onKeyDown, true)
    return () => {
      openDialogs.splice(openDialogs.indexOf(self), 1)
      cancelAnimationFrame(frame)
      endKeeping?.()
      document.removeEventListener('keydown', onKeyDown, true)
      unlock()
      if (!(focusBefore instanceof HTMLElement) || !focusBefore.isConnected) return
      // the browser alone would put an editor's caret at its start, or nowhere
      const { editor } = focusBefore as TiptapEditorHTMLElement
      ;(editor?.view ?? focusBefore).focus()
    }
  }, [close, initialFocusRef, focusBefore])

  const describedBy = [description && `${id}-description`, escapeHint && `${id}-hint`]
    .filter(Boolean)
    .join(' ')
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes with Escape
    <div
      className={classNames(styles.backdrop, backdropClassName)}
      onMouseDown={event => {
        if (closeOnBackdrop && event.target === event.currentTarget) void close('backdrop')
      }}
    >
      <div
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-labelledby={`${id}-title`}
        aria-describedby={describedBy || undefined}
        tabIndex={-1}
        className={classNames(styles.panel, panelClassName)}
      >
        <header className={styles.header}>
          <div>
            <h2 id={`${id}-title`} className={layout.heading}>
              {title}
            </h2>
            {description && (
              <p id={`${id}-description`} className={styles.description}>
                {description}
              </p>
            )}
            {escapeHint && (
              <p id={`${id}-hint`} className="for-screen-readers">
                {escapeHint}
              </p>
            )}
          </div>
          {onClose && (
            <IconButton
              icon={X}
              label={closeLabel ?? t('common.close')}
              onClick={() => void close('closeButton')}
            />
          )}
        </header>
        <div className={classNames(styles.content, contentClassName)}>{children}</div>
      </div>
    </div>
  )
}
