/*
 * Builds a choice from native radio inputs, so the browser supplies the arrow keys, and moving
 * with them already calls `onChange`.
 */
import { useId } from 'react'
import styles from './SegmentedControl.module.css'

interface SegmentedControlProps<Value extends string> {
  label: string
  options: ReadonlyArray<readonly [value: Value, label: string]>
  value: Value
  onChange: (value: Value) => void
}

/** One of a few short choices, all in sight. */
export function SegmentedControl<Value extends string>({
  label,
  options,
  value,
  onChange,
}: SegmentedControlProps<Value>) {
  // Unique to each instance; with a shared name, two controls on a page would act as one radio
  // group.
  const name = useId()
  return (
    <fieldset className={styles.control} aria-label={label}>
      {options.map(([option, text]) => (
        <label key={option} className={styles.option}>
          <input type="radio" name={name} checked={option === value} onChange={() => onChange(option)} />
          {text}
        </label>
      ))}
    </fieldset>
  )
}
