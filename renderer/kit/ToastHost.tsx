import { CircleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslate } from '../texts/language.tsx'
import { Button } from './Button.tsx'
import styles from './ToastHost.module.css'
import { onToast, type ToastEvent } from './toast.ts'

const SHOWN_MS = 6000
const UNDO_SHOWN_MS = 12_000

/** One toast at a time: a new one replaces it and has its full time. */
export function ToastHost() {
  const t = useTranslate()
  const [toast, setToast] = useState<ToastEvent | null>(null)

  useEffect(() => onToast(toast => setToast({ ...toast })), [])
  useEffect(() => {
    if (!toast) return
    const timer = setTimeout(() => setToast(null), toast.undo ? UNDO_SHOWN_MS : SHOWN_MS)
    return () => clearTimeout(timer)
  }, [toast])

  const undo = toast?.undo
  useEffect(() => {
    if (!undo) return
    const onKeyDown = (event: KeyboardEvent) => {
      const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === 'z'
      const target = event.target as HTMLElement
      // a field undoes its own typing
      if (!isUndo || event.defaultPrevented || target.isContentEditable || target.matches('input, textarea'))
        return
      event.preventDefault()
      setToast(null)
      undo()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [undo])

  return (
    <div role="status" className={styles.place}>
      {toast && (
        <div className={styles.toast} data-undo={Boolean(undo)}>
          {!undo && <CircleAlert size={16} aria-hidden />}
          <p>{toast.message}</p>
          {undo && (
            <Button
              type="button"
              variant="accentSoft"
              size="sm"
              title="Ctrl+Z"
              onClick={() => {
                setToast(null)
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
