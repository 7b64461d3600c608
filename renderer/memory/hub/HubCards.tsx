/*
 * Renders up to three cards from one memory hub: what awaits confirmation, commitments, and recent
 * project changes. HubCards turns each list into row nodes and passes them with a total to
 * HubCard, which decides whether the card appears, how many rows it shows and whether a link to
 * the whole is offered. Rows of the first two cards open a page when clicked, while rows of the
 * third offer an undo.
 */
import type { ReactNode } from 'react'
import type { MemoryItem } from '../../../common/memory/records.ts'
import type { MemoryHub } from '../../../common/memory/views.ts'
import layout from '../../kit/layout.module.css'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { openEntity } from '../../store/navigation.ts'
import { useTranslate } from '../../texts/language.tsx'
import { TextLink, UndoButton } from '../display/Links.tsx'
import { MemorySection } from '../display/Sections.tsx'
import { CommitmentLine } from '../lists/CommitmentLine.tsx'
import { changeText, counterpartText } from './hub-texts.ts'
import styles from './MemoryHubStrip.module.css'

/**
 * Used both for cutting the rows and for offering the link: with a total of 3 the card is complete
 * and has no link, with 4 the link appears if the card was given a handler.
 */
const ROWS = 3

export function HubCards({
  hub: { awaitingConfirmation, commitments, recentProjectChanges },
}: {
  hub: MemoryHub
}) {
  const t = useTranslate()
  const openContacts = () => useMeetingStore.getState().setCurrentView('vault-browser')
  // A row without a page to open, whose id is null or empty, leads to the contacts view instead,
  // so a click is never without effect.
  const open = (id: string | null) => (id ? openEntity(id) : openContacts())
  return (
    <div className={styles.cards}>
      <HubCard
        title={t('memory.hub.waiting')}
        total={awaitingConfirmation.total}
        onSeeAll={openContacts}
        rows={awaitingConfirmation.top.map(({ id, title, entityId }) => (
          <button
            key={id}
            type="button"
            className={`${layout.opener} ${styles.row}`}
            onClick={() => open(entityId)}
          >
            <span className={layout.twoLines}>{title}</span>
            <span className={styles.review}>{t('memory.hub.review')}</span>
          </button>
        ))}
      />
      <HubCard
        title={t('memory.hub.commitments')}
        total={commitments.total}
        rows={commitments.top.map(item => (
          <HubCommitmentRow key={item.id} item={item} onOpen={() => open(item.pageId)} />
        ))}
      />
      <HubCard
        title={t('memory.hub.changed')}
        total={recentProjectChanges.length}
        rows={recentProjectChanges.map(change => (
          <div key={change.id} className={`${layout.row} ${styles.change}`}>
            <span className={layout.twoLines}>{changeText(change, t)}</span>
            <UndoButton undoToken={change.undoToken} />
          </div>
        ))}
      />
    </div>
  )
}

function HubCard({
  title,
  total,
  rows,
  onSeeAll,
}: {
  title: string
  total: number
  rows: ReactNode[]
  onSeeAll?: () => void
}) {
  const t = useTranslate()
  // An empty card vanishes with its heading. This tests the total, not the rows, since the caller
  // may pass just the top few of a longer list. It must stay below the hook, which has to run on
  // every render.
  if (total === 0) return null
  return (
    <MemorySection
      className={styles.card}
      title={
        <>
          {title} <span className={styles.total}>{total}</span>
        </>
      }
      action={
        onSeeAll &&
        total > ROWS && (
          <TextLink className={layout.date} onClick={onSeeAll}>
            {t('memory.hub.seeAll', { n: total })}
          </TextLink>
        )
      }
    >
      {rows.slice(0, ROWS)}
    </MemorySection>
  )
}

function HubCommitmentRow({ item, onOpen }: { item: MemoryItem; onOpen: () => void }) {
  const t = useTranslate()
  // Null when the commitment is not plainly between the user and its subject; the line then goes
  // without this extra text.
  const counterpart = counterpartText(item)
  return (
    <button type="button" className={`${layout.opener} ${styles.row}`} onClick={onOpen}>
      <CommitmentLine brief text={item.statement} commitment={item}>
        {counterpart && <span className={layout.oneLine}>{t(counterpart, { name: item.subjectName })}</span>}
      </CommitmentLine>
    </button>
  )
}
