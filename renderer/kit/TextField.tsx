import type { ComponentProps } from 'react'
import { classNames } from './class-names.ts'
import { inputClass } from './fields.ts'

interface TextFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  /** Names the field, and is its placeholder unless one is given. Not needed inside a `label` element. */
  label?: string
  onChange: (text: string) => void
}

export function TextField({ label, placeholder = label, className, onChange, ...rest }: TextFieldProps) {
  return (
    <input
      {...rest}
      placeholder={placeholder}
      className={classNames(inputClass, className)}
      aria-label={label}
      onChange={event => onChange(event.target.value)}
    />
  )
}
