/*
 * Lists the suggestions for a note as chips, each with a button to accept it and one to dismiss
 * it. The component holds no state of its own: a click passes the chip and a boolean to the
 * parent, which also says through `busy` which chip is being decided and supplies the next list.
 */
import { Check, X } from 'lucide-react'
import type { NoteSuggestionChip } from '../../common/memory/notes.ts'
import { IconButton } from '../kit/IconButton.tsx'
import { MemorySection } from '../memory/display/Sections.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './NotesView.module.css'

/**
 * Completes the text key for a chip's kind: `person` gives `notesFeature.suggest.kindPerson`. A
 * new kind needs an entry here, or its key would end in `undefined`.
 */
const KIND_LABELS = {
  title: 'kindTitle',
  tag: 'kindTag',
  project: 'kindProject',
  person: 'kindPerson',
  meeting: 'kindMeeting',
  task: 'kindTask',
} as const

interface NoteSuggestionChipsProps {
  chips: NoteSuggestionChip[]
  /** The id of the chip that is being decided. */
  busy: string | null
  /**
   * `accept` is true for the check and false for the cross. While `busy` holds a chip's id, both
   * of its buttons are disabled and the other chips stay usable.
   */
  onDecide(chip: NoteSuggestionChip, accept: boolean): void
}

export function NoteSuggestionChips({ chips, busy, onDecide }: NoteSuggestionChipsProps) {
  const t = useTranslate()
  if (chips.length === 0) return null
  return (
    <MemorySection title={t('notesFeature.suggest.title')} help={t('notesFeature.suggest.hint')}>
      <ul className={styles.chips}>
        {chips.map(chip => {
          const label = chip.kind === 'tag' ? `#${chip.label}` : chip.label
          return (
            <li key={chip.id}>
              <small>{t(`notesFeature.suggest.${KIND_LABELS[chip.kind]}`)}</small>
              <span dir="auto">{label}</span>
              {(['accept', 'dismiss'] as const).map(choice => (
                <IconButton
                  key={choice}
                  icon={choice === 'accept' ? Check : X}
                  label={t(`notesFeature.suggest.${choice}Label`, { label })}
                  title={t(`notesFeature.suggest.${choice}`)}
                  disabled={busy === chip.id}
                  onClick={() => onDecide(chip, choice === 'accept')}
                />
              ))}
            </li>
          )
        })}
      </ul>
    </MemorySection>
  )
}
