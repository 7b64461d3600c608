import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { isGenericSpeakerLabel, storedLabel } from '../../common/speakers/speaker-labels.ts'
import { afterPress } from '../kit/behaviour/after-press.ts'
import { Combobox } from '../kit/Combobox.tsx'
import { classNames } from '../kit/class-names.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './SpeakerNameInput.module.css'
import { shownName } from './shown-name.ts'
import { matchPeople, type PersonSuggestion } from './speaker-directory.ts'

interface SpeakerNameInputProps {
  initialValue: string
  people: readonly PersonSuggestion[]
  placeholder?: string
  className?: string
  onSave: (name: string) => void
  onCancel: () => void
  onPlaySample?: () => void
  /** Stands after the field. */
  children?: ReactNode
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
  children,
}: SpeakerNameInputProps) {
  const t = useTranslate()
  const [text, setText] = useState(isGenericSpeakerLabel(initialValue) ? '' : shownName(initialValue))
  const [input, setInput] = useState<HTMLInputElement | null>(null)
  /** Saves what was typed when the user leaves the field, until that is done or they come back. */
  const leave = useRef<() => void>(undefined)
  // the press that leaves it may lead to another page at once, which forgets the meeting
  useLayoutEffect(() => () => leave.current?.(), [])
  useEffect(() => {
    input?.focus()
    input?.select()
  }, [input])

  const suggestions = matchPeople(
    people.map(person => ({ ...person, name: shownName(person.name) })),
    text,
  )

  const ended = useRef(false)
  const end = (how: () => void) => {
    // it takes the focus from the field, which is no second end
    if (ended.current) return
    ended.current = true
    how()
  }
  const save = (name: string) => {
    const trimmed = name.trim()
    end(() => (trimmed ? onSave(storedLabel(trimmed)) : onCancel()))
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button before the field belongs to it
    <span
      className={classNames(styles.field, className)}
      onBlur={event => {
        // the user looked into another window, and comes back to a half-typed name
        if (document.activeElement === event.target) return
        leave.current = () => save(text)
        if (!event.currentTarget.contains(event.relatedTarget)) afterPress(() => leave.current?.())
      }}
    >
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
      <Combobox
        ref={setInput}
        label={placeholder ?? ''}
        value={text}
        onChange={setText}
        options={suggestions}
        optionKey={({ name }) => name}
        renderOption={({ name, aliases }) => (
          <span>
            {name}
            {aliases[0] && <span className={styles.alias}> ({shownName(aliases[0])})</span>}
          </span>
        )}
        onSelect={({ name }) => save(name)}
        onSubmit={save}
        onCancel={() => end(onCancel)}
        onFocus={() => {
          leave.current = undefined
        }}
      />
      {children}
    </span>
  )
}
