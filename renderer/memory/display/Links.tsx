/*
 * Links, buttons and a date formatter shared by the memory screens. An evidence link turns a quote
 * into a place in a meeting and opens the review there; the undo button sends its token through
 * `changeMemory`, which reports a failure and reloads the data. Both render nothing without
 * something to act on.
 */
import { ArrowLeft, Undo2 } from 'lucide-react'
import type { ComponentProps } from 'react'
import { citationTargetOrNull } from '../../../common/answers/citations.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { Button } from '../../kit/Button.tsx'
import { classNames } from '../../kit/class-names.ts'
import { linkClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatShortDate } from '../../texts/short-date.ts'
import { MemoryApi } from '../client/api.ts'
import { changeMemory } from '../client/query.ts'

export function TextLink({ className, ...rest }: ComponentProps<'button'>) {
  // `className` is taken out of the props so that it adds to the link's class; the other props are
  // spread last and can override `type` and `dir`.
  return <button type="button" dir="auto" className={classNames(linkClass, className)} {...rest} />
}

export function BackButton({ onClick }: { onClick: () => void }) {
  return (
    <Button data-back variant="ghost" size="sm" className={layout.back} onClick={onClick}>
      <ArrowLeft size={15} aria-hidden />
      {useTranslate()('common.back')}
    </Button>
  )
}

export function useShortDate(): (date: string | null | undefined) => string {
  const { lang } = useLanguage()
  // Being a plain function, this can be called in loops and conditions, where a hook can't.
  return date => formatShortDate(date ?? '', lang)
}

/** Opens the meeting at the quoted line. */
export function EvidenceLink({ evidence }: { evidence: EvidenceRef | undefined }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  const target = citationTargetOrNull(evidence)
  // Has to come after the hooks, which React needs in the same order at each render.
  if (!target) return null
  return (
    <TextLink title={evidence?.quote} onClick={() => useMeetingStore.getState().openReviewAt(target)}>
      {t('memory.common.fromMeeting', { date: shortDate(evidence?.meetingDate) })}
    </TextLink>
  )
}

export function UndoButton({ undoToken }: { undoToken: string | null }) {
  const t = useTranslate()
  if (!undoToken) return null
  // Uses `changeMemory` and not `changeUndoably`, so undoing doesn't offer another undo.
  return (
    <div className={layout.actions}>
      <IconButton
        icon={Undo2}
        label={t('memory.common.undo')}
        onClick={() => changeMemory(MemoryApi.undo({ undoToken }))}
      />
    </div>
  )
}
