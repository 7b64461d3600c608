import type { ItemRow } from '../../db/row-types.ts'
import { partialDay } from '../../rules/same-promise.ts'
import { taskKey } from '../../rules/task-key.ts'
import type { ExtractionReply, VerifiedQuote } from '../reply/parse-reply.ts'
import { moveDueDate } from './commitment-matching.ts'
import { proposeCompletion } from './commitments.ts'
import { type ApplyRun, evidenceEntries, sourceLine } from './run.ts'

/**
 * A note is read again after each change. This asks about the tasks that it gave before and that were ticked or moved
 * since, and returns the rest of the reply. A tick stays for good, so it tells nothing of promises made elsewhere.
 */
export function followTasks(run: ApplyRun, reply: ExtractionReply): ExtractionReply {
  const tasks = Map.groupBy(run.noteTasks, ({ text }) => taskKey(text))
  const keyOf = ({ evidence }: { evidence: readonly VerifiedQuote[] }) => taskKey(evidence[0]?.quote)
  const isOver = (same: ReadonlyArray<{ done: boolean }> = []) =>
    same.length > 0 && same.every(({ done }) => done)
  const items = reply.items.filter(item => item.kind !== 'commitment' || !isOver(tasks.get(keyOf(item))))

  const open = new Set(promisesOf(run))
  const known = new Set<object>()
  // of a task for each week, those with their old dates are no moved ones
  for (const isMoved of [false, true])
    for (const item of items.filter(item => item.kind === 'commitment' && !known.has(item))) {
      const [said, dueDate] = [keyOf(item), partialDay(item.due)]
      const promise = [...open].find(({ key, due_date }) => key === said && (isMoved || due_date === dueDate))
      if (!promise) continue
      open.delete(promise)
      known.add(item)
      if (dueDate) moveDueDate(run, promise, dueDate, evidenceEntries(run, item.evidence))
    }

  for (const promise of open) {
    const same = tasks.get(promise.key) ?? []
    const ofDay = same.filter(({ due }) => due === promise.due_date)
    if (isOver(ofDay.length > 0 ? ofDay : same)) proposeCompletion(run, promise, sourceLine(run), [])
  }
  return {
    ...reply,
    items: items.filter(item => !known.has(item)),
    completions: reply.completions.filter(each => !tasks.get(keyOf(each))?.some(({ done }) => done)),
  }
}

function promisesOf({ db, noteId }: ApplyRun) {
  return db
    .all<ItemRow & { quote: string }>(
      `SELECT i.*, e.quote FROM items i JOIN evidence e ON e.target_type = 'item' AND e.target_id = i.id
       WHERE e.note_id = ? AND i.kind = 'commitment' AND i.status = 'active'`,
      noteId,
    )
    .map(({ quote, ...row }) => ({ ...row, key: taskKey(quote) }))
}
