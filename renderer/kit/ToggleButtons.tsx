/*
 * Offers a choice as separate buttons, each reached with Tab and set off by a click, Enter or
 * Space. The caller holds the value, which marks the matching button as pressed. Pressing that
 * button again calls `onChange` again with the same value. Other fieldset props pass through, so
 * `disabled` turns off all the buttons.
 */
import type { ComponentProps, ReactNode } from 'react'
import styles from './SegmentedControl.module.css'

interface ToggleButtonsProps<Value extends string> extends Omit<ComponentProps<'fieldset'>, 'onChange'> {
  label: string
  options: ReadonlyArray<{ value: Value; label: string; icon?: ReactNode; title?: string }>
  value: Value
  onChange: (value: Value) => void
}

/** Looks like `SegmentedControl`, for choices that start work: the arrow keys must not trigger those. */
export function ToggleButtons<Value extends string>({
  label,
  options,
  value,
  onChange,
  ...rest
}: ToggleButtonsProps<Value>) {
  return (
    <fieldset className={styles.control} aria-label={label} {...rest}>
      {options.map(option => (
        <button
          key={option.value}
          type="button"
          className={styles.option}
          title={option.title}
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
        >
          {option.icon}
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
