import type { ProposalChange } from '../../../../common/memory/proposals.ts'
import { lineOf, parseTaskLines, type TaskLine } from '../../../../common/notes/note-tasks.ts'
import { withoutBoxes } from '../../../../common/notes/note-text.ts'
import { tokenize } from '../../../../common/search/tokenize.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { quoteFoundIn } from '../../prompts/quotes.ts'
import { isTask } from '../../review/accept-items.ts'
import { getNoteRow } from '../../rows/notes.ts'
import { pendingCompletionIds, quotedId } from '../../rows/proposals.ts'
import { editWaitingChanges } from '../../rows/waiting-changes.ts'
import {
  isForSomebodyElse,
  isOtherStep,
  type OpenCommitment,
  promisedBy,
  textOf,
} from '../../rules/commitment-terms.ts'
import {
  areAboutSameThing,
  deliveryScore,
  isOtherPromise,
  nameTokenSet,
  promiseTerms,
  stemOf,
  withoutNameTokens,
} from '../../rules/promise-terms.ts'
import { mayBeSamePromise, partialDay, wordingOf } from '../../rules/same-promise.ts'
import type { ExtractedItem, ExtractionReply, VerifiedQuote } from '../reply/parse-reply.ts'
import { answersFor, dueIn, isMarkedDone, withoutDue } from './asked-before.ts'
import { moveDueDate, openCommitmentIndex } from './commitment-matching.ts'
import { keptCommitment, proposeCompletion } from './commitments.ts'
import { projectIdByName, resolveMention } from './resolve-mention.ts'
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
    run.commitmentCache.tasks.set(promise.id, lineOf(task))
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
  const lines = getNoteRow(run.db, noteId ?? '')?.text.split('\n') ?? []
  /** "By Friday" is another day each week, though a line that stands there unchanged promises nothing new. */
  const isOldLine = (item: ExtractedItem) => {
    const alike = lines.filter(line => line.trim() === item.evidence[0]?.quote)
    const told = promises.filter(
      promise =>
        promise.quote === item.evidence[0]?.quote &&
        !isOtherStep(run, promise, { ...item, objectText: item.object }),
    )
    return alike.length > 0 && alike.length <= told.length
  }
  const elsewhere = promisedElsewhere(run)
  let heard: OpenCommitment[] | undefined
  return {
    ...reply,
    items: reply.items.flatMap(item => {
      const task = taskIn(item.evidence, ({ due, done }) => !done && due === item.due)
      if (item.kind !== 'commitment') return item
      if (task ? task.done || known.has(task) : isOldLine(item)) return []
      const line = task ? lineOf(task) : withoutBoxes(item.evidence[0]?.quote ?? '')
      heard ??= promisedInMeetings(run)
      return {
        ...calledAsBefore(run, item, { line, copies: elsewhere.get(line) ?? [], heard }),
        evidence: task ? item.evidence.map(each => ({ ...each, quote: line })) : item.evidence,
      }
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

/**
 * A task that was copied from another note about the same, or is what a meeting promised, is called as there, by which its
 * promise is known. All other words of a copy count: a task may hold two promises, or stand below another name or day.
 */
function calledAsBefore(
  run: ApplyRun,
  item: ExtractedItem,
  { line, copies, heard }: { line: string; copies: ItemRow[]; heard: OpenCommitment[] },
): ExtractedItem {
  const { names } = run
  const ownerId = resolveMention(run, item.owner || item.subject)?.id
  const whom = resolveMention(run, item.counterparty)?.id ?? null
  // one that isn't known yet fits no promise
  const project = item.project && (projectIdByName(run, item.project) ?? item.project)
  // "needs to" says no more than "will"
  const ignored = nameTokenSet([
    names.name(ownerId),
    'the user self you will has have to must should needs plans is going for',
  ])
  const wordsOfPromise = (text: string, id: string | null) =>
    withoutNameTokens([...new Set(tokenize(`${text} ${names.name(id)}`).map(stemOf))], ignored)
      .sort()
      .join(' ')
  const text = wordingOf(item.statement, item.object)
  const said = wordsOfPromise(text, whom)
  const terms = promiseTerms(text, [])
  const { tasks } = run.commitmentCache
  const mayBe = (row: ItemRow) =>
    row.subject_id === ownerId &&
    (tasks.get(row.id) ?? line) === line &&
    mayBeSamePromise(promisedBy(row), { text, dueDate: partialDay(item.due) })
  const same =
    copies.find(
      row =>
        row.context_project_id === project &&
        (row.counterparty_id ?? whom) === (whom ?? row.counterparty_id) &&
        wordsOfPromise(textOf(row), row.counterparty_id) === said &&
        (row.due_date || !item.due) &&
        mayBe(row),
    ) ??
    heard.find(
      promise =>
        !isForSomebodyElse(promise.row, {
          counterpartyId: whom ?? run.noteEntityId,
          contextProjectId: project,
        }) &&
        saysLess(withoutNameTokens(terms, promise.nameTokens), promise.terms) &&
        !isOtherPromise(item.statement, promise.row.statement, promise.nameTokens) &&
        mayBe(promise.row),
    )?.row
  if (!same) return item
  tasks.set(same.id, line)
  return { ...item, statement: same.statement, object: same.object_text, predicate: same.predicate }
}

/** "The contract" may be "the contract after the review", but "review the contract" and "the review" aren't. */
const saysLess = (task: readonly string[], promise: readonly string[]) =>
  task.every(term => promise.includes(term)) && areAboutSameThing(task, promise)

/** The shortest first, which says least besides. */
const promisedInMeetings = (run: ApplyRun) =>
  openCommitmentIndex(run)
    .filter(({ row }) => row.status === 'active' && row.source_meeting_id)
    .sort((a, b) => a.row.statement.length - b.row.statement.length)

/** By task line, the open promises that other notes of the same contact and project gave. */
function promisedElsewhere({ db, noteId }: ApplyRun): Map<string, ItemRow[]> {
  const rows = db.all<ItemRow & { quote: string }>(
    `SELECT i.*, e.quote FROM notes own
     JOIN notes n ON n.id <> own.id AND n.entity_id IS own.entity_id AND n.project_id IS own.project_id
     JOIN evidence e ON e.note_id = n.id AND e.target_type = 'item' JOIN items i ON i.id = e.target_id
     WHERE own.id = ? AND i.kind = 'commitment' AND i.status = 'active'`,
    noteId,
  )
  return Map.groupBy(rows, ({ quote }) => quote)
}

/** Of a task that was copied from note to note, only the newest copy is asked about. */
export function withdrawOlderCopies(
  { db, noteId, noteTasks }: ApplyRun,
  changes: readonly ProposalChange[],
): void {
  const own = getNoteRow(db, noteId ?? '')
  const isAsked = ({ action, item }: ProposalChange) =>
    action === 'create_item' && item?.kind === 'commitment'
  const termsOf = (change: ProposalChange) => promiseTerms(change.item?.statement ?? '', [])
  for (const asked of changes.filter(isAsked)) {
    const { item, evidence } = asked
    const line = evidence[0]?.quote ?? ''
    const terms = termsOf(asked)
    if (!own || !isTask(noteTasks, line)) continue
    editWaitingChanges(db, quotedId(line), change => {
      const [told] = change.evidence
      const note = getNoteRow(db, told?.noteId ?? '')
      const isCopy =
        isAsked(change) &&
        told?.quote === line &&
        change.item?.subjectId === item?.subjectId &&
        change.item?.counterpartyId === item?.counterpartyId &&
        change.item?.contextProjectId === item?.contextProjectId &&
        // below another heading it may be another one: "Book the hall" for the choir, and for the fair
        deliveryScore(termsOf(change), terms) === 1 &&
        note?.id !== own.id &&
        note?.entity_id === own.entity_id &&
        note.project_id === own.project_id
      return isCopy ? [] : change
    })
  }
}

/** Those that this note gave; open ones first. */
function promisesOf({ db, noteId }: ApplyRun) {
  return db.all<ItemRow & { quote: string }>(
    `SELECT i.*, e.quote FROM items i JOIN evidence e ON e.target_type = 'item' AND e.target_id = i.id
     WHERE e.note_id = ? AND i.kind = 'commitment' ORDER BY i.status <> 'active', i.rid`,
    noteId,
  )
}
