import { evidenceKey, itemDedupeKey, wordlessKey } from '../../../common/memory/keys.ts'
import {
  isSingleValued,
  isSingleValuedPredicate,
  likePredicates,
  ROLE_PREDICATES,
} from '../../../common/memory/predicates.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { isOver } from '../../../common/memory/validity.ts'
import { lineOf, parseTaskLines, type TaskLine } from '../../../common/notes/note-tasks.ts'
import { distinctValues } from '../../../common/values.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, NoteRow } from '../db/row-types.ts'
import { dayOf, nowIso, today } from '../db/times.ts'
import { quoteFoundIn } from '../prompts/quotes.ts'
import { addItemEvidence, moveEvidence } from '../rows/add-evidence.ts'
import { organisationCalled } from '../rows/entities.ts'
import { evidenceForTarget } from '../rows/evidence.ts'
import { deleteItemRows, getItemRow, insertItem, updateItemRow, VALUE_TIME } from '../rows/items.ts'
import { leaveEndedJobs } from '../rows/jobs.ts'
import { getNoteRow } from '../rows/notes.ts'
import { quotedId } from '../rows/proposals.ts'
import { addTombstone, closeLinesAbout } from '../rows/tombstones.ts'
import { waitingChanges } from '../rows/waiting-changes.ts'
import { isForSomebodyElse, isOtherStep, promisedBy, textOf } from '../rules/commitment-terms.ts'
import { findCompletionEvent } from '../rules/completion-events.ts'
import { areForOtherYears } from '../rules/each-year.ts'
import { promiseTerms } from '../rules/promise-terms.ts'
import { isSameMatterAs } from '../rules/same-matter.ts'
import { haveSameMarks, wordingOf } from '../rules/same-promise.ts'
import { auditDecision, confirmedByUser, type Decided, subjectCalled, toldAt } from './decision.ts'
import { rowValue } from './ended-value.ts'

export function acceptCreateItem(decided: Decided): void {
  const newest = decided.db.scalar<number>('SELECT MAX(rid) FROM items') ?? 0
  const row = acceptProposedItem(decided)
  if (!row) return
  keepNewestValue(decided, row)
  const { id, statement, rid } = row
  auditDecision(decided, {
    targetType: 'item',
    targetId: id,
    after: { statement },
    // one that was known before stays
    undo: rid > newest ? { kind: 'delete_item', payload: { id } } : undefined,
  })
}

export function acceptSupersedeItem(decided: Decided): void {
  const { db, change } = decided
  const commitment = getItemRow(db, change.targetItemId ?? '')
  if (commitment?.kind === 'commitment' && change.item?.kind === 'commitment')
    return moveCommitment(decided, commitment)
  const accepted = change.targetItemId ? acceptProposedItem(decided, change.targetItemId) : undefined
  if (!accepted) return
  const old = getItemRow(db, change.targetItemId!)
  const row = old && change.byItemId ? filedLike(db, accepted, old) : accepted
  if (old) {
    const saidAgain =
      old.status === 'active' && isSingleValuedPredicate(row.predicate) && heardAfter(decided, old)
    if (saidAgain) endValue(decided, row, old, saidAgain)
    else if (old.status === 'active') supersede(decided, old, row)
    const rivals = db.column(
      `SELECT id FROM items WHERE conflict_group = ? AND origin <> 'user_stated'`,
      old.conflict_group,
    )
    moveEvidence(db, row.id, rivals)
  }
  keepNewestValue(decided, row)
  const before = old && { id: old.id, statement: old.statement }
  auditDecision(decided, {
    targetType: 'item',
    targetId: row.id,
    before,
    after: { statement: row.statement },
    // one that was known before stays
    undo:
      row.proposal_id === decided.proposal.id ? { kind: 'delete_item', payload: { id: row.id } } : undefined,
  })
}

/** Models name and file the same price in other ways each time. */
function filedLike(db: MemoryDb, row: ItemRow, { subject_id: subjectId, predicate }: ItemRow): ItemRow {
  if (!isSingleValuedPredicate(predicate) || !isSingleValued(row.predicate, row.kind)) return row
  const dedupeKey = itemDedupeKey(subjectId, predicate, rowValue(row))
  return updateItemRow(db, row.id, { subjectId, predicate, dedupeKey })!
}

