/*
 * Offers to start a research task and hands the started task to the parent. The chip is disabled
 * while the start is pending, and without a resulting task onStarted is not called.
 */
import { Telescope } from 'lucide-react'
import type { ResearchStartRequest, ResearchTask } from '../../common/memory/research.ts'
import { useBusy } from '../kit/busy.ts'
import { Chip } from '../kit/Chip.tsx'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useTranslate } from '../texts/language.tsx'

interface ResearchOfferChipProps {
  /**
   * Called at the moment of the click, so the request reflects the parent's state then and not at
   * render time.
   */
  getRequest: () => ResearchStartRequest
  onStarted: (task: ResearchTask) => void
}

/** Under an answer whose question deserves a search of all meetings. */
export function ResearchOfferChip({ getRequest, onStarted }: ResearchOfferChipProps) {
  const t = useTranslate()
  const [starting, run] = useBusy()
  async function start() {
    const task = await run(useMemoryStore.getState().startResearch(getRequest()))
    // an update may have overtaken the response
    if (task) onStarted(useMemoryStore.getState().tasks[task.id] ?? task)
  }
  return (
    <Chip
      icon={Telescope}
      tone="accent"
      title={t('memory.research.offerHint')}
      disabled={starting}
      onClick={start}
    >
      {t('memory.research.offer')}
    </Chip>
  )
}
