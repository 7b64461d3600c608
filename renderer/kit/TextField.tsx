import type { ComponentProps } from 'react'
import { classNames } from './class-names.ts'
import { inputClass } from './fields.ts'

interface TextFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  /** Stands in the field while it is empty, unless there is a `placeholder`. */
  label: string
  onChange: (text: string) => void
}

export function TextField({ label, className, onChange, ...rest }: TextFieldProps) {
  return (
    <input
      placeholder={label}
      {...rest}
      className={classNames(inputClass, className)}
      aria-label={label}
      onChange={event => onChange(event.target.value)}
    />
  )
}
