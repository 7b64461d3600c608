import { CircleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { translateNow } from '../texts/translate.ts'
import styles from './ToastHost.module.css'
import { TOAST_EVENT, type ToastEvent } from './toast.ts'

const SHOWN_MS = 6000

/** One toast at a time: a new one replaces it and has its full time. */
export function ToastHost() {
  const [toast, setToast] = useState<{ message: string } | null>(null)

  useEffect(() => {
    const onToast = (event: Event) => {
      const message = (event as CustomEvent<ToastEvent | null>).detail?.message
      if (message) setToast({ message })
    }
    window.addEventListener(TOAST_EVENT, onToast)
    const unsubscribe = bridge()?.error.onCritical(({ source, message }) =>
      setToast({ message: source ? translateNow('toast.withSource', { source, message }) : message }),
    )
    return () => {
      window.removeEventListener(TOAST_EVENT, onToast)
      unsubscribe?.()
    }
  }, [])

  useEffect(() => {
    if (!toast) return
    const timer = setTimeout(() => setToast(null), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [toast])

  return (
    <div role="status" className={styles.place}>
      {toast && (
        <p className={styles.toast}>
          <CircleAlert size={16} aria-hidden />
          {toast.message}
        </p>
      )}
    </div>
  )
}
