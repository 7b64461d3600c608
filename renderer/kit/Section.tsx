import type { ReactNode } from 'react'
import layout from './layout.module.css'
import styles from './Section.module.css'

/** One subject of the page: its heading, and a card with a line between its rows. */
export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={title}>
      <h2>{title}</h2>
      <div className={styles.card}>{children}</div>
    </section>
  )
}

interface SettingsRowProps {
  title?: ReactNode
  description?: ReactNode
  children?: ReactNode
}

/** A control at the right of what it does. */
export function SettingsRow({ title, description, children }: SettingsRowProps) {
  return (
    <div className={styles.row}>
      <Explanation title={title} description={description} />
      {children && <div className={styles.control}>{children}</div>}
    </div>
  )
}

/** For a control that needs the card's whole width. */
export function SettingsBlock({ title, description, children }: SettingsRowProps) {
  return (
    <div className={styles.block}>
      {(title || description) && <Explanation title={title} description={description} />}
      {children}
    </div>
  )
}

function Explanation({ title, description }: Omit<SettingsRowProps, 'children'>) {
  return (
    <div className={styles.text}>
      {title && <p className={layout.strong}>{title}</p>}
      {description && <div className={styles.description}>{description}</div>}
    </div>
  )
}
