import { useMemo } from 'react'
import type { ResearchTask } from '../../common/memory/research.ts'
import { isTaskActive, sortResearchTasks } from './client/research-status.ts'
import { useMemoryStore } from './memory-store.ts'

/** The research tasks of this account, and how many of them are active. */
export function useResearchTasks(): { tasks: ResearchTask[]; running: number } {
  const byId = useMemoryStore(store => store.tasks)
  return useMemo(() => {
    const tasks = sortResearchTasks(Object.values(byId))
    return { tasks, running: tasks.filter(isTaskActive).length }
  }, [byId])
}

export function useMeetingResearch(meetingId: string | null | undefined): ResearchTask[] {
  const { tasks } = useResearchTasks()
  return useMemo(
    () => (meetingId ? tasks.filter(task => task.originMeetingId === meetingId) : []),
    [tasks, meetingId],
  )
}

/** The id of the research task that a chat request became; null when none is reported in time. */
export function waitForDispatch(requestId: string, timeoutMs = 1500): Promise<string | null> {
  const known = useMemoryStore.getState().dispatches[requestId]
  if (known) return Promise.resolve(known)
  return new Promise(resolve => {
    const finish = (taskId: string | null) => {
      clearTimeout(timer)
      unsubscribe()
      resolve(taskId)
    }
    const timer = setTimeout(() => finish(null), timeoutMs)
    const unsubscribe = useMemoryStore.subscribe(({ dispatches }) => {
      if (dispatches[requestId]) finish(dispatches[requestId])
    })
  })
}
