import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'

interface ResearchTask {
  id: string
  status: string
}

const runningStatuses = ['queued', 'planning', 'searching', 'reading', 'writing']

/** The background searches of this account and how many of them are still at work. */
export function useResearchTasks(): { tasks: ResearchTask[]; running: number } {
  const [tasks, setTasks] = useState<ResearchTask[]>([])
  useEffect(() => {
    const research = bridge()?.research
    const load = () =>
      research
        ?.list(null)
        .then(result => setTasks(result.success && Array.isArray(result.data) ? result.data : []))
        .catch(() => {})
    void load()
    return research?.onUpdate(() => void load())
  }, [])
  return { tasks, running: tasks.filter(task => runningStatuses.includes(task.status)).length }
}
