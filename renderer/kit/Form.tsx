import type { ComponentProps } from 'react'
import { isComposing } from './behaviour/composing.ts'

interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit' | 'onKeyDown'> {
  onSubmit: () => unknown
  /** Escape. */
  onCancel?: () => void
}

/** A form that stays on the page. The browser already ignores the Enter that ends a composition. */
export function Form({ onSubmit, onCancel, ...rest }: FormProps) {
  return (
    <form
      {...rest}
      onSubmit={event => {
        event.preventDefault()
        onSubmit()
      }}
      onKeyDown={event => {
        if (event.key === 'Escape' && !isComposing(event)) onCancel?.()
      }}
    />
  )
}
