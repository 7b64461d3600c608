import { Popover as Radix } from 'radix-ui'
import type { ComponentProps, ReactElement } from 'react'
import { isComposing } from './behaviour/composing.ts'
import { classNames } from './class-names.ts'
import styles from './floating.module.css'

interface PopoverProps extends ComponentProps<typeof Radix.Content> {
  /** Names it for assistive technology. */
  label: string
  /** The button that opens it. Without one, give `anchor` and `open`. */
  trigger?: ReactElement
  anchor?: Element
  open?: boolean
  onOpenChange?: (open: boolean) => void
}

/** A small panel beside its button; Escape or a click elsewhere closes it. */
export function Popover({ label, trigger, anchor, open, onOpenChange, className, ...content }: PopoverProps) {
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      {trigger && <Radix.Trigger asChild>{trigger}</Radix.Trigger>}
      {anchor && <Radix.Anchor virtualRef={{ current: anchor }} />}
      <Radix.Portal>
        <Radix.Content
          aria-label={label}
          align="start"
          sideOffset={6}
          collisionPadding={8}
          className={classNames(styles.panel, className)}
          onEscapeKeyDown={event => {
            if (isComposing(event)) event.preventDefault()
          }}
          {...content}
        />
      </Radix.Portal>
    </Radix.Root>
  )
}
