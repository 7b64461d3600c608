import { ArrowDown } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import type { Utterance } from '../../common/meeting.ts'
import { Button } from '../kit/Button.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { useFollowEnd } from './follow-end.ts'
import styles from './LiveTranscript.module.css'
import { type Passage, updatePassages } from './passages.ts'
import { TranscriptPassage } from './TranscriptPassage.tsx'

const DRAWN_AT_ONCE = 4
const CITED_MS = 1800
const CITATION_DONE_MS = 1900

/** What is being said, with the speakers' names. The user names speakers and corrects lines in it. */
export function LiveTranscript({ showTranslation = false }: { showTranslation?: boolean }) {
  const t = useTranslate()
  const utterances = useMeetingStore(store => store.utterances)
  const isFollowing = useMeetingStore(store => store.isAutoScrollEnabled)
  const scroller = useRef<HTMLElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const { toEnd, followIfNearEnd } = useFollowEnd(scroller, content)
  const { edited, edit, endEdit } = useEditedLine(content, followIfNearEnd)

  const before = useRef<Passage[]>([])
  const passages = updatePassages(before.current, utterances, edited?.id ?? null)
  before.current = passages
  const waiting = useWaitingPassages(passages.length)
  useCitedLine(content)

  return (
    <div className={styles.transcript}>
      <section
        ref={scroller}
        className={styles.scroller}
        aria-label={t('meeting.transcript')}
        onKeyDown={moveBetweenLines}
      >
        <div ref={content} className={styles.content}>
          {passages.map((passage, i) => (
            <TranscriptPassage
              key={passage.key}
              passage={passage}
              isDrawn={i >= waiting}
              isNewest={i === passages.length - 1}
              showTranslation={showTranslation}
              edited={passage.paragraphs.some(({ lines }) => lines[0]?.id === edited?.id) ? edited : null}
              onEdit={edit}
              onEditEnd={endEdit}
            />
          ))}
        </div>
        {passages.length === 0 && <p className={styles.listening}>{t('meeting.listening')}</p>}
      </section>
      {!isFollowing && passages.length > 0 && (
        <Button
          type="button"
          variant="secondary"
          size="sm"
          className={styles.jump}
          onClick={() => {
            useMeetingStore.getState().setAutoScroll(true)
            toEnd()
          }}
        >
          <ArrowDown size={14} aria-hidden />
          {t('meeting.jumpToLatest')}
        </Button>
      )}
    </div>
  )
}

/** The line that the user corrects, as it was when they began. The text stands still meanwhile. */
function useEditedLine(content: RefObject<HTMLElement | null>, onEnded: () => void) {
  const [edited, setEdited] = useState<Utterance | null>(null)
  const ended = useRef<{ id: string; hadKeyboard: boolean } | null>(null)
  const edit = useCallback((id: string) => {
    const { utterances, setAutoScroll } = useMeetingStore.getState()
    setAutoScroll(false)
    setEdited(utterances.find(line => line.is_final && line.id === id) ?? null)
  }, [])
  const endEdit = useCallback(() => {
    const hadKeyboard = content.current?.contains(document.activeElement) ?? false
    setEdited(line => {
      ended.current = line && { id: line.id, hadKeyboard }
      return null
    })
  }, [content])
  useEffect(() => {
    if (edited || !ended.current) return
    const { id, hadKeyboard } = ended.current
    ended.current = null
    if (hadKeyboard) lineElement(content.current, id)?.focus({ preventScroll: true })
    onEnded()
  }, [edited, content, onEnded])
  return { edited, edit, endEdit }
}

/**
 * How many of the first passages are not drawn yet. Who comes back to a long meeting sees its end at once; the rest
 * follows whenever the page has time, or now when a line of it is wanted.
 */
function useWaitingPassages(count: number): number {
  const [waiting, setWaiting] = useState(Math.max(0, count - DRAWN_AT_ONCE))
  const isLineWanted = useMeetingStore(store => store.highlightUtteranceId !== null)
  if (isLineWanted && waiting > 0) setWaiting(0)
  useEffect(() => {
    if (waiting === 0) return
    const request = requestIdleCallback(() => setWaiting(Math.max(0, waiting - 2)))
    return () => cancelIdleCallback(request)
  }, [waiting])
  return waiting
}

/** Scrolls to the line that an answer rests on, and marks it for a moment. */
function useCitedLine(content: RefObject<HTMLElement | null>): void {
  const id = useMeetingStore(store => store.highlightUtteranceId)
  useEffect(() => {
    if (id === null) return
    const line = lineElement(content.current, id)
    const unmark = () => line?.removeAttribute('data-cited')
    line?.setAttribute('data-cited', '')
    line?.scrollIntoView({ block: 'center', behavior: 'smooth' })
    const timers = [
      setTimeout(unmark, CITED_MS),
      setTimeout(() => useMeetingStore.getState().setHighlightUtteranceId(null), CITATION_DONE_MS),
    ]
    return () => {
      unmark()
      timers.forEach(clearTimeout)
    }
  }, [id, content])
}

function lineElement(content: HTMLElement | null, id: string): HTMLElement | null {
  return content?.querySelector<HTMLElement>(`[data-line="${CSS.escape(id)}"]`) ?? null
}

/** Up and Down lead from name to line to name; the Tab key would need thousands of presses. */
function moveBetweenLines(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
  const stops = step && [...event.currentTarget.querySelectorAll<HTMLElement>('[data-line], button')]
  const at = stops ? stops.indexOf(event.target as HTMLElement) : -1
  if (!stops || at < 0) return
  event.preventDefault()
  stops[at + step]?.focus()
}
