/*
 * Holds the moving parts of a research card: a progress bar with its cancel button, and a clock
 * that redraws the elapsed time.
 */
import { useEffect, useState } from 'react'
import type { ResearchTask } from '../../common/memory/research.ts'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { ProgressBar } from '../kit/ProgressBar.tsx'
import { isTaskActive } from '../memory/client/research-status.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useTranslate } from '../texts/language.tsx'

/** The bar of a running task, and the button that cancels it. */
export function ResearchProgress({ taskId, percent }: { taskId: string; percent: number | null }) {
  const t = useTranslate()
  return (
    <div className={layout.fields}>
      {percent !== null && <ProgressBar percent={percent} label={t('memory.research.badge')} />}
      <Button
        variant="ghost"
        size="xs"
        className={layout.end}
        onClick={() => void useMemoryStore.getState().cancelResearch(taskId)}
      >
        {t('memory.research.cancel')}
      </Button>
    </div>
  )
}

/** Counts up while the task runs. */
export function Elapsed({
  task,
  format,
}: {
  task: ResearchTask
  format: (task: ResearchTask, now: number) => string
}) {
  // Passed as a function, so React calls it once for the initial value.
  const [now, setNow] = useState(Date.now)
  const active = isTaskActive(task)
  // The timer exists only while the task is active and ticks once a second. When the task ends,
  // the cleanup stops it and now keeps its last value, so format has to take the final duration
  // from the task.
  useEffect(() => {
    if (!active) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [active])
  return format(task, now)
}
