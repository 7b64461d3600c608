/*
 * Turns a query into an error, a progress line or its content, so panels only write the case where
 * data is there; FirstRows does the same for an empty list.
 */
import type { ReactNode } from 'react'
import { Message } from '../../../kit/Message.tsx'
import { useTranslate } from '../../../texts/language.tsx'
import { Note, Progress } from '../../controls/Blocks.tsx'
import type { CompanyQuery } from '../../controls/requests.ts'

export function SlotView<Data>({
  slot,
  children,
}: {
  slot: CompanyQuery<Data>
  children: (data: Data) => ReactNode
}) {
  const t = useTranslate()
  // The error goes first: a query holding both an error and data shows the message alone.
  if (slot.error) return <Message kind="error">{t('company.admin.failed')}</Message>
  return slot.data === undefined ? <Progress>{t('company.admin.loading')}</Progress> : children(slot.data)
}

/** The first rows of a list, or why there are none. */
export function FirstRows<Row>({
  rows,
  limit,
  empty,
  children,
}: {
  rows: Row[]
  /**
   * Left out, it keeps the whole list, since slice(0, undefined) runs to the end.
   */
  limit?: number
  empty: string
  children: (row: Row) => ReactNode
}) {
  if (rows.length === 0) return <Note>{empty}</Note>
  return (
    <div>
      {rows.slice(0, limit).map((row, index) => (
        <div key={index}>{children(row)}</div>
      ))}
    </div>
  )
}
