/*
 * Shows a button for a meeting's research tasks and opens the drawer on one of them. Nothing is
 * rendered for a meeting without tasks.
 */
import { Telescope } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { isTaskActive } from '../memory/client/research-status.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useMeetingResearch } from '../memory/research-tasks.ts'
import { useTranslate } from '../texts/language.tsx'

/** Leads to the tasks that were started from a meeting. */
export function ResearchPill({
  meetingId,
  labelClassName,
}: {
  meetingId: string | null
  labelClassName?: string
}) {
  const t = useTranslate()
  const tasks = useMeetingResearch(meetingId)
  // The click focuses the first task in the order useMeetingResearch gives, even when a later one
  // is the one running.
  const [first] = tasks
  if (!first) return null
  const running = tasks.filter(isTaskActive).length
  // Two active tasks out of five give a label with n = 2 and a spinner; with none active, the
  // general label and the telescope appear.
  const label = running > 0 ? t('memory.research.runningPill', { n: running }) : t('memory.nav.research')
  return (
    <Button
      variant="accentSoft"
      size="sm"
      aria-label={label}
      title={label}
      onClick={() => useMemoryStore.getState().openDrawer(first.id)}
    >
      {running > 0 ? <Spinner size={14} /> : <Telescope size={14} aria-hidden />}
      <span className={labelClassName}>{label}</span>
    </Button>
  )
}
