import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { UNSPACED } from '../../../../common/scripts.ts'
import { tokenOverlap } from '../../../../common/search/tokenize.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { dayOf } from '../../db/times.ts'
import { quoteAsItIsNow } from '../../review/accept-items.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { addItemEvidence, moveEvidence } from '../../rows/add-evidence.ts'
import { wasHeardAfter } from '../../rows/evidence.ts'
import { getItemRow, updateItemRow } from '../../rows/items.ts'
import { proposedItemOf } from '../../rows/record-views.ts'
import { newChange, replaceIdInWaitingChanges, waitingChanges } from '../../rows/waiting-changes.ts'
import {
  isForSomebodyElse,
  type OpenCommitment,
  promisedBy,
  textOf,
  withTerms,
} from '../../rules/commitment-terms.ts'
import { findCompletionEvent } from '../../rules/completion-events.ts'
import { grammarOf, wordsOf } from '../../rules/grammar-words.ts'
import {
  areAboutSameThing,
  isOtherPromise,
  isSaidToo,
  jaccardScore,
  promiseTerms,
  SAME_PROMISE,
  sharesStrongTerm,
  withoutNameTokens,
} from '../../rules/promise-terms.ts'
import {
  haveSameMarks,
  mayBeSameDay,
  mayBeSamePromise,
  type Promised,
  partialDay,
} from '../../rules/same-promise.ts'
import { withdrawOlderEnd } from './call-off.ts'
import type { ApplyRun } from './run.ts'

interface LaterMention {
  row: ItemRow
  terms: string[]
}

/** Each list is read once in a run, when it is first needed. */
export interface CommitmentCache {
  open?: OpenCommitment[]
  later?: LaterMention[]
  /** Items that were absorbed since. */
  removed: Set<string>
  deliveries?: Map<string, string>
  /** Commitments that this reading gave evidence to. */
  repeated: Set<string>
  /** By commitment, which of the note's tasks is the same. */
  tasks: Map<string, string>
}

interface MatchOptions {
  /** "mention": the text may say less than the promise. "commitment": it must say about the same. */
  mode: 'mention' | 'commitment'
  ownerId?: string | null
  counterpartyId?: string | null
  /** The same, or the placeholder of somebody who is no contact yet. */
  calledId?: string
  contextProjectId?: string | null
  ignoredNames?: readonly string[]
}

const MOST_READ = 4_000
const MOST_COMPARED = 200

export const isOwedBy = (row: ItemRow, id: string) => row.owner_id === id || row.subject_id === id
/** Which Thomas is meant may still be open. */
const differ = (...ids: Array<string | null | undefined>) =>
  ids.every(id => id && !id.startsWith('ambiguous:')) && ids[0] !== ids[1]

/** What somebody said about a promise. */
interface PromiseMention extends Promised {
  statement: string
  evidence: readonly EvidenceRef[]
}

