import type { ComponentProps } from 'react'
import styles from './Button.module.css'
import { classNames } from './class-names.ts'

type ButtonVariant = 'primary' | 'secondary' | 'subtle' | 'ghost' | 'danger' | 'dangerSoft' | 'accentSoft'
export type ButtonSize = 'md' | 'xs' | 'sm' | 'lg' | 'icon' | 'iconSm'

interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant
  size?: ButtonSize
}

/** Sets no type of its own: inside a form, one that must not submit says `type="button"`. */
export function Button({ variant = 'primary', size = 'md', className, ...rest }: ButtonProps) {
  return <button className={classNames(styles.button, styles[variant], styles[size], className)} {...rest} />
}
Button.displayName = 'Button'
