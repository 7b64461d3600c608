import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Button } from './Button.tsx'

interface IconButtonProps extends ComponentProps<typeof Button> {
  icon: LucideIcon
  /** Its tooltip, and its name for assistive technology. */
  label: string
}

export function IconButton({ icon: Icon, label, ...rest }: IconButtonProps) {
  return (
    <Button type="button" variant="ghost" size="iconSm" aria-label={label} title={label} {...rest}>
      <Icon size={15} strokeWidth={1.75} aria-hidden />
    </Button>
  )
}
