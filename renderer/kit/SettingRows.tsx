/*
 * Settings rows with a switch or a select as their control. The row's title is also the control's
 * accessible name, and the value stays with the caller.
 */
import type { ReactNode } from 'react'
import { selectClass } from './fields.ts'
import { SettingsRow } from './Section.tsx'
import { Switch } from './Switch.tsx'

/** A setting that is on or off, or one of several choices. */
interface RowProps<Value> {
  title: string
  description?: ReactNode
  value: Value
  disabled?: boolean
  onChange: (value: Value) => void
}

export function SwitchRow({ value, disabled, onChange, ...texts }: RowProps<boolean>) {
  return (
    <SettingsRow {...texts}>
      <Switch
        aria-label={texts.title}
        checked={value}
        disabled={disabled}
        onChange={() => onChange(!value)}
      />
    </SettingsRow>
  )
}

/**
 * The DOM holds only strings, so the chosen index is used to get the original value back: with
 * choices 15 and 30, picking the second reports the number 30, not "30". Choices must therefore
 * differ as strings, which also serve as keys.
 */
export function SelectRow<Value>({
  value,
  choices,
  disabled,
  onChange,
  ...texts
}: RowProps<Value> & { choices: Array<readonly [Value, label: string]> }) {
  return (
    <SettingsRow {...texts}>
      <select
        className={selectClass}
        aria-label={texts.title}
        value={String(value)}
        disabled={disabled}
        onChange={({ target }) => onChange(choices[target.selectedIndex]![0])}
      >
        {choices.map(([choice, label]) => (
          <option key={String(choice)} value={String(choice)}>
            {label}
          </option>
        ))}
      </select>
    </SettingsRow>
  )
}
