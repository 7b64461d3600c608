import type { ReactNode } from 'react'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { useShortDate } from '../display/Links.tsx'
import styles from './lists.module.css'

type Commitment = Pick<MemoryItem, 'commitmentState' | 'dueDate'>

export const isSettled = (commitment: Commitment | null) =>
  ['done', 'cancelled'].includes(commitment?.commitmentState ?? 'open')

interface CommitmentLineProps {
  text: string
  /** Null while the memory knows nothing of it. */
  commitment: Commitment | null
  /** Cut after the second line. */
  brief?: boolean
  /** Who and where, after its state. */
  children?: ReactNode
}

/** A promise and how it stands, the same on every page. It may lie in a button. */
export function CommitmentLine({ text, commitment, brief, children }: CommitmentLineProps) {
  const t = useTranslate()
  const shortDate = useShortDate()
  const state = commitment && (commitment.commitmentState ?? 'open')
  return (
    <span className={layout.grow}>
      <span
        dir="auto"
        className={classNames(
          brief ? layout.twoLines : styles.statement,
          isSettled(commitment) && layout.struck,
        )}
      >
        {text}
      </span>
      <span className={layout.meta}>
        {state && (
          <span className={state === 'overdue' ? layout.danger : undefined}>
            {t(`memory.commitment.${state}`)}
          </span>
        )}
        {commitment?.dueDate && (
          <span>{t('memory.commitment.due', { date: shortDate(commitment.dueDate) })}</span>
        )}
        {children}
      </span>
    </span>
  )
}