/** A promise with another date is still the same one: the old date would look like a promise that was cancelled. */
function moveCommitment(decided: Decided, before: ItemRow): void {
  const { db, result, change } = decided
  const { id, subject_id: subjectId, predicate } = before
  const { dueDate = null } = change.item ?? {}
  // the question was about the date, and the wording is the user's own
  const isReworded = before.origin !== 'user_stated' || dueDate === before.due_date
  const { statement = before.statement, objectText = null } = isReworded
    ? (change.item ?? {})
    : { statement: before.statement, objectText: before.object_text }
  const dedupeKey = itemDedupeKey(subjectId, predicate, objectText ?? statement)
  const row = updateItemRow(db, id, {
    statement,
    objectText,
    dueDate,
    dedupeKey,
    origin: 'user_stated',
    sticky: true,
  })!
  addItemEvidence(db, row, change.evidence)
  quoteAsItIsNow(db, row, change.evidence)
  result.appliedItemIds.push(id)
  result.touched.add(subjectId)
  auditDecision(decided, {
    targetType: 'item',
    targetId: id,
    before: { dueDate: before.due_date },
    after: { dueDate },
    undo: { kind: 'restore_item', payload: { row: before } },
  })
}

/**
 * Whether notes gave the promise and have all lost its words; those that are accepted now don't count. One that only a
 * meeting gave can't have left any.
 */
function hasLeftNotes(db: MemoryDb, { id }: ItemRow, accepted: EvidenceRef): boolean {
  const told = db.all<Pick<NoteRow, 'id' | 'text' | 'markdown' | 'deleted_at'> & { quote: string }>(
    `SELECT e.quote, n.id, n.text, n.markdown, n.deleted_at FROM evidence e JOIN notes n ON n.id = e.note_id
     WHERE e.target_type = 'item' AND e.target_id = ?`,
    id,
  )
  const isGone = ({ quote, id, text, markdown, deleted_at }: (typeof told)[number]) =>
    deleted_at !== null ||
    !(
      quoteFoundIn(quote, id === accepted.noteId ? text.replace(accepted.quote, '') : text) ||
      parseTaskLines(markdown ?? text).some(task => lineOf(task) === quote)
    )
  return told.length > 0 && told.every(isGone)
}

/** The words and the date that a note's task has now tell later whether the user changes it again. */
export function quoteAsItIsNow(db: MemoryDb, { id, kind }: ItemRow, [told]: readonly EvidenceRef[]): void {
  if (kind !== 'commitment' || !told?.noteId) return
  const sql = `UPDATE evidence SET quote = ? WHERE target_type = 'item' AND target_id = ? AND note_id = ?`
  db.run(sql, told.quote, id, told.noteId)
}

export const withoutDue = (quote: string) => quote.replace(/ due:\S+$/, '')

/** With whatever date. */
export const isTask = (tasks: readonly TaskLine[], quote = ''): boolean =>
  tasks.some(task => withoutDue(lineOf(task)) === withoutDue(quote))

/** Whether another of the note's `tasks` gave the promise: "the hall" for the choir isn't the one for the fair. */
export function hasOtherTask(
  db: MemoryDb,
  row: ItemRow,
  [told]: readonly EvidenceRef[],
  tasks: readonly TaskLine[],
): boolean {
  if (!told || !isTask(tasks, told.quote)) return false
  const sql = `SELECT quote FROM evidence WHERE target_type = 'item' AND target_id = ? AND note_id = ?`
  const quote = db.scalar<string>(sql, row.id, told.noteId)
  if (quote && isTask(tasks, quote)) return withoutDue(quote) !== withoutDue(told.quote)
  // its task was reworded, or it is known from elsewhere
  const terms = promiseTerms(textOf(row), [])
  const sharedWith = (text: string) => terms.filter(term => text.toLowerCase().includes(term))
  const own = sharedWith(told.quote)
  // "Call Anna" isn't the offer for her, though that task may only say "Offer"
  return tasks.some(({ text }) => {
    const shared = sharedWith(text)
    return shared.length > own.length && own.every(term => shared.includes(term))
  })
}

function supersede(decided: Decided, old: ItemRow, by: ItemRow): void {
  endValue(decided, old, by, by.valid_from ?? today())
}

function endValue({ db }: Decided, old: ItemRow, by: ItemRow, validTo: string): void {
  const neverHolds = validTo <= (old.valid_from ?? '')
  const status = neverHolds || isOver(validTo) ? 'superseded' : 'active'
  updateItemRow(db, old.id, { status, validTo, supersededBy: by.id })
}

/** The day when a value was heard again after it had changed, according to later meetings: by then it had returned. */
function heardAfter({ db, change }: Decided, value: ItemRow): string | undefined {
  const told = change.evidence.flatMap(({ meetingDate }) => meetingDate ?? [])
  const changedAt = distinctValues([...told, change.item?.validFrom]).sort()
  const date = db.scalar<string>(
    `SELECT m.date FROM evidence e JOIN meetings m ON m.id = e.meeting_id
     WHERE e.target_type = 'item' AND e.target_id = ? AND m.date > ? ORDER BY m.date LIMIT 1`,
    value.id,
    changedAt.at(-1) ?? nowIso(),
  )
  return date && dayOf(date)
}

