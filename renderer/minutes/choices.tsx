/*
 * The language and format controls shared by the single export and the bulk export. They keep no
 * choice themselves except in useMinutesLanguage, whose state belongs to the component that calls
 * it: a language picked in one export doesn't carry over to the other.
 */
import { FileCode, FileSpreadsheet, FileText, FileType } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { type MinutesFormat, type MinutesLanguage, minutesFormats } from '../../common/minutes.ts'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import styles from './minutes.module.css'

/**
 * Must have an icon for each entry of minutesFormats, since FormatChoice renders whatever it finds
 * here. The texts for its name and hint are looked up by the same key.
 */
const ICONS = { pdf: FileText, docx: FileType, xlsx: FileSpreadsheet, md: FileCode }

/** That of the interface, until the user picks one. */
export function useMinutesLanguage(): [MinutesLanguage, (lang: MinutesLanguage) => void] {
  const { lang } = useLanguage()
  const [picked, pick] = useState<MinutesLanguage>()
  // Nothing is copied from the interface language, so the choice follows a change of it until the
  // user has picked.
  return [picked ?? lang, pick]
}

/**
 * The label is plain text and not tied to the control, so controls inside need an accessible name
 * of their own.
 */
export function Field({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className={styles.field}>
      <p className={styles.hint}>{label}</p>
      {children}
    </div>
  )
}

export function LanguageChoice({
  value,
  onChange,
}: {
  value: MinutesLanguage
  onChange: (lang: MinutesLanguage) => void
}) {
  // Used twice, as visible text and as the control's own name.
  const label = useTranslate()('minutes.language')
  // Each language is written in itself and not translated, so its readers find it under either
  // interface language.
  return (
    <Field label={label}>
      <SegmentedControl
        label={label}
        options={[
          ['ja', '日本語'],
          ['en', 'English'],
        ]}
        value={value}
        onChange={onChange}
      />
    </Field>
  )
}

/** Without a value, each format is a plain button. */
export function FormatChoice({
  value,
  onPick,
}: {
  value?: MinutesFormat
  onPick: (format: MinutesFormat) => void
}) {
  const t = useTranslate()
  // Without a value, aria-pressed is undefined and React omits the attribute. With "pdf" as the
  // value, that button gets true and the others false, which makes them toggles.
  return (
    <Field label={t('minutes.format')}>
      {minutesFormats.map(format => {
        // Capitalised because JSX would take a lower-case name for an HTML element.
        const Icon = ICONS[format]
        return (
          <button
            key={format}
            type="button"
            className={styles.format}
            aria-pressed={value && value === format}
            onClick={() => onPick(format)}
          >
            <Icon size={16} strokeWidth={1.75} aria-hidden />
            {t(`minutes.${format}`)}
            <span className={styles.hint}>{t(`minutes.${format}Hint`)}</span>
          </button>
        )
      })}
    </Field>
  )
}
