/*
 * Covers what a page or section shows while it has no content of its own: nothing there, still
 * loading, or failed. The query wrapper picks between the caller's content, the failure with a
 * retry that refetches, and the loading line. The empty state is not chosen here, since only the
 * caller can tell whether its data counts as empty.
 */
import type { UseQueryResult } from '@tanstack/react-query'
import { CircleAlert, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslate } from '../texts/language.tsx'
import { thrownReason } from '../texts/refusal.ts'
import { Button } from './Button.tsx'
import styles from './QueryState.module.css'
import { Spinner } from './Spinner.tsx'

/** A page or a section with nothing in it: one sentence, and at most one control that helps. */
export function EmptyState({
  icon: Icon,
  text,
  children,
}: {
  icon?: LucideIcon
  text: ReactNode
  children?: ReactNode
}) {
  return (
    <div className={styles.state}>
      {Icon && <Icon size={24} strokeWidth={1.5} aria-hidden className={styles.icon} />}
      <p>{text}</p>
      {children}
    </div>
  )
}

export function LoadingState({ text }: { text?: string }) {
  const t = useTranslate()
  return (
    <div role="status" className={styles.loading}>
      <Spinner />
      {text ?? t('common.loading')}
    </div>
  )
}

export function FailedState(props: { text?: string; reason?: string; onRetry: () => void }) {
  const t = useTranslate()
  // The general sentence stands in only when `text` is undefined; `reason` is added after it, not
  // instead of it.
  const { text = t('failures.load'), reason, onRetry } = props
  return (
    <div role="alert" className={styles.failed}>
      <CircleAlert size={24} strokeWidth={1.5} aria-hidden className={styles.icon} />
      <p>
        {text}
        {reason && <span className={styles.reason}>{reason}</span>}
      </p>
      <Button type="button" variant="secondary" onClick={onRetry}>
        {t('failures.retry')}
      </Button>
    </div>
  )
}

/** Renders a query's data, or that it is loading, or why it failed. */
export function QueryState<Data>({
  query,
  children,
}: {
  query: UseQueryResult<Data>
  children: (data: Data) => ReactNode
}) {
  // Data comes before the error, so a failed refetch keeps the earlier data on screen instead of
  // replacing it. Null, 0 and an empty list are data too and reach `children`.
  if (query.data !== undefined) return children(query.data)
  if (query.isError)
    return <FailedState reason={thrownReason(query.error)} onRetry={() => void query.refetch()} />
  return <LoadingState />
}