/** The promise of an earlier meeting that was open then and that this repeats or chases; of equals the newest. */
export function matchOpenCommitment(
  run: ApplyRun,
  mention: PromiseMention,
  options: MatchOptions,
): ItemRow | undefined {
  const { mode, ownerId, counterpartyId, calledId, contextProjectId, ignoredNames = [] } = options
  const said = promiseTerms(mention.text, ignoredNames)
  if (said.length === 0) return
  const candidates = openCommitmentIndex(run)
    .filter(({ row }) => !ownerId || isOwedBy(row, ownerId))
    .slice(0, MOST_COMPARED)
  let best: { row: ItemRow; score: number } | undefined
  for (const { row, terms, nameTokens } of candidates) {
    if (row.source_meeting_id === run.meeting?.id) continue
    if (mode === 'commitment' && differ(row.counterparty_id, counterpartyId)) continue
    if (isForSomebodyElse(row, { counterpartyId: calledId, contextProjectId })) continue
    const told = [withoutNameTokens(said, nameTokens), terms]
    if (jaccardScore(told[0]!, terms) === 0) continue
    const [own = [], known = []] = tellingTerms([mention.statement, row.statement], nameTokens, told)
    const score = mode === 'mention' ? tokenOverlap(own, known) : jaccardScore(own, known)
    if (score <= (best?.score ?? 0)) continue
    // the user's own task "Budget review" isn't the figures for it, which somebody is to get
    const isOther =
      mode === 'commitment' &&
      !row.source_meeting_id &&
      !row.counterparty_id &&
      score < 1 &&
      !areAboutSameThing(own, known)
    const isMoved = mode === 'commitment' && isMovedHere(run, row, mention)
    const isAlike =
      (isMoved && areAboutSameThing(own, known)) ||
      (score >= SAME_PROMISE &&
        sharesStrongTerm(own, known) &&
        !isOther &&
        !(mode === 'commitment' && !isMoved && isOtherPromise(mention.statement, row.statement, nameTokens)))
    if (!isAlike && !wasGivenByParts(run, row.id, mention.evidence)) continue
    const isMeant =
      mode === 'mention'
        ? row.observed_at <= run.observedAt && wasOpenAt(row, run.observedAt)
        : isAwaited(run, row, mention)
    if (!isMeant || !mayBeSamePromise(promisedBy(row), mode === 'mention' ? { text: mention.text } : mention))
      continue
    if (!hasOtherEvidenceFromMeeting(run, row.id, mention.evidence)) best = { row, score }
  }
  return best?.row
}

/** Models also list a promise that was moved as one for its new day, at times with another verb. */
export const isMovedHere = (run: ApplyRun, promise: ItemRow, mention: PromiseMention): boolean =>
  !run.commitmentCache.repeated.has(promise.id) &&
  [...run.moved].some(
    ([{ due, evidence: lines }, row]) =>
      row.id === promise.id &&
      partialDay(due) === mention.dueDate &&
      lines.some(line => mention.evidence.some(({ utteranceId }) => utteranceId === line.utteranceId)),
  ) &&
  !mention.evidence.some(({ quote }) =>
    isSaidToo(quote, [mention.statement, promise.statement], withTerms(run, promise).nameTokens),
  )

/** Whether this is the note's task that was found to be the same promise. */
export const isItsTask = (run: ApplyRun, row: ItemRow, [told]: readonly EvidenceRef[]): boolean =>
  told !== undefined && run.commitmentCache.tasks.get(row.id) === told.quote

/** Whether what is promised now may be a promise that is known already; one made after that was kept is new. */
export function isAwaited(run: ApplyRun, row: ItemRow, { dueDate, evidence }: PromiseMention): boolean {
  const { observedAt, kept, commitmentCache: cache } = run
  if ([...kept.values()].some(({ id }) => id === row.id)) return false
  if (row.status === 'active') {
    cache.deliveries ??= reportedDeliveries(run)
    const delivered = cache.deliveries.get(row.id)
    return row.observed_at <= observedAt && !(delivered && delivered <= observedAt)
  }
  if (wasGivenByParts(run, row.id, evidence)) return true
  if (dueDate && dueDate !== row.due_date) return false
  if (row.observed_at > observedAt) {
    const delivery = findCompletionEvent(run, row, { since: observedAt })
    return !delivery || delivery.observed_at > row.observed_at
  }
  return (
    wasOpenAt(row, observedAt) &&
    linesThatGave(run, row.id).some(line => evidence.some(({ utteranceId }) => utteranceId === line))
  )
}

/** What is read in a merged meeting was said, and maybe kept, before it was merged. */
function wasGivenByParts(
  { db, meeting }: ApplyRun,
  itemId: string,
  evidence: readonly EvidenceRef[],
): boolean {
  return evidence.some(({ utteranceId }) => {
    const line = meeting?.formerLines.get(utteranceId ?? '')
    return line && linesThatGave({ db, meeting: { id: line.meetingId } }, itemId).includes(line.utteranceId)
  })
}

