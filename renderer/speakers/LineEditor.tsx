import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import type { MeetingSpeaker } from '../../common/meeting.ts'
import { Button } from '../kit/Button.tsx'
import { scrollIntoView } from '../kit/behaviour/active-option.ts'
import { afterPress } from '../kit/behaviour/after-press.ts'
import { isComposing } from '../kit/behaviour/composing.ts'
import { inputClass, selectClass } from '../kit/fields.ts'
import layout from '../kit/layout.module.css'
import { useTranslate } from '../texts/language.tsx'
import styles from './LineEditor.module.css'
import { shownName } from './shown-name.ts'

const CHARACTERS_A_ROW = 80
/** So long a half-typed correction waits for whoever looks into another window. */
const AWAY_MS = 60_000

export interface LineCorrection {
  text: string
  /** Absent when the line stays with its speaker. */
  speakerId?: number | 'new'
}

interface LineEditorProps {
  text: string
  speakerId: number
  speakers: readonly MeetingSpeaker[]
  /** A correction that could not be saved: it stands here again, and takes nobody's focus. */
  refused?: LineCorrection | null
  onSave: (correction: LineCorrection) => void
  onCancel: () => void
}

/** Corrects what one transcript line says and who said it. Leaving it saves. */
export function LineEditor({ text, speakerId, speakers, refused, onSave, onCancel }: LineEditorProps) {
  const t = useTranslate()
  const id = useId()
  const area = useRef<HTMLTextAreaElement>(null)
  const choice = useRef<HTMLSelectElement>(null)
  const ended = useRef(false)
  const [pressed] = useState(() => pressedPlace(text))
  useEffect(() => {
    if (refused) return
    area.current?.focus()
    area.current?.setSelectionRange(pressed.caret, pressed.caret)
    // a double or triple click goes on, wherever it lands: the line may have moved
    const listening = new AbortController()
    const onPress = (event: MouseEvent) => {
      if (event.detail < 2) return listening.abort()
      event.preventDefault()
      event.stopPropagation()
      // who types at once does so before the button is up
      if (event.type === 'click') return
      const [start, end] = event.detail > 2 ? [0, text.length] : wordAt(text, pressed, event.clientX)
      area.current?.setSelectionRange(start, end)
    }
    for (const type of ['mousedown', 'click'] as const)
      window.addEventListener(type, onPress, { capture: true, signal: listening.signal })
    return () => listening.abort()
  }, [text, pressed, refused])

  const end = (how: () => void) => {
    if (ended.current) return
    ended.current = true
    how()
  }
  const cancel = () => end(onCancel)
  const save = () =>
    end(() => {
      const chosen = choice.current?.value ?? String(speakerId)
      const correction: LineCorrection = { text: area.current?.value ?? text }
      if (chosen !== String(speakerId)) correction.speakerId = chosen === 'new' ? chosen : Number(chosen)
      onSave(correction)
    })
  const isChanged = () => area.current?.value !== text || choice.current?.value !== String(speakerId)
  const away = useRef<ReturnType<typeof setTimeout>>(undefined)
  // a page that goes away takes no correction with it
  const latestSave = useRef(save)
  latestSave.current = save
  useLayoutEffect(() => {
    const saveLatest = () => latestSave.current()
    // all that a page hears of the program's end
    document.addEventListener('visibilitychange', saveLatest)
    return () => {
      document.removeEventListener('visibilitychange', saveLatest)
      saveLatest()
    }
  }, [])
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (isComposing(event)) return
    const saves = event.key === 'Enter' && !event.shiftKey && event.target === area.current
    if (!saves && event.key !== 'Escape') return
    event.preventDefault()
    if (saves) save()
    else cancel()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the fields in it
    <div
      // with its buttons, which the focus alone doesn't reach
      ref={scrollIntoView}
      className={styles.editor}
      onMouseDown={event => {
        // a press beside the fields leaves the keyboard with them
        if (!(event.target as Element).closest('textarea, select, button')) event.preventDefault()
      }}
      onKeyDown={onKeyDown}
      onFocus={() => clearTimeout(away.current)}
      onBlur={event => {
        if (event.currentTarget.contains(event.relatedTarget)) return
        // the user looked into another window, and comes back to a half-typed correction. One without a change closes,
        // or a running transcript would stand still
        if (document.activeElement === event.target && isChanged()) away.current = setTimeout(save, AWAY_MS)
        else afterPress(save)
      }}
    >
      <textarea
        ref={area}
        dir="auto"
        className={`${inputClass} ${styles.text}`}
        aria-label={t('meeting.transcript')}
        rows={Math.max(1, Math.ceil((refused?.text ?? text).length / CHARACTERS_A_ROW))}
        defaultValue={refused?.text ?? text}
      />
      <div className={styles.bar}>
        <label htmlFor={id}>{t('meeting.lineSpeaker')}</label>
        <select
          ref={choice}
          id={id}
          className={`${selectClass} ${styles.speaker}`}
          defaultValue={refused?.speakerId ?? speakerId}
        >
          {speakers.map(speaker => (
            <option key={speaker.id} value={speaker.id}>
              {shownName(speaker.label)}
            </option>
          ))}
          <option value="new">{t('meeting.newSpeaker')}</option>
        </select>
        <span className={layout.grow} />
        <Button type="button" variant="ghost" size="sm" onClick={cancel}>
          {t('meeting.cancelLine')}
        </Button>
        <Button type="button" variant="secondary" size="sm" onClick={save}>
          {t('meeting.saveLine')}
        </Button>
      </div>
    </div>
  )
}

interface PressedPlace {
  caret: number
  /** The letter before it, as it stood in the line. */
  letter?: DOMRect
}

/** Where the line was pressed, which is still on the page while its editor is rendered first. */
function pressedPlace(text: string): PressedPlace {
  let { anchorNode, anchorOffset: caret = 0 } = getSelection() ?? {}
  // a press before the first letter may count as one behind the space that precedes the line
  const line = anchorNode?.nextSibling?.firstChild
  if (line instanceof Text && caret > 0) [anchorNode, caret] = [line, 0]
  if (!(anchorNode instanceof Text) || anchorNode.data !== text) return { caret: text.length }
  const letter = new Range()
  letter.setStart(anchorNode, Math.max(0, caret - 1))
  letter.setEnd(anchorNode, caret)
  return { caret, letter: letter.getBoundingClientRect() }
}

/** The beginning and the end of the word that was pressed: the caret alone may stand between two. */
function wordAt(text: string, { caret, letter }: PressedPlace, x: number): [number, number] {
  // what showed was a translation
  if (!letter) return [caret, caret]
  const place = x >= letter.left && x < letter.right ? caret - 1 : caret
  const words = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)
  const under = words.containing(Math.min(place, text.length - 1))!
  // typed over, a blank would join two words: the nearer one is meant
  const sides = [under.index - 1, under.index + under.segment.length]
  if (place < caret) sides.reverse()
  const beside = sides.map(side => words.containing(side)).find(each => each?.isWordLike)
  const { index, segment } = under.segment.trim() ? under : (beside ?? under)
  return [index, index + segment.length]
}
