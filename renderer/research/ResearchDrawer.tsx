/*
 * Lists the research tasks in a drawer and brings the focused one into view. The memory store
 * holds which task is focused and whether the drawer is open; opening it for a task sets off both
 * the expanded card and the scrolling here. The list is loaded again on mount and whenever
 * changeTick moves.
 */
import { X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { isComposing } from '../kit/behaviour/composing.ts'
import { usePrefersReducedMotion } from '../kit/behaviour/reduced-motion.ts'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'
import { Tag } from '../kit/Chip.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { MutedNote } from '../memory/display/Sections.tsx'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useResearchTasks } from '../memory/research-tasks.ts'
import { useTranslate } from '../texts/language.tsx'
import { ResearchCard } from './ResearchCard.tsx'
import styles from './ResearchDrawer.module.css'

/** The background searches, over the edge of whatever view shows. */
export function ResearchDrawer() {
  const t = useTranslate()
  const { tasks, running } = useResearchTasks()
  const focusedTaskId = useMemoryStore(store => store.focusedTaskId)
  const closeDrawer = useMemoryStore(store => store.closeDrawer)
  // Attached only to the focused task's list item, so it is null when that task is not in the list
  // and the scrolling below does nothing.
  const focused = useRef<HTMLLIElement>(null)
  const still = usePrefersReducedMotion()

  // no update is pushed for a task that was redacted, or that another device changed
  const changeTick = useMemoryStore(store => store.changeTick)
  // changeTick serves purely as a trigger and is not read inside. void makes the effect return
  // undefined, as React would otherwise take the promise for a cleanup function.
  useEffect(() => void useMemoryStore.getState().loadResearch(), [changeTick])
  useWindowEvent('keydown', event => {
    // An Escape that something else has already handled, or that ends an input method composition,
    // must not close the drawer as well.
    if (event.key === 'Escape' && !event.defaultPrevented && !isComposing(event)) closeDrawer()
  })
  // Waits for the next frame so that the card is laid out before it is measured. If the focus
  // changes sooner, the cleanup cancels the outdated scroll. 'nearest' leaves the list where it is
  // when the item is already fully visible.
  useEffect(() => {
    const frame = requestAnimationFrame(() =>
      focused.current?.scrollIntoView({ block: 'nearest', behavior: still ? 'instant' : 'smooth' }),
    )
    return () => cancelAnimationFrame(frame)
  }, [focusedTaskId, still])

  return (
    <div role="dialog" className={styles.drawer} aria-label={t('memory.research.title')}>
      <header>
        <h2>{t('memory.research.title')}</h2>
        {running > 0 && <Tag tone="accent">{t('memory.nav.researchRunning', { n: running })}</Tag>}
        <IconButton autoFocus icon={X} label={t('memory.research.close')} onClick={closeDrawer} />
      </header>
      <div className={styles.body}>
        {tasks.length === 0 && <MutedNote>{t('memory.research.empty')}</MutedNote>}
        <ul className={layout.list}>
          {tasks.map(task => (
            <li key={task.id} ref={task.id === focusedTaskId ? focused : undefined}>
              <ResearchCard task={task} defaultOpen={task.id === focusedTaskId} />
            </li>
          ))}
        </ul>
      </div>
    </div>
  )
}
