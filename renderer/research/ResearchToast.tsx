/*
 * Shows a short notice for the task named by finishedToastId in the memory store, and removes it
 * after a delay or when its button is used. The button leads to the chat the task came from, or
 * else to the task in the drawer.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import { useEffect } from 'react'
import { Button } from '../kit/Button.tsx'
import { researchOriginOf } from '../memory/client/research-origins.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { openResearchOrigin } from './open-origin.ts'
import styles from './ResearchToast.module.css'

const SHOWN_MS = 8000

/** Announces a task that ended out of sight. */
export function ResearchToast() {
  const t = useTranslate()
  // Yields undefined when no id is set or its task is gone, and nothing is shown then.
  const task = useMemoryStore(({ tasks, finishedToastId }) =>
    finishedToastId ? tasks[finishedToastId] : undefined,
  )
  const { dismissToast, openDrawer } = useMemoryStore.getState()
  const taskId = task?.id
  // Depends on the id and not on the task object, so an update to the same task does not restart
  // the 8 seconds.
  useEffect(() => {
    if (!taskId) return
    const timer = setTimeout(dismissToast, SHOWN_MS)
    return () => clearTimeout(timer)
  }, [taskId, dismissToast])
  if (!task) return null

  const done = task.status === 'done'
  const Icon = done ? CircleCheck : TriangleAlert
  const origin = researchOriginOf(task)
  const open = () => {
    dismissToast()
    if (origin) openResearchOrigin(origin)
    else openDrawer(task.id)
  }
  return (
    <div role="status" className={styles.toast} data-done={done}>
      <Icon size={16} aria-hidden />
      <p>
        {t(done ? 'memory.research.toastDone' : 'memory.research.toastFailed', {
          title: task.title || task.question,
        })}
      </p>
      <Button variant="secondary" size="sm" onClick={open}>
        {t(origin ? 'memory.research.openChat' : 'memory.research.view')}
      </Button>
    </div>
  )
}
