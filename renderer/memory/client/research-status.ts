import type { ResearchTask } from '../../../common/memory/research.ts'

type WithStatus = { status?: string } | null | undefined

/** "interrupted" is neither active nor settled: the runner queues such a task again. */
const activeTaskStatuses: readonly string[] = ['queued', 'planning', 'searching', 'reading', 'writing']
const settledStatuses: readonly string[] = ['done', 'failed', 'cancelled', 'missing']

export function isTaskActive(task: WithStatus): boolean {
  return activeTaskStatuses.includes(task?.status ?? '')
}

/** Also for the marker of a chat message, which is "missing" once its task is gone. */
export function isTaskSettled(task: WithStatus): boolean {
  return settledStatuses.includes(task?.status ?? '')
}

/** Active tasks, then pinned ones, then the rest; each group newest first. */
export function sortResearchTasks(tasks: readonly ResearchTask[]): ResearchTask[] {
  const group = (task: ResearchTask) => (isTaskActive(task) ? 0 : task.pinned ? 1 : 2)
  const time = (task: ResearchTask) => task.finishedAt ?? task.createdAt
  return tasks.toSorted(
    (a, b) => group(a) - group(b) || Number(time(a) < time(b)) - Number(time(a) > time(b)),
  )
}
