/*
 * Shows memory items under a heading for each kind, in the order that groupItemsByKind gives. A
 * group row holding one item is drawn plainly, while a row of several is boxed under a conflict
 * notice, so the reader sees the contradicting statements together and can correct each in its own
 * MemoryItemRow.
 */
import { TriangleAlert } from 'lucide-react'
import type { MemoryItem } from '../../../common/memory/records.ts'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { MutedNote, SectionLabel } from '../display/Sections.tsx'
import { groupItemsByKind } from './item-order.ts'
import styles from './lists.module.css'
import { MemoryItemRow } from './MemoryItemRow.tsx'

export function MemoryItemList({ items }: { items: readonly MemoryItem[] }) {
  const t = useTranslate()
  const groups = groupItemsByKind(items)
  // Tests the groups rather than the items, so the note also appears when no item has a kind that
  // the grouping knows.
  if (groups.length === 0) return <MutedNote>{t('memory.person.factsEmpty')}</MutedNote>
  const row = (item: MemoryItem) => <MemoryItemRow key={item.id} item={item} />
  return (
    <div className={layout.stack}>
      {groups.map(({ kind, rows }) => (
        <div key={kind} className={layout.list}>
          <SectionLabel>{t(`memory.kinds.${kind}`)}</SectionLabel>
          {rows.flatMap(items =>
            items.length === 1 ? (
              items.map(row)
            ) : (
              <div key={items[0]?.conflictGroup} className={styles.conflict} data-pair={items.length === 2}>
                <p className={styles.conflictTitle}>
                  <TriangleAlert size={13} aria-hidden />
                  {t('memory.person.conflict')}
                </p>
                {items.map(row)}
              </div>
            ),
          )}
        </div>
      ))}
    </div>
  )
}
