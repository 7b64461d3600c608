/*
 * Lets the user tick several languages in a searchable list and shows the picked ones as chips.
 * The parent owns the selection: chips and checkboxes both go through `toggle`, which hands a new
 * array to `onChange`. The search narrows the list but not the chips, so a language that is
 * filtered out can still be removed.
 */
import { X } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { Button } from '../Button.tsx'
import layout from '../layout.module.css'
import { SearchField } from '../SearchField.tsx'
import styles from './LanguageMultiPicker.module.css'
import { type LanguageOption, languageOptions } from './language-names.ts'

interface LanguageMultiPickerProps {
  /** Codes in the order in which they were picked. */
  value: readonly string[]
  onChange: (codes: string[]) => void
  maxListHeight?: string
}

export function LanguageMultiPicker({ value, onChange, maxListHeight = '14rem' }: LanguageMultiPickerProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [search, setSearch] = useState('')
  // The code of the checkbox focused last. It outlives blur, so Tab comes back to the same row;
  // while the search hides that row, the first one found is the stop.
  const [focused, setFocused] = useState('')
  const languages = useMemo(() => languageOptions(lang), [lang])
  const found = useMemo(() => matchingLanguages(languages, search), [languages, search])
  /** The list is one stop of the Tab key; inside it the arrows lead on. */
  const tabStop = found.some(({ code }) => code === focused) ? focused : found[0]?.code
  // A new code goes to the end, which keeps the order of picking: with 'de' and 'en' picked,
  // toggling 'de' off and on gives 'en', 'de'.
  const toggle = (code: string) =>
    onChange(value.includes(code) ? value.filter(each => each !== code) : [...value, code])

  return (
    <div className={styles.picker}>
      {value.length > 0 && (
        <div className={layout.chips}>
          {value.map(code => (
            <Button
              key={code}
              type="button"
              variant="secondary"
              size="xs"
              className={styles.chip}
              onClick={() => toggle(code)}
            >
              {languages.find(each => each.code === code)?.label ?? code}
              <X size={12} aria-hidden />
            </Button>
          ))}
        </div>
      )}
      <SearchField label={t('settings.languageSearch')} value={search} onChange={setSearch} />
      <fieldset
        className={styles.list}
        style={{ maxHeight: maxListHeight }}
        aria-label={t('settings.mainLanguages')}
        onKeyDown={event => {
          // Undefined for other keys, which then keep their usual effect, such as Space ticking
          // the box.
          const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
          if (!step) return
          // Else the arrow would scroll the list as well.
          event.preventDefault()
          const boxes = [...event.currentTarget.querySelectorAll('input')]
          // No wrapping: up from the first row looks up index -1 and down from the last one goes
          // past the end, so both find nothing and the focus stays.
          boxes[boxes.indexOf(event.target as HTMLInputElement) + step]?.focus()
        }}
      >
        {found.map(({ code, label, native }) => (
          <label key={code} className={styles.row}>
            <input
              type="checkbox"
              tabIndex={code === tabStop ? 0 : -1}
              checked={value.includes(code)}
              onFocus={() => setFocused(code)}
              onChange={() => toggle(code)}
            />
            {label}
            <span className={styles.native} lang={code}>
              {native}
            </span>
          </label>
        ))}
        {found.length === 0 && <p className={styles.none}>{t('settings.languageNoMatch')}</p>}
      </fieldset>
    </div>
  )
}

/** By any of the language's names, or its exact code. */
export function matchingLanguages(languages: LanguageOption[], search: string): LanguageOption[] {
  // Spaces around the search and its case don't count; a blank search returns the list itself, not
  // a copy.
  const wanted = search.trim().toLowerCase()
  if (!wanted) return languages
  // Names match in part, codes only as a whole: 'e' finds names with an e in them, but not the
  // code 'en' by itself.
  return languages.filter(
    ({ code, label, native, englishLabel }) =>
      code === wanted || [englishLabel, label, native].some(name => name.toLowerCase().includes(wanted)),
  )
}
