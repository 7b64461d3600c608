import { Check } from 'lucide-react'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import type { AppView } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeUndoably } from '../client/query.ts'
import { OriginBadge } from '../display/Badges.tsx'
import { EvidenceLink, useShortDate } from '../display/Links.tsx'
import { MutedNote } from '../display/Sections.tsx'
import { sortCommitments } from './item-order.ts'
import styles from './lists.module.css'

/** `origin` is the view that a source meeting returns to. */
export function CommitmentList({ items, origin }: { items: readonly MemoryItem[]; origin: AppView }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  if (items.length === 0) return <MutedNote>{t('memory.person.commitmentsEmpty')}</MutedNote>
  return (
    <ul className={layout.list}>
      {sortCommitments(items).map(item => {
        const state = item.commitmentState ?? 'open'
        const finished = state === 'done' || state === 'cancelled'
        return (
          <li key={item.id} className={layout.row}>
            <span className={styles.dot} data-state={state} />
            <div className={layout.grow}>
              <p className={finished ? layout.struck : undefined}>{item.statement}</p>
              <div className={layout.meta}>
                <span className={state === 'overdue' ? layout.danger : undefined}>
                  {t(`memory.commitment.${state}`)}
                </span>
                {item.dueDate && <span>{t('memory.commitment.due', { date: shortDate(item.dueDate) })}</span>}
                <EvidenceLink evidence={item.evidence.find(each => each.meetingId)} origin={origin} />
                <OriginBadge origin={item.origin} />
              </div>
            </div>
            {!finished && (
              <Button
                type="button"
                variant="secondary"
                size="xs"
                onClick={() =>
                  changeUndoably(
                    MemoryApi.updateItem({ id: item.id, patch: { status: 'completed' } }),
                    t('memory.changed.done', { what: item.statement }),
                  )
                }
              >
                <Check size={13} aria-hidden />
                {t('memory.commitment.markDone')}
              </Button>
            )}
          </li>
        )
      })}
    </ul>
  )
}
