import { CircleAlert, CircleCheck } from 'lucide-react'
import type { ReactNode } from 'react'
import { classNames } from './class-names.ts'
import styles from './Message.module.css'

/** What came of the user's last step, at the place where it was taken. */
export function Message({ kind = 'info', children }: { kind?: 'info' | 'error'; children: ReactNode }) {
  const isError = kind === 'error'
  const Icon = isError ? CircleAlert : CircleCheck
  return (
    <p role={isError ? 'alert' : 'status'} className={classNames(styles.message, isError && styles.error)}>
      <Icon size={16} aria-hidden />
      <span>{children}</span>
    </p>
  )
}
