/**
 * Finds unticked checkbox lines and ticks those whose whole text is given: `- [ ] Call` becomes `-
 * [x] Call`.
 */
const OPEN_TASK = /^(\s*[-*] \[) (\] (.+))$/gm

export function openTasks(summary: string): string[] {
  return [...summary.matchAll(OPEN_TASK)].map(([, , , task]) => task!)
}

export function withTicked(summary: string, tasks: readonly string[]): string {
  return summary.replace(OPEN_TASK, (line, start, rest, task) =>
    tasks.includes(task) ? `${start}x${rest}` : line,
  )
}
