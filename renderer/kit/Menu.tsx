/*
 * Wraps the Radix dropdown menu in the kit's look. A caller puts items, labels and separators as
 * children into a menu, which hangs either from a trigger button or from a point in the window.
 * The second kind reuses the first with an invisible trigger, so both share placement, keyboard
 * handling and dismissal.
 */
import { Check, type LucideIcon } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import type { ReactElement, ReactNode } from 'react'
import { classNames } from './class-names.ts'
import styles from './floating.module.css'
import layout from './layout.module.css'

interface MenuProps {
  /** The button that opens it. */
  trigger: ReactElement
  align?: 'start' | 'center' | 'end'
  side?: 'top' | 'bottom'
  className?: string
  /**
   * Left out, Radix keeps the open state itself. Given, the menu follows it, and the caller has to
   * update it in `onOpenChange`.
   */
  open?: boolean
  onOpenChange?: (open: boolean) => void
  children: ReactNode
}

export function Menu({ trigger, align = 'start', side, className, open, onOpenChange, children }: MenuProps) {
  return (
    <DropdownMenu.Root modal={false} open={open} onOpenChange={onOpenChange}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          className={classNames(styles.list, className)}
        >
          {children}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}

/** A context menu for something that is no element, such as a shape on a canvas. `at` is in window pixels. */
export function MenuAt({
  at,
  onClose,
  children,
}: {
  at: { x: number; y: number }
  onClose: () => void
  children: ReactNode
}) {
  // The empty fixed span gives Radix something to measure the position from. `open` stays true
  // here, so the menu goes away only when the caller stops rendering it in answer to `onClose`.
  return (
    <Menu open onOpenChange={onClose} trigger={<span style={{ position: 'fixed', left: at.x, top: at.y }} />}>
      {children}
    </Menu>
  )
}

interface MenuItemProps {
  icon?: LucideIcon
  /** Given, it makes the item one of a choice. */
  checked?: boolean
  danger?: boolean
  disabled?: boolean
  title?: string
  /** `event.preventDefault()` keeps the menu open. */
  onSelect: (event: Event) => void
  children: ReactNode
}

/**
 * `checked` has three cases: undefined leaves a plain menu item, false makes an unchecked radio
 * item without a mark, true adds the check mark.
 */
export function MenuItem({ icon: Icon, checked, danger, children, ...rest }: MenuItemProps) {
  return (
    <DropdownMenu.Item
      {...rest}
      {...(checked !== undefined && { role: 'menuitemradio', 'aria-checked': checked })}
      className={classNames(styles.item, danger && layout.danger)}
    >
      {Icon && <Icon size={15} strokeWidth={1.75} aria-hidden />}
      {children}
      {checked && <Check size={15} aria-hidden className={styles.check} />}
    </DropdownMenu.Item>
  )
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return <DropdownMenu.Label className={styles.label}>{children}</DropdownMenu.Label>
}

export function MenuSeparator() {
  return <DropdownMenu.Separator className={styles.separator} />
}
