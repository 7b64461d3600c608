/*
 * Wraps the native select, checkbox and radio inputs for company forms, with helpers for their
 * options and chosen ids. The controls are driven by their callers: a change is reported through
 * onChange or onToggle, and the new value comes back as a prop. Two of them are made for long
 * lists, Select by filling in late and Checklist by drawing through a virtual list.
 */
import { type ComponentProps, type ReactNode, useState } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { selectClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { VirtualList } from '../../kit/VirtualList.tsx'
import styles from './Fields.module.css'

export type Option<Value extends string = string> = readonly [value: Value, label: string]

export const optionsOf = <Value extends string>(values: readonly Value[], label: (value: Value) => string) =>
  values.map((value): Option<Value> => [value, label(value)])

interface SelectProps<Value extends string> {
  label: string
  /**
   * Where `any` is given, Value should include the empty string, since choosing that option
   * reports it.
   */
  value: Value
  /**
   * NoInfer keeps the options from widening Value, so an option that `value` could never hold is a
   * type error.
   */
  options: ReadonlyArray<Option<NoInfer<Value>>>
  /** The label of a first option with the empty value. */
  any?: string
  disabled?: boolean
  onChange: (value: Value) => void
}

/** A longer list is filled in when the select gets the focus: thousands of options would delay the whole page. */
const MAX_EAGER_OPTIONS = 200

export function Select<Value extends string>({
  label,
  value,
  options,
  any,
  disabled,
  onChange,
}: SelectProps<Value>) {
  const [wasFocused, setWasFocused] = useState(false)
  // With 5000 options and the value "b", only "b" is rendered at first, enough to show its label.
  // The first focus adds the rest, and they stay. Exactly 200 options are rendered at once.
  const rendered =
    wasFocused || options.length <= MAX_EAGER_OPTIONS
      ? options
      : options.filter(([option]) => option === value)
  return (
    <select
      aria-label={label}
      className={classNames(selectClass, styles.select)}
      value={value}
      disabled={disabled}
      onFocus={() => setWasFocused(true)}
      onChange={event => onChange(event.target.value as Value)}
    >
      {any && <option value="">{any}</option>}
      {rendered.map(([option, text]) => (
        <option key={option} value={option}>
          {text}
        </option>
      ))}
    </select>
  )
}

/**
 * The label encloses the input, so a click on the text works too. Pass type "radio" with a shared
 * name for a choice of one.
 */
export function Check({ children, type = 'checkbox', ...input }: ComponentProps<'input'>) {
  return (
    <label className={styles.check}>
      <input type={type} {...input} />
      <span>{children}</span>
    </label>
  )
}

interface ChecklistProps {
  options: readonly Option[]
  checked: readonly string[]
  isDisabled?: (value: string) => boolean
  /**
   * Gets only the value, not whether it is now checked; the caller works out the new list, for
   * instance with `toggled`.
   */
  onToggle: (value: string) => void
}

/** For choosing among the people of a company, who may be thousands. */
export function Checklist({ options, checked, isDisabled, onToggle }: ChecklistProps) {
  return (
    <div className={styles.checklist}>
      <VirtualList items={options} itemKey={([value]) => value} height={24}>
        {([value, label]) => (
          <Check
            checked={checked.includes(value)}
            disabled={isDisabled?.(value)}
            onChange={() => onToggle(value)}
          >
            {label}
          </Check>
        )}
      </VirtualList>
    </div>
  )
}

/** A caption above its value or control; nothing when that is empty. */
export function LabelledField({ label, children }: { label: string; children: ReactNode }) {
  // Zero counts as empty here, so a count that should show as 0 must be passed as a string.
  if (!children) return null
  return (
    <div className={layout.lines}>
      <span className={layout.small}>{label}</span>
      <div className={layout.wrap} style={{ overflowWrap: 'anywhere' }}>
        {children}
      </div>
    </div>
  )
}

/**
 * Returns a new array and leaves the given one alone: "a" on ["a", "b"] gives ["b"], "c" gives
 * ["a", "b", "c"].
 */
export const toggled = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter(each => each !== id) : [...ids, id]
