/*
 * Draws a chip whose state lives in the parent: `on` sets its tone and `aria-pressed`, and a click
 * does no more than call `onToggle`.
 */
import { Telescope } from 'lucide-react'
import { Chip } from '../kit/Chip.tsx'
import { useTranslate } from '../texts/language.tsx'

/** Sends a chat's next question to research. */
export function ResearchToggle({ on, onToggle }: { on: boolean; onToggle: () => void }) {
  const t = useTranslate()
  return (
    <Chip
      icon={Telescope}
      tone={on ? 'accent' : undefined}
      aria-pressed={on}
      title={t('memory.research.toggleHint')}
      onClick={onToggle}
    >
      {t('memory.research.toggle')}
    </Chip>
  )
}
