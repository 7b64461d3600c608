/*
 * Draws a select over the languages of transcription, sorted for the interface language, and hands
 * the chosen code to its caller, which holds the value.
 */
import { classNames } from '../class-names.ts'
import { selectClass } from '../fields.ts'
import { useLanguageOptions } from './language-names.ts'

interface LanguageSelectProps {
  value: string
  onChange: (code: string) => void
  /** Names the first entry, which stands for no choice; without it there is none. */
  autoLabel?: string
  /**
   * Serves as the tooltip and also as the accessible name, so a caller that leaves it out must
   * label the select by other means.
   */
  title?: string
  testId?: string
  className?: string
}

export function LanguageSelect({
  value,
  onChange,
  autoLabel,
  title,
  testId,
  className,
}: LanguageSelectProps) {
  const options = useLanguageOptions()
  return (
    <select
      className={classNames(selectClass, className)}
      value={value}
      title={title}
      aria-label={title}
      data-testid={testId}
      onChange={event => onChange(event.target.value)}
    >
      {autoLabel !== undefined && <option value="">{autoLabel}</option>}
      {options.map(({ code, label }) => (
        <option key={code} value={code}>
          {label}
        </option>
      ))}
    </select>
  )
}
