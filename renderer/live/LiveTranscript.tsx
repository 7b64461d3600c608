import { ArrowDown } from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useRef, useState } from 'react'
import type { Utterance } from '../../common/meeting.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import { type LineCorrection, LineEditor } from '../speakers/LineEditor.tsx'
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
  const toEnd = useFollowEnd(scroller, content)
  useCitedLine(content)

  /** The line as it was when the user began to correct it. */
  const [edited, setEdited] = useState<Utterance | null>(null)
  const returnTo = useRef<string | null>(null)
  const edit = useCallback((id: string) => {
    const { utterances, setAutoScroll } = useMeetingStore.getState()
    setAutoScroll(false)
    setEdited(utterances.find(line => line.is_final && line.id === id) ?? null)
  }, [])
  const endEdit = () => {
    const hadKeyboard = content.current?.contains(document.activeElement)
    returnTo.current = hadKeyboard && edited ? edited.id : null
    setEdited(null)
  }
  useEffect(() => {
    if (edited || !returnTo.current) return
    lineElement(content.current, returnTo.current)?.focus({ preventScroll: true })
    returnTo.current = null
  }, [edited])

  const before = useRef<Passage[]>([])
  const passages = updatePassages(before.current, utterances, edited?.id ?? null)
  before.current = passages
  const waiting = useWaitingPassages(passages.length)

  return (
    <div className={styles.transcript}>
      <section
        ref={scroller}
        className={styles.scroller}
        aria-label={t('meeting.transcript')}
        onKeyDown={moveBetweenLines}
      >
        <div ref={content} className={styles.content}>
          {passages.map((passage, i) => {
            const isEdited = passage.paragraphs.some(({ lines }) => lines[0]?.id === edited?.id)
            return (
              <TranscriptPassage
                key={passage.key}
                passage={passage}
                isDrawn={i >= waiting}
                showTranslation={showTranslation}
                onEditLine={edit}
                editedId={isEdited && edited ? edited.id : null}
                editor={isEdited && edited ? <LiveLineEditor line={edited} onEnd={endEdit} /> : null}
                isNewest={i === passages.length - 1}
              />
            )
          })}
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

function LiveLineEditor({ line, onEnd }: { line: Utterance; onEnd: () => void }) {
  const speakers = useMeetingStore(store => store.speakers)
  return (
    <LineEditor
      text={line.text}
      speakerId={line.speaker_id}
      speakers={speakers}
      onCancel={onEnd}
      onSave={correction => {
        correctLine(line, correction)
        onEnd()
      }}
    />
  )
}

/** The copy that survives a crash gets the correction, too. */
function correctLine({ id, text: shown }: Utterance, { text, speakerId }: LineCorrection): void {
  const { editLiveLine, meetingId } = useMeetingStore.getState()
  // the recogniser may have improved a text that the user left alone
  const corrected = editLiveLine(id, {
    ...(text === shown ? {} : { text }),
    ...(speakerId === undefined ? {} : { speakerId }),
  })
  if (corrected && meetingId) bridge()?.files.appendPartialUtterance(meetingId, corrected)
}

/**
 * How many of the first passages are not drawn yet. Who comes back to a long meeting sees its end at once; the rest
 * follows whenever the page has time.
 */
function useWaitingPassages(count: number): number {
  const [waiting, setWaiting] = useState(Math.max(0, count - DRAWN_AT_ONCE))
  useEffect(() => {
    if (waiting === 0) return
    const request = requestIdleCallback(() => setWaiting(Math.max(0, waiting - 2)))
    return () => cancelIdleCallback(request)
  }, [waiting])
  return waiting
}

/** Scrolls to the line that an answer rests on, and marks it for a moment. */
function useCitedLine(content: React.RefObject<HTMLElement | null>): void {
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
