/*
 * Lists the saved conversations in a popover, where a row opens its conversation or deletes it.
 * The open state is the id of the conversation the menu was opened over, not a boolean, so a
 * change of `shownId` is enough to close it.
 */
import { History, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Popover } from '../../kit/Popover.tsx'
import { useTranslate } from '../../texts/language.tsx'
import styles from './chat.module.css'
import { useConversationList } from './history.ts'

/** The title that the history gives a conversation without a question. */
const UNTITLED = 'New chat'

interface HistoryMenuProps {
  shownId: string
  onOpen: (id: string) => void
  onDelete: (id: string) => void
}

export function HistoryMenu({ shownId, onOpen, onDelete }: HistoryMenuProps) {
  const t = useTranslate()
  const conversations = useConversationList()
  // another conversation on screen closes it
  const [openOver, setOpenOver] = useState<string | null>(null)
  // Set while rendering, so React renders again before it draws the outdated menu. Opened over
  // "a", it closes once `shownId` is "b"; it also closes when the last conversation is deleted, as
  // the trigger is disabled then.
  if (openOver && (openOver !== shownId || conversations.length === 0)) setOpenOver(null)
  return (
    <Popover
      label={t('vault.history')}
      align="end"
      collisionPadding={12}
      className={styles.history}
      open={openOver !== null}
      onOpenChange={open => setOpenOver(open ? shownId : null)}
      trigger={
        <Button variant="ghost" size="sm" title={t('vault.history')} disabled={conversations.length === 0}>
          <History size={15} strokeWidth={1.75} aria-hidden />
          <span>{t('vault.history')}</span>
        </Button>
      }
    >
      <ul>
        {conversations.map(({ id, title }) => (
          <li key={id} aria-current={id === shownId}>
            <button
              type="button"
              onClick={() => {
                // Closed here too, because the row of the conversation already shown leaves
                // `shownId` unchanged.
                setOpenOver(null)
                onOpen(id)
              }}
            >
              {title === UNTITLED ? t('vault.newChat') : title}
            </button>
            <IconButton icon={Trash2} label={t('vault.deleteChat')} onClick={() => onDelete(id)} />
          </li>
        ))}
      </ul>
    </Popover>
  )
}
