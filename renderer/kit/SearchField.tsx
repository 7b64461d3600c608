import { Search } from 'lucide-react'
import { classNames } from './class-names.ts'
import { inputClass } from './fields.ts'
import styles from './SearchField.module.css'

interface SearchFieldProps {
  /** Stands in the empty field, and names it. */
  label: string
  placeholder?: string
  value: string
  onChange: (value: string) => void
  className?: string
}

export function SearchField({ label, placeholder = label, value, onChange, className }: SearchFieldProps) {
  return (
    <div className={classNames(styles.search, className)}>
      <Search size={16} strokeWidth={1.75} aria-hidden />
      <input
        type="search"
        className={inputClass}
        placeholder={placeholder}
        aria-label={label}
        value={value}
        onChange={event => onChange(event.target.value)}
      />
    </div>
  )
}
