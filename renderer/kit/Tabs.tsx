/*
 * Draws a row of tabs over Radix, with the selected value held by the caller. There is one panel
 * at most, and it always carries the selected value, so the caller swaps `children` when the
 * selection changes. Without `children` only the row of tabs is drawn.
 */
import type { LucideIcon } from 'lucide-react'
import { Tabs as Radix } from 'radix-ui'
import type { ReactNode } from 'react'
import { classNames } from './class-names.ts'
import layout from './layout.module.css'
import styles from './Tabs.module.css'

interface Tab<Value extends string> {
  value: Value
  label: ReactNode
  icon?: LucideIcon
  /**
   * Shown whenever it is defined, so 0 appears as well.
   */
  count?: number
  /** Tours find the tab by this name. */
  elementName?: string
}

interface TabsProps<Value extends string> {
  label: string
  tabs: ReadonlyArray<Tab<Value>>
  value: Value
  onChange: (value: Value) => void
  className?: string
  listClassName?: string
  panelClassName?: string
  /** The content of the selected tab. */
  children?: ReactNode
}

export function Tabs<Value extends string>(props: TabsProps<Value>) {
  const { label, tabs, value, onChange, className, listClassName, panelClassName, children } = props
  // Radix reports a plain string; the cast holds because the triggers below take their values from
  // `tabs`.
  return (
    <Radix.Root value={value} onValueChange={next => onChange(next as Value)} className={className}>
      <Radix.List aria-label={label} className={classNames(styles.list, listClassName)}>
        {tabs.map(({ value, label, icon: Icon, count, elementName }) => (
          <Radix.Trigger key={value} value={value} className={styles.tab} data-testid={elementName}>
            {Icon && <Icon size={16} strokeWidth={1.75} aria-hidden />}
            {label}
            {count !== undefined && <span className={layout.small}>{count}</span>}
          </Radix.Trigger>
        ))}
      </Radix.List>
      {children !== undefined && (
        <Radix.Content value={value} tabIndex={-1} className={classNames(styles.panel, panelClassName)}>
          {children}
        </Radix.Content>
      )}
    </Radix.Root>
  )
}
