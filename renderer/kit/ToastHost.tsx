import { CircleAlert, CircleCheck, Info } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { onAccountChange } from '../bridge/account.ts'
import { isCommand } from '../bridge/browser-controls.ts'
import { useTranslate } from '../texts/language.tsx'
import { Button } from './Button.tsx'
import { DOUBLE_CLICK_MS } from './behaviour/double-click.ts'
import styles from './ToastHost.module.css'
import { onToast, type ToastEvent } from './toast.ts'

const icons = { info: Info, success: CircleCheck, error: CircleAlert }
const SHOWN_MS = 6000
const UNDO_SHOWN_MS = 12_000

/**
 * One toast at a time: a new one replaces it and has its full time. What can be undone waits below, so that several
 * slips in a row can be taken back one after the other.
 */
export function ToastHost() {
  const t = useTranslate()
  const [toasts, setToasts] = useState<ToastEvent[]>([])
  const toast = toasts.at(-1)
  const undoneAt = useRef(0)

  useEffect(() => onToast(toast => setToasts(all => [...all.filter(({ undo }) => undo), { ...toast }])), [])
  // a toast can quote what the account holds
  useEffect(() => onAccountChange(() => setToasts([])), [])
  useEffect(() => {
    if (!toast) return
    const timer = setTimeout(() => setToasts([]), toast.undo ? UNDO_SHOWN_MS : SHOWN_MS)
    return () => clearTimeout(timer)
  }, [toast])

  const undo =
    toast?.undo &&
    (() => {
      setToasts(toasts.slice(0, -1))
      toast.undo?.()
    })
  const onUndoKey = useEffectEvent(() => undo?.())
  const undoable = toast?.undo ? toast : null
  const Icon = icons[toast?.kind ?? 'info']
  useEffect(() => {
    if (!undoable) return
    const onKeyDown = (event: KeyboardEvent) => {
      const isUndo = isCommand(event, 'z') && !event.shiftKey
      // a field undoes what was typed in it since
      if (!isUndo || event.defaultPrevented || (event.target && typedIn.has(event.target))) return
      event.preventDefault()
      onUndoKey()
    }
    const typedIn = new Set<EventTarget>()
    const onInput = ({ target }: Event) => {
      if (target) typedIn.add(target)
    }
    window.addEventListener('keydown', onKeyDown)
    window.addEventListener('input', onInput)
    return () => {
      window.removeEventListener('keydown', onKeyDown)
      window.removeEventListener('input', onInput)
    }
  }, [undoable])

  return (
    <div role="status" className={styles.place}>
      {toast && (
        <div className={styles.toast} data-kind={toast.kind} data-undo={Boolean(undo)}>
          {!undo && <Icon size={16} aria-hidden />}
          <p>{toast.message}</p>
          {undo && (
            <Button
              variant="accentSoft"
              size="sm"
              title="Ctrl+Z"
              // the second half of a double click would take back one more
              onClick={({ detail, timeStamp }) => {
                if (detail > 1 && timeStamp - undoneAt.current < DOUBLE_CLICK_MS) return
                undoneAt.current = timeStamp
                undo()
              }}
            >
              {t('memory.common.undo')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}
