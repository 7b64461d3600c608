import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { isGenericSpeakerLabel } from '../../common/speaker-labels.ts'
import { useAnchoredPosition } from '../kit/anchored-position.ts'
import { classNames } from '../kit/class-names.ts'
import { isComposing } from '../kit/composing.ts'
import { inputClass } from '../kit/fields.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './SpeakerNameInput.module.css'
import { shownName, storedName } from './shown-name.ts'
import { matchPeople, type PersonSuggestion } from './speaker-directory.ts'

/** Leaving the field saves a moment later, so that a press on a suggestion comes first. */
const SAVE_AFTER_BLUR_MS = 120
const LIST_WIDTH = 176

interface SpeakerNameInputProps {
  initialValue: string
  people: readonly PersonSuggestion[]
  placeholder?: string
  className?: string
  onSave: (name: string) => void
  onCancel: () => void
  onPlaySample?: () => void
}

/** The field in which a speaker gets a name; it takes the focus and suggests known people. */
export function SpeakerNameInput({
  initialValue,
  people,
  placeholder,
  className,
  onSave,
  onCancel,
  onPlaySample,
}: SpeakerNameInputProps) {
  const t = useTranslate()
  const listId = useId()
  const [text, setText] = useState(isGenericSpeakerLabel(initialValue) ? '' : shownName(initialValue, t))
  const [open, setOpen] = useState(true)
  const [highlight, setHighlight] = useState(-1)
  const [input, setInput] = useState<HTMLInputElement | null>(null)
  /** Saves what was typed when the user leaves the field, until that is done or they come back. */
  const leave = useRef<() => void>(undefined)
  // the press that leaves it may lead to another page at once
  useEffect(() => () => leave.current?.(), [])
  useEffect(() => {
    input?.focus()
    input?.select()
  }, [input])

  const suggestions = matchPeople(
    people.map(person => ({ ...person, name: shownName(person.name, t) })),
    text,
  )
  const position = useAnchoredPosition(input, open && suggestions.length > 0, {
    matchWidth: true,
    width: LIST_WIDTH,
  })

  const save = (name: string) => {
    leave.current = undefined
    const trimmed = name.trim()
    if (trimmed) onSave(storedName(trimmed, t))
    else onCancel()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposing(event)) return
    if (event.key === 'ArrowDown') {
      setOpen(true)
      setHighlight(Math.min(highlight + 1, suggestions.length - 1))
    } else if (event.key === 'ArrowUp') setHighlight(Math.max(highlight - 1, -1))
    else if (event.key === 'Enter') save((open && suggestions[highlight]?.name) || text)
    else if (event.key === 'Escape') {
      leave.current = undefined
      onCancel()
    } else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <span className={classNames(styles.field, className)}>
      {onPlaySample && (
        <button
          type="button"
          className={styles.play}
          title={t('review.playVoiceSample')}
          aria-label={t('review.playVoiceSample')}
          onMouseDown={event => event.preventDefault()}
          onClick={onPlaySample}
        >
          ▶
        </button>
      )}
      <input
        ref={setInput}
        className={inputClass}
        role="combobox"
        aria-autocomplete="list"
        aria-expanded={position !== null}
        aria-controls={listId}
        aria-activedescendant={position && highlight >= 0 ? `${listId}-${highlight}` : undefined}
        aria-label={placeholder}
        placeholder={placeholder}
        autoComplete="off"
        spellCheck={false}
        value={text}
        onChange={event => {
          setText(event.target.value)
          setOpen(true)
          setHighlight(-1)
        }}
        onFocus={() => {
          leave.current = undefined
          setOpen(true)
        }}
        onBlur={event => {
          // the user looked into another window, and comes back to a half-typed name
          if (document.activeElement === event.target) return
          leave.current = () => save(text)
          setTimeout(() => leave.current?.(), SAVE_AFTER_BLUR_MS)
        }}
        onKeyDown={onKeyDown}
      />
      {position && (
        <div
          id={listId}
          // above everything, dialogs too, and still a part of whatever holds the field
          popover="manual"
          ref={list => list?.showPopover()}
          role="listbox"
          aria-label={placeholder}
          className={styles.list}
          style={{ ...position, maxHeight: `min(14rem, calc(100vh - ${position.top + 12}px))` }}
        >
          {suggestions.map(({ name, aliases }, i) => (
            <div
              key={name}
              id={`${listId}-${i}`}
              role="option"
              tabIndex={-1}
              aria-selected={i === highlight}
              className={styles.option}
              // a list that opens under a resting mouse must not choose for who types
              onMouseMove={({ movementX, movementY }) => {
                if (movementX || movementY) setHighlight(i)
              }}
              onMouseDown={event => {
                event.preventDefault()
                save(name)
              }}
            >
              {name}
              {aliases[0] && <span className={styles.alias}> ({aliases[0]})</span>}
            </div>
          ))}
        </div>
      )}
    </span>
  )
}
