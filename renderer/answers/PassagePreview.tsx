import { X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { citationTarget } from '../../common/answers/citations.ts'
import { formatClock } from '../../common/clock.ts'
import { Button } from '../kit/Button.tsx'
import { type AppView, useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import styles from './PassagePreview.module.css'
import { dotted, type PassagePreviewItem } from './passage-preview.ts'

interface PassagePreviewProps {
  source: PassagePreviewItem
  onClose: () => void
  /** Off in a live meeting, which the user must not be led away from. */
  allowOpen?: boolean
  origin?: AppView
}

/** One cited passage, in the corner of the window. */
export function PassagePreview({ source, onClose, allowOpen = false, origin = 'home' }: PassagePreviewProps) {
  const t = useTranslate()
  const date = formatShortDate(source.meetingDate, useLanguage().lang)
  const card = useRef<HTMLDivElement>(null)

  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && onClose(), { signal })
    document.addEventListener(
      'mousedown',
      ({ target }) => card.current?.contains(target as Node) || onClose(),
      {
        signal,
      },
    )
    return () => listening.abort()
  }, [onClose])

  function open() {
    onClose()
    useMeetingStore.getState().openReviewAt(citationTarget(source), origin)
  }

  return createPortal(
    <div
      ref={card}
      role="dialog"
      aria-label={t('memory.live.preview', { title: source.meetingTitle, date })}
      className={styles.preview}
    >
      <header>
        <div>
          <p className={styles.title}>
            <span>{source.key}</span> {source.meetingTitle}
          </p>
          <p className={styles.place}>{dotted(date, formatClock(source.startSec), source.speaker)}</p>
        </div>
        <Button
          type="button"
          variant="ghost"
          size="iconSm"
          aria-label={t('memory.common.close')}
          onClick={onClose}
        >
          <X size={16} aria-hidden />
        </Button>
      </header>
      <p className={styles.passage}>{source.text}</p>
      {allowOpen && (
        <Button type="button" variant="secondary" size="sm" className={styles.open} onClick={open}>
          {t('memory.common.open')}
        </Button>
      )}
    </div>,
    document.body,
  )
}
