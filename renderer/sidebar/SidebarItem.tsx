/*
 * Draws one sidebar row as a button with an icon, a label and an optional badge, and keeps no
 * state: the parent says whether the row is active and what a click does.
 */
import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { classNames } from '../kit/class-names.ts'
import layout from '../kit/layout.module.css'
import styles from './Sidebar.module.css'

interface SidebarItemProps {
  icon: LucideIcon
  label: string
  active?: boolean
  /**
   * Becomes the button's data-testid; when it is left out, so is the attribute.
   */
  elementName?: string
  badge?: ReactNode
  onClick: () => void
}

export function SidebarItem({
  icon: Icon,
  label,
  active = false,
  elementName,
  badge,
  onClick,
}: SidebarItemProps) {
  return (
    <button
      type="button"
      className={classNames(styles.item, active && styles.active)}
      aria-current={active ? 'page' : undefined}
      data-testid={elementName}
      onClick={onClick}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden />
      <span className={layout.grow}>{label}</span>
      {badge}
    </button>
  )
}
