import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import styles from './Chip.module.css'
import { classNames } from './class-names.ts'

interface Look {
  tone?: 'accent' | 'warn'
  icon?: LucideIcon
}

/** A small round button that names something: a person, a project, a choice. */
export function Chip({ tone, icon: Icon, className, children, ...rest }: Look & ComponentProps<'button'>) {
  return (
    <button type="button" data-tone={tone} className={classNames(styles.chip, className)} {...rest}>
      {Icon && <Icon size={13} aria-hidden />}
      {children && <span dir="auto">{children}</span>}
    </button>
  )
}

/** A word or two about the thing beside it; it does nothing. */
export function Tag({ tone, icon: Icon, className, children, ...rest }: Look & ComponentProps<'span'>) {
  return (
    <span data-tone={tone} className={classNames(styles.tag, className)} {...rest}>
      {Icon && <Icon size={11} aria-hidden />}
      <span dir="auto">{children}</span>
    </span>
  )
}
