/*
 * Building blocks of the memory screens: titled cards, a card that unfolds, labels, muted notes
 * and bullet lists. Both cards name their section by its heading through a generated id, so
 * several can stand on one page without clashing. Only the folding card has state, namely whether
 * it is open.
 */
import { type ComponentProps, type ReactNode, useId, useState } from 'react'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import styles from './display.module.css'

interface MemorySectionProps {
  title: ReactNode
  help?: ReactNode
  action?: ReactNode
  /** Says on the title's line that there is nothing here yet. */
  empty?: ReactNode
  className?: string
  children?: ReactNode
}

/** A titled card of the person, project and home screens. */
export function MemorySection({ title, help, action, empty, className, children }: MemorySectionProps) {
  // With `empty` set, that text takes the place of `help` and the card gets the brief style. The
  // action and the children are still rendered, so a caller with nothing to list should pass no
  // children.
  const id = useId()
  return (
    <section
      aria-labelledby={id}
      className={classNames(styles.section, empty ? styles.brief : undefined, className)}
    >
      <header>
        <div>
          <h2 id={id}>{title}</h2>
          {help && !empty && <MutedNote>{help}</MutedNote>}
        </div>
        {empty && <MutedNote className={layout.grow}>{empty}</MutedNote>}
        {action}
      </header>
      {children}
    </section>
  )
}

/** For what is seldom read: one line until it is opened, and nothing is loaded before. */
export function FoldedSection({ title, children }: { title: ReactNode; children: ReactNode }) {
  const id = useId()
  // Follows the details element, and the children are mounted only while it is true: closing the
  // section unmounts them and drops their state. Toggles from a details element among the children
  // are ignored by the check of the event's target.
  const [open, setOpen] = useState(false)
  return (
    <section aria-labelledby={id} className={classNames(styles.section, styles.brief)}>
      <details onToggle={event => event.target === event.currentTarget && setOpen(event.currentTarget.open)}>
        <summary>
          <h2 id={id}>{title}</h2>
        </summary>
        {open && <div className={styles.unfolded}>{children}</div>}
      </details>
    </section>
  )
}

export function SectionLabel({ children }: { children: ReactNode }) {
  return <h3 className={layout.label}>{children}</h3>
}

export function MutedNote({ className, ...rest }: ComponentProps<'p'>) {
  return <p className={classNames(styles.muted, className)} {...rest} />
}

export function BriefListSection({ title, items }: { title: string; items: readonly ReactNode[] }) {
  return (
    <div>
      <SectionLabel>{title}</SectionLabel>
      <Bullets items={items} />
    </div>
  )
}

export function Bullets({ items }: { items: readonly ReactNode[] }) {
  // Keyed by position, which suits plain texts; items with state of their own would swap it when
  // the order changes.
  return (
    <ul className={styles.bullets}>
      {items.map((item, i) => (
        <li key={i}>{item}</li>
      ))}
    </ul>
  )
}
