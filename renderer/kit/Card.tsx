/*
 * A div with the card's look; `interactive` and `active` only add classes, so a click handler or a
 * role comes in through the other props.
 */
import type { ComponentProps } from 'react'
import styles from './Card.module.css'
import { classNames } from './class-names.ts'

interface CardProps extends ComponentProps<'div'> {
  interactive?: boolean
  active?: boolean
}

export function Card({ interactive, active, className, ...rest }: CardProps) {
  return (
    <div
      className={classNames(
        styles.card,
        interactive && styles.interactive,
        active && styles.active,
        className,
      )}
      {...rest}
    />
  )
}