/** Several new values of a role or a price may wait at once; in whatever order they are accepted, the newest holds. */
function keepNewestValue(decided: Decided, accepted: ItemRow): void {
  if (!isSingleValuedPredicate(accepted.predicate)) return
  const rows = decided.db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND predicate IN ${ID_LIST} AND status = 'active'
     ORDER BY ${VALUE_TIME} DESC, observed_at DESC, rid DESC`,
    accepted.subject_id,
    idList(likePredicates(accepted.predicate)),
  )
  const values = rows.filter(row => !areForOtherYears(row, accepted))
  let newest = values.find(({ sticky }) => sticky)
  if (!newest) return
  for (const row of values.slice(values.indexOf(newest) + 1)) {
    supersede(decided, row, newest)
    // until a later day, the value before it holds
    if (row.sticky && (newest.valid_from ?? '') > today()) newest = row
  }
  if (ROLE_PREDICATES.includes(accepted.predicate)) leaveEndedJobs(decided.db, accepted.subject_id)
}

export function acceptCompleteItem(decided: Decided): void {
  const { db, change, result } = decided
  const item = getItemRow(db, change.targetItemId ?? '')
  if (!item) return
  const { id, status } = item
  updateItemRow(db, id, { status: 'completed', sticky: true, validTo: deliveryDay(decided, item) })
  addItemEvidence(db, item, change.evidence)
  result.appliedItemIds.push(id)
  result.touched.add(item.subject_id)
  auditDecision(decided, {
    targetType: 'item',
    targetId: id,
    before: { status },
    after: { status: 'completed' },
    undo: { kind: 'restore_item_status', payload: { id, status } },
  })
}

/** The day when it was heard, which may be long before the user confirms it. */
function deliveryDay({ db, names, change }: Decided, commitment: ItemRow): string {
  const heard = change.evidence.flatMap(({ meetingDate }) => meetingDate ?? []).sort()[0]
  return dayOf(
    heard ?? findCompletionEvent({ db, names, selfName: null }, commitment)?.observed_at ?? nowIso(),
  )
}

/** The statement is not proposed again from the same lines, and a conflicting row that extraction wrote goes. */
export function rejectItem({ db, change, result }: Decided): void {
  const { changeId, item, relation, evidence, targetItemId, byItemId } = change
  // only the end of the former value was in question
  if (byItemId) return
  const { fromId, toId = null, toName } = relation ?? {}
  const ids = distinctValues([
    item && (item.subjectId ?? `name:${item.subjectName ?? ''}`),
    item?.contextProjectId,
    fromId,
    toId ?? (toName && `name:${toName}`),
  ])
  if (ids.length > 0) closeLinesAbout(db, { ids, lines: evidence, removedId: changeId })
  if (!item) return
  const subjectId = item.subjectId ?? `name:${item.subjectName ?? ''}`
  for (const { meetingId, utteranceId, noteId } of evidence) {
    const keys = [keyOf(item, subjectId), ...(utteranceId ? [wordlessKey(subjectId, item)] : [])]
    for (const key of keys)
      addTombstone(db, {
        kind: 'evidence',
        ref: evidenceKey(meetingId, utteranceId ?? noteId, key),
        nameKey: changeId,
      })
  }
  const target = getItemRow(db, targetItemId ?? '')
  if (!target?.conflict_group) return
  const rivals = db.all<ItemRow>(
    `SELECT * FROM items WHERE conflict_group = ? AND dedupe_key = ? AND origin <> 'user_stated'`,
    target.conflict_group,
    keyOf(item, item.subjectId ?? target.subject_id),
  )
  result.rejected.items.push(...rivals.map(row => ({ row, evidence: evidenceForTarget(db, 'item', row.id) })))
  deleteItemRows(
    db,
    rivals.map(({ id }) => id),
  )
}

const keyOf = ({ predicate, objectText, statement }: ProposedItem, subjectId: string) =>
  itemDedupeKey(subjectId, predicate, objectText ?? statement)

/** `besides`: what it would end. Then one that only stands beside the user's own value doesn't count. */
function standingItems(db: MemoryDb, dedupeKey: string, besides?: string): ItemRow[] {
  return db.all<ItemRow>(
    `SELECT * FROM items WHERE dedupe_key = ?1 AND status = 'active'
     AND (?2 IS NULL OR (id <> ?2 AND conflict_group IS NULL))`,
    dedupeKey,
    besides,
  )
}

/** Whether its tick in a note waits to be confirmed: a line in the same words is the next task. */
function isTicked(db: MemoryDb, { id }: ItemRow): boolean {
  return waitingChanges(db, quotedId(id)).some(
    ({ action, targetItemId, evidence }) =>
      action === 'complete_item' && targetItemId === id && evidence.some(({ noteId }) => noteId),
  )
}

/** A task in the same words with another date was moved, perhaps into another note, or is a promise of its own. */
function movedTask(db: MemoryDb, equal: ItemRow[], dueDate: string, told: EvidenceRef): ItemRow | undefined {
  // while something else is asked about a promise, its own line may still be there with another date
  const isMoved = (row: ItemRow) =>
    waitingChanges(db, quotedId(row.id)).length === 0 && hasLeftNotes(db, row, told)
  return equal.find(row => row.due_date === dueDate) ?? equal.find(isMoved)
}

/** Whether the task got another date, or left the note, while the question about it waited. */
function isTaskGone(db: MemoryDb, { noteId, quote }: EvidenceRef, dueDate: string): boolean {
  const note = getNoteRow(db, noteId ?? '')
  const words = quote.replace(` due:${dueDate}`, '')
  if (!note || words === quote) return false
  const tasks = parseTaskLines(note.markdown ?? note.text)
  return !tasks.some(({ text, due }) => due === dueDate && text.includes(words))
}

/** An equal item that is there already is confirmed instead. Nothing is written without a subject. */
function acceptProposedItem(decided: Decided, supersedes?: string): ItemRow | undefined {
  const { db, result, decision, change } = decided
  const { item, evidence, byItemId } = change
  if (!item) return
  const stored = getItemRow(db, byItemId ?? '')
  if (stored && stored.status !== 'active') return stored
  const subjectId =
    item.subjectId ??
    subjectCalled(db, item) ??
    organisationCalled(db, item.subjectName ?? '', item.subjectKind === 'org')?.id
  if (!subjectId) return
  const predicate = item.predicate || item.kind
  const dedupeKey = keyOf({ ...item, predicate }, subjectId)
  const [told] = evidence
  const isGone = told && item.dueDate && isTaskGone(db, told, item.dueDate)
  const newDate = !stored && !isGone && told?.noteId && item.dueDate
  const note = getNoteRow(db, told?.noteId ?? '')
  const tasks = note ? parseTaskLines(note.markdown ?? note.text) : []
  const isOther = (row: ItemRow) =>
    item.kind === 'commitment'
      ? isForSomebodyElse(row, item) ||
        hasOtherTask(db, row, evidence, tasks) ||
        !haveSameMarks(promisedBy(row), { ...item, text: wordingOf(item.statement, item.objectText) }) ||
        isOtherStep({ ...decided, selfName: null }, row, item)
      : areForOtherYears(row, item) || !isSameMatterAs(decided.names, row, item)
  const standing = standingItems(db, dedupeKey, supersedes).filter(
    row => !(told?.noteId && isTicked(db, row)) && !isOther(row),
  )
  const equal = stored ?? (newDate ? movedTask(db, standing, newDate, told) : standing[0])
  const isReworded = stored && decision.action === 'edit'
  const row = equal
    ? updateItemRow(db, equal.id, {
        ...(newDate && { dueDate: newDate }),
        ...(isReworded && { statement: item.statement, objectText: item.objectText, dedupeKey }),
        origin: 'user_stated',
        sticky: true,
      })!
    : insertItem(db, {
        ...item,
        ...confirmedByUser(decided),
        subjectId,
        predicate,
        dedupeKey,
        supersedes,
        status: 'active',
        observedAt: toldAt(decided),
        sourceMeetingId: evidence[0]?.meetingId,
        confidence: Math.max(0.9, item.confidence ?? 0),
      })
  // by that line, the next reading would move the promise of another week
  if (!equal || !isGone) addItemEvidence(db, row, evidence)
  if (newDate || (!isGone && isTask(tasks, told?.quote))) quoteAsItIsNow(db, row, evidence)
  // the note that had the task before may get another one in these words
  if (newDate && equal && equal.due_date !== newDate)
    db.run(
      `DELETE FROM evidence WHERE target_type = 'item' AND target_id = ? AND note_id <> ?`,
      row.id,
      told.noteId,
    )
  // it was only a name until now
  if (!item.subjectId && subjectId.startsWith('project:')) result.projects.set(subjectId, evidence)
  result.appliedItemIds.push(row.id)
  result.touched.add(subjectId)
  return row
}
