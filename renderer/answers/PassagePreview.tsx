/*
 * Shows one citation as a dialog, drawn into document.body through a portal and so outside the DOM
 * of its parent. The card shows the names from shownCitation, while opening the meeting uses the
 * citation as it was given. Whether the preview is open is up to the parent: Escape, a mouse press
 * outside the card and both buttons just call onClose.
 */
import { X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { type Citation, citationTarget } from '../../common/answers/citations.ts'
import { formatClock } from '../../common/clock.ts'
import { Button } from '../kit/Button.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import styles from './PassagePreview.module.css'
import { dotted, shownCitation } from './passage-preview.ts'

/** One cited passage, in the corner of the window. */
export function PassagePreview({ source, onClose }: { source: Citation; onClose: () => void }) {
  const t = useTranslate()
  const isLive = useMeetingStore(store => store.currentView === 'meeting')
  const { key, meetingTitle, meetingDate, startSec, speakerLabel, quote } = shownCitation(source)
  const date = formatShortDate(meetingDate, useLanguage().lang)
  // Tells inside from outside: a mouse press on the card or anything in it keeps the preview open.
  const card = useRef<HTMLDivElement>(null)

  // A parent that passes a new onClose on each render has both listeners removed and added again
  // each time.
  useEffect(() => {
    // One signal serves both listeners, so the cleanup needs no reference to either handler.
    const listening = new AbortController()
    const { signal } = listening
    // This key is the one pressed; it hides the citation's key from the outer scope.
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && onClose(), { signal })
    document.addEventListener(
      'mousedown',
      ({ target }) => card.current?.contains(target as Node) || onClose(),
      { signal },
    )
    return () => listening.abort()
  }, [onClose])

  function open() {
    onClose()
    useMeetingStore.getState().openReviewAt(citationTarget(source))
  }

  return createPortal(
    <div
      ref={card}
      role="dialog"
      aria-label={t('memory.live.preview', { title: meetingTitle, date })}
      className={styles.preview}
    >
      <header>
        <div>
          <p className={styles.title}>
            <span>{key}</span> {meetingTitle}
          </p>
          <p className={layout.small}>{dotted(date, formatClock(startSec), speakerLabel)}</p>
        </div>
        <IconButton icon={X} label={t('memory.common.close')} onClick={onClose} />
      </header>
      <p className={styles.passage}>{quote}</p>
      {/* the user must not be led away from a meeting that runs */}
      {!isLive && (
        <Button type="button" variant="secondary" size="sm" className={styles.open} onClick={open}>
          {t('memory.common.open')}
        </Button>
      )}
    </div>,
    document.body,
  )
}
