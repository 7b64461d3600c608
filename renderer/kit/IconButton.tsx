import { ArrowLeft, type LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Button } from './Button.tsx'

interface IconButtonProps extends ComponentProps<typeof Button> {
  icon: LucideIcon
  /** Its tooltip, and its name for assistive technology. */
  label: string
  iconSize?: number
}

export function IconButton({ icon: Icon, label, iconSize = 15, ...rest }: IconButtonProps) {
  return (
    <Button type="button" variant="ghost" size="iconSm" aria-label={label} title={label} {...rest}>
      <Icon size={iconSize} strokeWidth={1.75} aria-hidden />
    </Button>
  )
}

/** Leads out of a page, and so do the keys and the mouse button for it. */
export function BackIconButton(props: Omit<IconButtonProps, 'icon'>) {
  return <IconButton data-back size="icon" icon={ArrowLeft} iconSize={18} {...props} />
}
