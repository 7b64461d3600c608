import { ArrowDown } from 'lucide-react'
import {
  type KeyboardEvent,
  type RefObject,
  startTransition,
  useCallback,
  useEffect,
  useRef,
  useState,
} from 'react'
import { formatElapsed } from '../../common/clock.ts'
import type { Utterance } from '../../common/meeting.ts'
import { speakerLabels } from '../../common/speakers/speaker-labels.ts'
import { Button } from '../kit/Button.tsx'
import { usePrefersReducedMotion } from '../kit/behaviour/reduced-motion.ts'
import { useCopiedLines } from '../kit/copied-lines.ts'
import { VirtualList } from '../kit/VirtualList.tsx'
import { shownName } from '../speakers/shown-name.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { type FollowedEnd, useFollowEnd, wayToScroll } from './follow-end.ts'
import styles from './LiveTranscript.module.css'
import { type Passage, updatePassages } from './passages.ts'
import { TranscriptPassage } from './TranscriptPassage.tsx'

/** So much of the end is always there: for who comes back, for the Tab key and for the way to the latest. */
const LAST_PASSAGES = 4
const USUAL_PARAGRAPH_HEIGHT = 56
const CITED_MS = 1800
const CITATION_DONE_MS = 1900

/** What is being said, with the speakers' names. The user names speakers and corrects lines in it. */
export function LiveTranscript({ showTranslation = false }: { showTranslation?: boolean }) {
  const t = useTranslate()
  const utterances = useMeetingStore(store => store.utterances)
  const givenNames = useMeetingStore(store => store.givenNames)
  const isFollowing = useMeetingStore(store => store.isAutoScrollEnabled)
  const scroller = useRef<HTMLElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const end = useFollowEnd(scroller, content)
  const { edited, edit, endEdit } = useEditedLine(content, end)

  const before = useRef<Passage[]>([])
  const passages = updatePassages(
    before.current,
    utterances,
    edited?.id ?? null,
    line => !line.is_final && givenNames.some(({ at }) => at >= line.start),
  )
  before.current = passages
  const citedId = useCitedLine(scroller)
  const paragraphs = () => passages.flatMap(passage => passage.paragraphs)
  useCopiedLines(content, {
    drawn: '[data-paragraph]',
    placeOf: ({ dataset }) => paragraphs().findIndex(({ key }) => key === dataset.paragraph),
    lines: () => {
      const labelOf = speakerLabels(useMeetingStore.getState().speakers)
      return paragraphs().map(({ lines: [first, ...others] }) => ({
        time: formatElapsed(first!.start),
        speaker: shownName(labelOf(first!.speaker_id)),
        text: [first!, ...others]
          .map(({ text, translation }) => (showTranslation && translation) || text)
          .join(' '),
        gapBefore: first!.gapBefore,
      }))
    },
  })

  return (
    <div className={styles.transcript}>
      <section
        ref={scroller}
        className={styles.scroller}
        aria-label={t('meeting.transcript')}
        onKeyDown={moveBetweenLines}
      >
        <div ref={content} className={styles.content}>
          <VirtualList
            items={passages}
            itemKey={passage => passage.key}
            height={passage => passage.paragraphs.length * USUAL_PARAGRAPH_HEIGHT}
            overscan={1}
            keepMounted={(passage, i) =>
              i >= passages.length - LAST_PASSAGES ||
              holdsLine(passage, citedId) ||
              holdsLine(passage, edited?.id ?? null)
            }
          >
            {(passage, i) => (
              <TranscriptPassage
                passage={passage}
                isNewest={i === passages.length - 1}
                showTranslation={showTranslation}
                edited={passage.paragraphs.some(({ lines }) => lines[0]?.id === edited?.id) ? edited : null}
                onEdit={edit}
                onEditEnd={endEdit}
              />
            )}
          </VirtualList>
        </div>
        {passages.length === 0 && <p className={styles.listening}>{t('meeting.listening')}</p>}
      </section>
      {!isFollowing && !edited && passages.length > 0 && (
        <Button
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
      returnTo.current = content.current?.contains(document.activeElement) ? id : null
      const close = () => setEdited(now => (now?.id === id ? null : now))
      // who ends it by a key types on
      if (document.activeElement?.matches('textarea, select')) close()
      // the lines beside it are drawn anew: a click on one of them comes first, and may open the next editor
      else startTransition(close)
    },
    [content],
  )
  const isEditing = edited !== null
  useEffect(() => {
    if (isEditing) return release
    if (returnTo.current && document.activeElement === document.body)
      lineElement(content.current, returnTo.current)?.focus({ preventScroll: true })
  }, [isEditing, content, release])
  return { edited, edit, endEdit }
}

/** Scrolls to the line that an answer rests on, and marks it for a moment. Returns its id meanwhile. */
function useCitedLine(scroller: RefObject<HTMLElement | null>): string | null {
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
  return id
}

function lineElement(content: HTMLElement | null, id: string): HTMLElement | null {
  return content?.querySelector<HTMLElement>(`[data-line="${CSS.escape(id)}"]`) ?? null
}

function holdsLine({ paragraphs }: Passage, id: string | null): boolean {
  return id !== null && paragraphs.some(({ lines }) => lines.some(line => line.id === id))
}

/** Up and Down lead from name to line to name; the Tab key would need thousands of presses. */
function moveBetweenLines(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
  const from = event.target as HTMLElement
  const stops = step ? [...event.currentTarget.querySelectorAll<HTMLElement>('[data-line], button')] : []
  const at = stops.indexOf(from)
  if (at < 0) return
  event.preventDefault()
  const { top, bottom } = from.getBoundingClientRect()
  // its neighbours may not be drawn: who has scrolled away comes back first
  if (bottom < 0 || top > innerHeight) from.scrollIntoView({ block: 'center' })
  else stops[at + step]?.focus()
}
