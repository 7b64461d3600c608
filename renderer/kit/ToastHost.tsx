import { CircleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import styles from './ToastHost.module.css'
import { onToast } from './toast.ts'

const SHOWN_MS = 6000

/** One toast at a time: a new one replaces it and has its full time. */
export function ToastHost() {
  const [toast, setToast] = useState<{ message: string } | null>(null)

  useEffect(() => onToast(({ message }) => setToast({ message })), [])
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
