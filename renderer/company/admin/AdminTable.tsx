/*
 * Draws nothing while the rows are undefined, a note when they are empty, and otherwise a virtual
 * list that renders the children callback for each row.
 */
import type { ReactNode } from 'react'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { Note } from '../controls/Blocks.tsx'
import styles from './admin.module.css'

interface AdminTableProps<Row> {
  label: string
  /** Undefined until they are loaded. */
  rows: Row[] | undefined
  rowKey: (row: Row) => string
  empty: string
  children: (row: Row) => ReactNode
}

/** The list of every tab of the console. */
export function AdminTable<Row>({ label, rows, rowKey, empty, children }: AdminTableProps<Row>) {
  if (!rows) return null
  if (rows.length === 0) return <Note>{empty}</Note>
  // The height callback ignores its row and answers 56 for each, so row content is not measured
  // here.
  return (
    <VirtualList
      label={label}
      items={rows}
      itemKey={rowKey}
      height={() => 56}
      overscan={20}
      rowClassName={styles.ruled}
    >
      {children}
    </VirtualList>
  )
}
