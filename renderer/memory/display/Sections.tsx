import { type ComponentProps, type ReactNode, useId } from 'react'
import { classNames } from '../../kit/class-names.ts'
import styles from './display.module.css'

interface MemorySectionProps {
  title: ReactNode
  help?: ReactNode
  action?: ReactNode
  className?: string
  children?: ReactNode
}

/** A titled card of the person, project and home screens. */
export function MemorySection({ title, help, action, className, children }: MemorySectionProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className={classNames(styles.section, className)}>
      <header>
        <div>
          <h2 id={id}>{title}</h2>
          {help && <MutedNote>{help}</MutedNote>}
        </div>
        {action}
      </header>
      {children}
    </section>
  )
}

export function SectionLabel({ children }: { children: ReactNode }) {
  return <h3 className={styles.label}>{children}</h3>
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
  return (
    <ul className={styles.bullets}>
      {items.map((item, i) => (
        <li key={i}>{item}</li>
      ))}
    </ul>
  )
}
