import type { MeetingActionItem } from '../../common/memory/notes.ts'
import { stemTokens } from '../../common/search/full-text.ts'
import { tokenOverlap } from '../../common/search/tokenize.ts'
import { isSettled } from '../memory/lists/CommitmentLine.tsx'

const OPEN_TASK = /^(\s*[-*] \[) (\] .+)$/gm
/** Who and until when, which other tasks may share. */
const FIELD = /^(?:Owner|Due):/
const SAME_TASK = 0.5

/**
 * Ticks the tasks of a summary that are settled by now, as the notes show them. The two were written in different words:
 * a task and an action belong together when each is the other's most similar.
 */
export function withSettledTasks(summary: string, actions: readonly MeetingActionItem[]): string {
  if (!actions.some(({ item }) => isSettled(item))) return summary
  const tasks = [...summary.matchAll(OPEN_TASK)].map(([line]) => ({ line, words: wordsOf(line) }))
  const told = actions.map(({ text, item }) => ({
    isDone: isSettled(item),
    wordings: [text, item?.statement ?? ''].map(stemTokens),
  }))
  type Task = (typeof tasks)[number]
  type Action = (typeof told)[number]
  const likeness = ({ words }: Task, { wordings }: Action) =>
    Math.max(...wordings.map(other => (tokenOverlap(words, other) + tokenOverlap(other, words)) / 2))
  const done = tasks.filter(task => {
    const action = mostLike(told, each => likeness(task, each))
    const isMutual = action && mostLike(tasks, each => likeness(each, action)) === task
    return isMutual && action.isDone && likeness(task, action) >= SAME_TASK
  })
  const lines = new Set(done.map(({ line }) => line))
  return summary.replace(OPEN_TASK, (line, start, rest) => (lines.has(line) ? `${start}x${rest}` : line))
}

function wordsOf(line: string): string[] {
  const parts = line.split(' — ').filter(part => !FIELD.test(part))
  return stemTokens(parts.join(' '))
}

function mostLike<Item>(items: readonly Item[], likeness: (item: Item) => number): Item | undefined {
  return items.toSorted((a, b) => likeness(b) - likeness(a))[0]
}