/** A finished one has the day on which it was kept; before, only the time of its last change was known. */
const wasOpenAt = ({ status, valid_to, updated_at }: ItemRow, time: string) =>
  status === 'active' || dayOf(valid_to ?? updated_at) > dayOf(time)

/** By commitment, when a meeting or a tick reported the delivery that waits for the user to confirm it. */
function reportedDeliveries(run: ApplyRun): Map<string, string> {
  return new Map(
    waitingChanges(run.db, '"complete_item"').flatMap(({ action, targetItemId, evidence }) => {
      const row = action === 'complete_item' ? getItemRow(run.db, targetItemId ?? '') : undefined
      const [heard] = evidence.flatMap(({ meetingDate }) => meetingDate ?? []).sort()
      // what a note says now comes after each tick
      const ticked = run.noteId && run.observedAt
      const date = row && (heard ?? findCompletionEvent(run, row)?.observed_at ?? ticked)
      return date ? [[row.id, date] as const] : []
    }),
  )
}

/** What is said again about a promise becomes its evidence, and may give it a date. */
export function repeatCommitment(
  run: ApplyRun,
  commitment: ItemRow,
  evidence: readonly EvidenceRef[],
  dueDate: string | null,
): void {
  run.commitmentCache.repeated.add(commitment.id)
  if (commitment.status === 'retracted') return
  if (dueDate) moveDueDate(run, commitment, dueDate, evidence)
  addItemEvidence(run.db, commitment, evidence)
  withdrawOlderEnd(run, commitment)
  run.result.touchedEntities.add(commitment.subject_id)
}

/** The latest meeting that spoke of the promise has the last word, and the user has it before any meeting. */
export function moveDueDate(
  run: ApplyRun,
  commitment: ItemRow,
  dueDate: string,
  evidence: readonly EvidenceRef[],
): void {
  const { db, lang, observedAt } = run
  const { id, due_date: before, statement } = commitment
  const heardLater = wasHeardAfter(db, id, observedAt)
  // the first reading of an older meeting may still tell of a later day
  const isOutdated = before && heardLater && (run.meeting?.readBefore || dueDate < before)
  if (commitment.status !== 'active' || isOutdated) return
  if (!commitment.sticky || before === dueDate) {
    if (before !== dueDate) updateItemRow(db, id, { dueDate })
    quoteAsItIsNow(db, commitment, evidence)
    return
  }
  const summary = ProposalTexts.newDueDate(statement, before, dueDate, lang)
  if (run.changes.some(change => change.summary === summary)) return
  run.changes.push(
    newChange({
      action: 'supersede_item',
      summary,
      reason: run.meeting ? ProposalTexts.reasonConflict(lang) : ProposalTexts.fromNote(lang),
      consequential: true,
      item: { ...proposedItemOf(commitment), dueDate },
      targetItemId: id,
      evidence: [...evidence],
    }),
  )
}

/** When an older meeting is read after newer ones, what they say of its promise until it was kept becomes its evidence. */
export function absorbLaterMentions(run: ApplyRun, commitment: ItemRow, keptAt?: string): number {
  const promised = withTerms(run, commitment)
  const alike = laterMentions(run).filter(
    mention =>
      mention.row.id !== commitment.id &&
      sharesStrongTerm(promised.terms, mention.terms) &&
      !(keptAt && mention.row.observed_at >= keptAt) &&
      isAbout(promised, mention) &&
      haveSameMarks(promisedBy(commitment), promisedBy(mention.row)),
  )
  const isPromise = ({ row }: LaterMention) => row.kind === 'commitment'
  const movedTo = alike.flatMap(mention => (isPromise(mention) ? [] : (mention.row.due_date ?? [])))
  const absorbed = alike.filter(
    mention =>
      !isPromise(mention) ||
      [commitment.due_date, ...movedTo].some(date => mayBeSameDay(date, mention.row.due_date)),
  )
  const ids = absorbed.map(({ row }) => row.id)
  moveEvidence(run.db, commitment.id, ids)
  for (const id of ids) {
    run.commitmentCache.removed.add(id)
    replaceIdInWaitingChanges(run.db, id, commitment.id)
  }
  const dueDate = absorbed.findLast(({ row }) => row.due_date)?.row.due_date
  if (dueDate) updateItemRow(run.db, commitment.id, { dueDate })
  return ids.length
}

