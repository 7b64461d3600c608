import type { LucideIcon } from 'lucide-react'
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
