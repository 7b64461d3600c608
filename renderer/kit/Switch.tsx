/*
 * A button with the switch role, for a value that is on or off. It keeps no state: a click only
 * calls `onChange`, and the look changes once the caller passes a new `checked`.
 */
import type { ComponentProps, MouseEvent } from 'react'
import { classNames } from './class-names.ts'
import styles from './Switch.module.css'

interface SwitchProps extends Omit<ComponentProps<'button'>, 'onChange' | 'type' | 'role'> {
  checked: boolean
  /** Called with the click; the caller passes the new value back. */
  onChange: (event: MouseEvent<HTMLButtonElement>) => void
}

export function Switch({ checked, onChange, className, ...rest }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      className={classNames(styles.track, className)}
      onClick={onChange}
      {...rest}
    />
  )
}