function isAbout(promised: OpenCommitment, { row, terms }: LaterMention): boolean {
  const { row: commitment, nameTokens } = promised
  const owner = commitment.owner_id ?? commitment.subject_id
  const told = [withoutNameTokens(terms, nameTokens), promised.terms]
  const [own = [], known = []] = tellingTerms([row.statement, commitment.statement], nameTokens, told)
  if (row.kind === 'commitment')
    return (
      isOwedBy(row, owner) &&
      !differ(row.counterparty_id, commitment.counterparty_id) &&
      !differ(row.context_project_id, commitment.context_project_id) &&
      jaccardScore(own, known) >= SAME_PROMISE &&
      !isOtherPromise(row.statement, commitment.statement, nameTokens)
    )
  if (tokenOverlap(own, known) < SAME_PROMISE) return false
  if (!row.owner_id) return owner === SELF_ID || [owner, SELF_ID].includes(row.subject_id)
  const whose = row.due_date ? [owner] : [owner, commitment.counterparty_id]
  return whose.includes(row.owner_id)
}

/** The terms of two promises without grammar. */
function tellingTerms(statements: string[], nameTokens: ReadonlySet<string>, terms: string[][]): string[][] {
  // those of a text without spaces have none
  if (UNSPACED.test(statements[0]!)) return terms
  const isGrammar = grammarOf(withoutNameTokens(statements.flatMap(wordsOf), nameTokens))
  return terms.map(each => each.filter(term => !isGrammar(term)))
}

/** Newest first; what is finished comes last. */
export function openCommitmentIndex(run: ApplyRun): OpenCommitment[] {
  const cache = run.commitmentCache
  cache.open ??= run.db
    .all<ItemRow>(
      `SELECT * FROM items WHERE kind = 'commitment' AND status <> 'pending' AND (status <> 'active' OR observed_at <= ?)
       ORDER BY status <> 'active', observed_at DESC LIMIT ${MOST_READ}`,
      run.observedAt,
    )
    .map(row => withTerms(run, row))
  return cache.open.filter(({ row }) => !cache.removed.has(row.id))
}

function laterMentions(run: ApplyRun): LaterMention[] {
  const cache = run.commitmentCache
  cache.later ??= run.db
    .all<ItemRow>(
      `SELECT * FROM items WHERE status = 'active' AND origin <> 'user_stated' AND NOT sticky
       AND observed_at >= ? AND source_meeting_id IS NOT ?
       AND (kind = 'commitment' OR (kind = 'event' AND predicate = 'reminder'))
       ORDER BY observed_at LIMIT ${MOST_READ}`,
      run.observedAt,
      run.meeting?.id,
    )
    .map(row => ({ row, terms: promiseTerms(textOf(row), [run.names.name(row.subject_id)]) }))
  return cache.later.filter(({ row }) => !cache.removed.has(row.id))
}

/** From this reading, or from other lines in an earlier one: then the meeting speaks of two promises. */
function hasOtherEvidenceFromMeeting(
  run: ApplyRun,
  itemId: string,
  evidence: readonly EvidenceRef[],
): boolean {
  const lines = linesThatGave(run, itemId)
  return (
    run.commitmentCache.repeated.has(itemId) ||
    lines.some(line => !evidence.some(({ utteranceId }) => utteranceId === line))
  )
}

function linesThatGave(
  { db, meeting }: { db: MemoryDb; meeting: { id: string } | null },
  itemId: string,
): string[] {
  return db.column(
    `SELECT utterance_id FROM evidence WHERE target_type = 'item' AND target_id = ? AND meeting_id = ?`,
    itemId,
    meeting?.id,
  )
}
