/*
 * Puts a search icon beside a text field of type search. The text is held by the caller, which
 * gets each change as a plain string.
 */
import { Search } from 'lucide-react'
import { classNames } from './class-names.ts'
import styles from './SearchField.module.css'
import { TextField } from './TextField.tsx'

interface SearchFieldProps {
  /** Stands in the empty field, and names it. */
  label: string
  placeholder?: string
  value: string
  onChange: (value: string) => void
  className?: string
}

/**
 * An undefined `placeholder` passes through, and `TextField` then falls back to the label.
 */
export function SearchField({ label, placeholder, value, onChange, className }: SearchFieldProps) {
  return (
    <div className={classNames(styles.search, className)}>
      <Search size={16} strokeWidth={1.75} aria-hidden />
      <TextField type="search" label={label} placeholder={placeholder} value={value} onChange={onChange} />
    </div>
  )
}
