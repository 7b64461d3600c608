import { ArrowDown } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import type { Utterance } from '../../common/meeting.ts'
import { Button } from '../kit/Button.tsx'
import { usePrefersReducedMotion } from '../kit/reduced-motion.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { type FollowedEnd, useFollowEnd, wayToScroll } from './follow-end.ts'
import styles from './LiveTranscript.module.css'
import { type Passage, updatePassages } from './passages.ts'
import { TranscriptPassage } from './TranscriptPassage.tsx'

const DRAWN_AT_ONCE = 8
const DRAWN_IN_A_PAUSE = 3
const CITED_MS = 1800
const CITATION_DONE_MS = 1900

/** What is being said, with the speakers' names. The user names speakers and corrects lines in it. */
export function LiveTranscript({ showTranslation = false }: { showTranslation?: boolean }) {
  const t = useTranslate()
  const utterances = useMeetingStore(store => store.utterances)
  const isFollowing = useMeetingStore(store => store.isAutoScrollEnabled)
  const scroller = useRef<HTMLElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const end = useFollowEnd(scroller, content)
  const { edited, edit, endEdit } = useEditedLine(content, end)

  const before = useRef<Passage[]>([])
  const passages = updatePassages(before.current, utterances, edited?.id ?? null)
  before.current = passages
  const waiting = useWaitingPassages(passages.length)
  useCitedLine(scroller)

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
      {!isFollowing && !edited && passages.length > 0 && (
        <Button
          type="button"
          variant="secondary"
          size="sm"
          className={styles.jump}
          onClick={() => {
            useMeetingStore.getState().setAutoScroll(true)
            end.toEnd()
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
function useEditedLine(content: RefObject<HTMLElement | null>, { hold, release }: FollowedEnd) {
  const [edited, setEdited] = useState<Utterance | null>(null)
  const returnTo = useRef<string | null>(null)
  const edit = useCallback(
    (id: string) => {
      hold()
      setEdited(useMeetingStore.getState().utterances.find(line => line.is_final && line.id === id) ?? null)
    },
    [hold],
  )
  const endEdit = useCallback(
    (id: string) => {
      // whoever left by the mouse is somewhere else already
      if (content.current?.contains(document.activeElement)) returnTo.current = id
      setEdited(null)
    },
    [content],
  )
  useEffect(() => {
    if (edited) return release
    if (returnTo.current) lineElement(content.current, returnTo.current)?.focus({ preventScroll: true })
    returnTo.current = null
  }, [edited, content, release])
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
    const request = requestIdleCallback(() => setWaiting(Math.max(0, waiting - DRAWN_IN_A_PAUSE)))
    return () => cancelIdleCallback(request)
  }, [waiting])
  return waiting
}

/** Scrolls to the line that an answer rests on, and marks it for a moment. */
function useCitedLine(scroller: RefObject<HTMLElement | null>): void {
  const id = useMeetingStore(store => store.highlightUtteranceId)
  const reducedMotion = usePrefersReducedMotion()
  useEffect(() => {
    const view = scroller.current
    if (id === null || !view) return
    const line = lineElement(view, id)
    const unmark = () => line?.removeAttribute('data-cited')
    if (line) {
      const behavior = wayToScroll(view, line.getBoundingClientRect().top, reducedMotion)
      line.setAttribute('data-cited', '')
      line.scrollIntoView({ block: 'center', behavior })
    }
    const timers = [
      setTimeout(unmark, CITED_MS),
      setTimeout(() => useMeetingStore.getState().setHighlightUtteranceId(null), CITATION_DONE_MS),
    ]
    return () => {
      unmark()
      timers.forEach(clearTimeout)
    }
  }, [id, scroller, reducedMotion])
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
