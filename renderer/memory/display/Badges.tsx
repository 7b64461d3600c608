/*
 * Small labels for the memory screens: one tells apart what the user stated, what was imported and
 * what came from the AI, and two mark research, as a tag and as a status line. They keep no state
 * and take their words from the translator.
 */
import { Import, Sparkles, Telescope, UserCheck } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { MemoryOrigin } from '../../../common/memory/records.ts'
import { Tag } from '../../kit/Chip.tsx'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'

/** Where a memory comes from. */
export function OriginBadge({ origin }: { origin: MemoryOrigin }) {
  const t = useTranslate()
  if (origin === 'user_stated')
    return (
      <Tag tone="accent" icon={UserCheck}>
        {t('memory.common.youSaid')}
      </Tag>
    )
  if (origin === 'imported') return <Tag icon={Import}>{t('memory.common.imported')}</Tag>
  // Every origin not handled above gets this label.
  return <Tag icon={Sparkles}>{t('memory.common.fromAi')}</Tag>
}

export function ResearchBadge() {
  return (
    <Tag tone="accent" icon={Telescope}>
      {useTranslate()('memory.research.badge')}
    </Tag>
  )
}

/** Says that the next question searches all past meetings. */
export function ResearchNoteLine(props: ComponentProps<'p'>) {
  // The props are spread last, so a `className` or `role` from the caller replaces the one set
  // here instead of joining it.
  return (
    <p role="status" className={classNames(layout.status, layout.accent)} {...props}>
      <Telescope size={13} aria-hidden />
      {useTranslate()('memory.research.onNote')}
    </p>
  )
}
