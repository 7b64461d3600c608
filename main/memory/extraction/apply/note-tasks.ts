import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { lineOf, parseTaskLines, type TaskLine } from '../../../../common/notes/note-tasks.ts'
import { withoutBoxes } from '../../../../common/notes/note-text.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { quoteFoundIn } from '../../prompts/quotes.ts'
import { pendingCompletionIds, quotedId } from '../../rows/proposals.ts'
import { editWaitingChanges } from '../../rows/waiting-changes.ts'
import { textOf } from '../../rules/commitment-terms.ts'
import { promiseTerms } from '../../rules/promise-terms.ts'
import type { ExtractionReply, VerifiedQuote } from '../reply/parse-reply.ts'
import { answersFor, dueIn, isMarkedDone, withoutDue } from './asked-before.ts'
import { moveDueDate } from './commitment-matching.ts'
import { keptCommitment, proposeCompletion } from './commitments.ts'
import { type ApplyRun, NO_TRANSCRIPT_LINE, sourceLine } from './run.ts'

const wordsOf = (quote: string) => withoutDue(withoutBoxes(quote))
const openFirst = (tasks: TaskLine[]) => tasks.find(({ done }) => !done) ?? tasks[0]

/**
 * A note is read again after each change. This asks about the promises whose tasks were ticked or got another date
 * since, and returns what the reply tells besides.
 */
export function followTasks(run: ApplyRun, reply: ExtractionReply): ExtractionReply {
  const { noteId, noteTasks: tasks } = run
  const known = new Set<TaskLine>()
  // "Book the tent and order the flags" gives two promises
  const byQuote = new Map<string, TaskLine>()
  const ticked = answersFor(run.db, noteId).flatMap(answer =>
    isMarkedDone(answer) ? (answer.targetItemId ?? []) : [],
  )
  const promises = promisesOf(run)
  const isOwn = (task: TaskLine) => promises.some(({ quote }) => quote === lineOf(task))
  const askedAbout = pendingCompletionIds(run.db)
  for (const promise of promises) {
    const isOpen = promise.status === 'active'
    // a task that was done stands there open again: it is a new one
    const mayBe = (task: TaskLine) => isOpen || task.done || !ticked.includes(promise.id)
    const same = tasks.filter(
      task => !known.has(task) && mayBe(task) && wordsOf(lineOf(task)) === wordsOf(promise.quote),
    )
    const unmoved = openFirst(same.filter(({ due }) => due === dueIn(promise.quote)))
    // one whose line was deleted doesn't take that of another week
    const moved = isOpen ? openFirst(same.filter(task => !isOwn(task))) : undefined
    const task = byQuote.get(promise.quote) ?? unmoved ?? moved
    if (!task) continue
    known.add(task)
    byQuote.set(promise.quote, task)
    if (!isOpen) continue
    const evidence = [{ ...NO_TRANSCRIPT_LINE, noteId, quote: lineOf(task), verified: true }]
    if (task.done) {
      proposeCompletion(run, promise, sourceLine(run), evidence)
      continue
    }
    if (askedAbout.has(promise.id)) withdrawTick(run, promise.id)
    if (task.due && task.due !== dueIn(promise.quote)) moveDueDate(run, promise, task.due, evidence)
  }

  const taskIn = (evidence: readonly VerifiedQuote[], isMeant: (task: TaskLine) => boolean) => {
    const quoted = evidence.flatMap(({ quote }) => {
      const words = wordsOf(quote)
      const holding = tasks.filter(({ text }) => quoteFoundIn(words, text))
      // a few words may stand in several
      return holding.length === 1 ? holding : holding.filter(({ text }) => words.length > text.length / 2)
    })
    return quoted.find(isMeant) ?? quoted[0]
  }
  return {
    ...reply,
    items: reply.items.flatMap(item => {
      const task = taskIn(item.evidence, ({ due, done }) => !done && due === item.due)
      if (item.kind !== 'commitment' || !task) return item
      if (task.done || known.has(task)) return []
      return { ...item, evidence: item.evidence.map(each => ({ ...each, quote: lineOf(task) })) }
    }),
    completions: reply.completions.filter(completion => {
      const task = taskIn(completion.evidence, ({ done }) => done)
      // "[ ] Send the offer – done!"
      if (!task?.done) return true
      const isOther = ![...known].some(({ text }) => text === task.text)
      const kept = isOther && keptCommitment(run, completion)
      return kept && !hasOtherBox(run, kept, task)
    }),
  }
}

/** A question that waits beside answered ones isn't asked anew with the rest. */
function withdrawTick({ db, noteId }: ApplyRun, promiseId: string): void {
  editWaitingChanges(db, quotedId(promiseId), change => {
    const isAbout = change.action === 'complete_item' && change.targetItemId === promiseId
    const told = new Set(change.evidence.map(line => line.noteId))
    return isAbout && told.size === 1 && told.has(noteId) ? [] : change
  })
}

/** Whether a task in other words gave the promise, which the tick of this one doesn't settle. */
function hasOtherBox({ db }: ApplyRun, { id }: ItemRow, ticked: TaskLine): boolean {
  return db
    .all<{ quote: string; markdown: string }>(
      `SELECT e.quote, COALESCE(n.markdown, n.text) AS markdown FROM evidence e JOIN notes n ON n.id = e.note_id
       WHERE e.target_type = 'item' AND e.target_id = ? AND n.deleted_at IS NULL`,
      id,
    )
    .some(
      ({ quote, markdown }) =>
        wordsOf(quote) !== wordsOf(lineOf(ticked)) &&
        parseTaskLines(markdown).some(task => wordsOf(lineOf(task)) === wordsOf(quote)),
    )
}

export const isTask = ({ noteTasks }: ApplyRun, [told]: EvidenceRef[]) =>
  noteTasks.some(task => lineOf(task) === told?.quote)

/** Whether another note about the same gave the promise by the very same line, for the same person and project. */
export function isCopiedTask(
  { db, names, noteId }: ApplyRun,
  open: ItemRow,
  said: string,
  [told]: EvidenceRef[],
): boolean {
  const line = told?.quote ?? ''
  const besides = (text: string) =>
    promiseTerms(text.replace(/\b(?:needs|plans|going) to\b/, ''), [line, names.name(open.subject_id)])
      .sort()
      .join(' ')
  const known = [textOf(open), names.name(open.counterparty_id), names.name(open.context_project_id)]
  if (besides(said) !== besides(known.join(' '))) return false
  const copied = db.get(
    `SELECT 1 FROM evidence e JOIN notes n ON n.id = e.note_id JOIN notes own ON own.id = ?
     WHERE e.target_type = 'item' AND e.target_id = ? AND e.quote = ? AND n.id <> own.id
     AND n.entity_id IS own.entity_id AND n.project_id IS own.project_id`,
    noteId,
    open.id,
    line,
  )
  return copied !== undefined
}

/** Those that this note gave; open ones first. */
function promisesOf({ db, noteId }: ApplyRun) {
  return db.all<ItemRow & { quote: string }>(
    `SELECT i.*, e.quote FROM items i JOIN evidence e ON e.target_type = 'item' AND e.target_id = i.id
     WHERE e.note_id = ? AND i.kind = 'commitment' ORDER BY i.status <> 'active', i.rid`,
    noteId,
  )
}
