/*
 * Lists commitments in sorted order, each with its state, origin, a link to its evidence and,
 * while it is unsettled, a button to mark it done. Clicking the button records the id locally and
 * sends an undoable update; the local ids are laid over the incoming items, so the row can show as
 * done whether or not the page's next data still holds it.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { sortCommitments } from '../../../common/memory/commitment-order.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { Button } from '../../kit/Button.tsx'
import { useSteadyOrder } from '../../kit/behaviour/steady-order.ts'
import layout from '../../kit/layout.module.css'
import { type Translate, useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeUndoably } from '../client/query.ts'
import { OriginBadge } from '../display/Badges.tsx'
import { EvidenceLink } from '../display/Links.tsx'
import { CommitmentLine, isSettled } from './CommitmentLine.tsx'
import styles from './lists.module.css'

export function CommitmentList({ items }: { items: readonly MemoryItem[] }) {
  const t = useTranslate()
  const [done, setDone] = useState<string[]>([])
  // pages ask only for the nearest, or only for open ones, so what is done may be missing
  const { rows, list } = useSteadyOrder(
    sortCommitments(items),
    item => item.id,
    () => true,
    item => (done.includes(item.id) ? { ...item, commitmentState: 'done' as const } : item),
  )
  // Stands after the hooks, because React needs the same hooks in the same order on every render,
  // even for an empty list.
  if (rows.length === 0) return null
  return (
    <ul className={layout.list} {...list}>
      {rows.map(item => (
        <li key={item.id} className={layout.row}>
          <span className={styles.dot} data-state={item.commitmentState ?? 'open'} />
          <CommitmentLine text={item.statement} commitment={item}>
            {item.kind === 'commitment' && <span>{promiseText(item, t)}</span>}
            <EvidenceLink evidence={item.evidence.find(each => each.meetingId)} />
            <OriginBadge origin={item.origin} />
          </CommitmentLine>
          {!isSettled(item) && (
            <Button
              variant="secondary"
              size="xs"
              onClick={() => {
                // Noted before the request is answered. With the state overlaid as 'done',
                // isSettled becomes true, which strikes the text through and takes the button
                // away.
                setDone([...done, item.id])
                return changeUndoably(
                  MemoryApi.updateItem({ id: item.id, patch: { status: 'completed' } }),
                  t('memory.changed.done', { what: item.statement }),
                )
              }}
            >
              <Check size={13} aria-hidden />
              {t('memory.commitment.markDone')}
            </Button>
          )}
        </li>
      ))}
    </ul>
  )
}

/** Who promised it to whom: its own words often name neither. */
function promiseText(item: MemoryItem, t: Translate): string {
  // The user is addressed as "you" whatever name is stored; anyone else without a name becomes an
  // empty string, which the choice of phrase below relies on.
  const called = (id: string | null, name: string | null) =>
    id === SELF_ID ? t('memory.commitment.you') : (name ?? '')
  // A promise without an owner is taken as the subject's own. With no owner, subject Ann and the
  // user as counterparty, the phrase is promisedTo with Ann as owner and the word for "you" as
  // name; without a counterparty it is the shorter one.
  const owner = called(item.ownerId ?? item.subjectId, item.ownerName ?? item.subjectName)
  const name = called(item.counterpartyId, item.counterpartyName)
  return t(name ? 'memory.commitment.promisedTo' : 'memory.commitment.promised', { owner, name })
}
