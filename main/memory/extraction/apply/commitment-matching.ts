import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { tokenOverlap } from '../../../../common/search/tokenize.ts'
import { distinctValues } from '../../../../common/values.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { replaceIdInWaitingChanges } from '../../review/waiting-changes.ts'
import { moveEvidence } from '../../rows/add-evidence.ts'
import { updateItemRow } from '../../rows/items.ts'
import {
  jaccardScore,
  nameTokenSet,
  promiseTerms,
  SAME_PROMISE,
  sharesStrongTerm,
  withoutNameTokens,
} from '../rules/promise-terms.ts'
import { NOT_RECEIVED_PATTERN } from '../rules/statements.ts'
import { isUnsettledId } from './resolve-mention.ts'
import type { ApplyRun } from './run.ts'

interface OpenCommitment {
  row: ItemRow
  terms: string[]
  nameTokens: ReadonlySet<string>
}

interface LaterMention {
  row: ItemRow
  terms: string[]
  chasing: boolean
}

/** Each list is read once in a run, when it is first needed. */
export interface CommitmentCache {
  open?: OpenCommitment[]
  later?: LaterMention[]
  /** Items that were absorbed since. */
  removed: Set<string>
}

export interface MatchOptions {
  /** "mention": the text may say less than the promise. "commitment": it must say about the same. */
  mode: 'mention' | 'commitment'
  ownerId?: string | null
  counterpartyId?: string | null
  ignoredNames?: readonly string[]
}

const MOST_READ = 4_000
const MOST_COMPARED = 200

const textOf = (row: ItemRow) => `${row.statement} ${row.object_text ?? ''}`
export const isOwedBy = (row: ItemRow, id: string) => row.owner_id === id || row.subject_id === id
const differ = (a: string | null | undefined, b: string | null | undefined) => Boolean(a && b && a !== b)

/** The promise of an earlier meeting that this text repeats or chases; of equals the newest. */
export function matchOpenCommitment(run: ApplyRun, text: string, options: MatchOptions): ItemRow | undefined {
  const { mode, ownerId, counterpartyId, ignoredNames = [] } = options
  const said = promiseTerms(text, ignoredNames)
  if (said.length === 0) return
  const candidates = openCommitmentIndex(run)
    .filter(({ row }) => !ownerId || isUnsettledId(ownerId) || isOwedBy(row, ownerId))
    .slice(0, MOST_COMPARED)
  let best: { row: ItemRow; score: number } | undefined
  for (const { row, terms, nameTokens } of candidates) {
    if (row.source_meeting_id === run.meeting?.id) continue
    if (mode === 'commitment' && differ(row.counterparty_id, counterpartyId)) continue
    const own = withoutNameTokens(said, nameTokens)
    const score = (mode === 'mention' ? tokenOverlap : jaccardScore)(own, terms)
    if (score < SAME_PROMISE || score <= (best?.score ?? 0) || !sharesStrongTerm(own, terms)) continue
    if (!hasEvidenceFromMeeting(run, row.id)) best = { row, score }
  }
  return best?.row
}

/** When an older meeting is read after newer ones, their repeats and chases of its promise become its evidence. */
export function absorbLaterMentions(run: ApplyRun, commitment: ItemRow): number {
  const { terms, nameTokens } = withTerms(run, commitment)
  const absorbed = laterMentions(run).filter(mention => {
    if (mention.row.id === commitment.id || !sharesStrongTerm(terms, mention.terms)) return false
    return isAbout(commitment, terms, { ...mention, terms: withoutNameTokens(mention.terms, nameTokens) })
  })
  const ids = absorbed.map(({ row }) => row.id)
  moveEvidence(run.db, commitment.id, ids)
  for (const id of ids) {
    run.commitmentCache.removed.add(id)
    replaceIdInWaitingChanges(run.db, id, commitment.id)
  }
  const dueDate = absorbed.find(({ row, chasing }) => row.kind === 'commitment' && !chasing && row.due_date)
    ?.row.due_date
  if (dueDate && !commitment.due_date) updateItemRow(run.db, commitment.id, { dueDate }, run.now)
  return ids.length
}

function isAbout(commitment: ItemRow, promised: string[], { row, terms, chasing }: LaterMention): boolean {
  const owner = commitment.owner_id ?? commitment.subject_id
  const overlaps = tokenOverlap(terms, promised) >= SAME_PROMISE
  if (row.kind === 'event')
    return overlaps && (owner === SELF_ID || [owner, SELF_ID].includes(row.subject_id))
  if (row.kind !== 'commitment') return overlaps && chasing
  if (!isOwedBy(row, owner)) return false
  return chasing
    ? overlaps
    : !differ(row.counterparty_id, commitment.counterparty_id) &&
        jaccardScore(terms, promised) >= SAME_PROMISE
}

function withTerms({ names, selfName }: ApplyRun, row: ItemRow): OpenCommitment {
  const ids = [row.owner_id, row.counterparty_id, row.subject_id, row.context_project_id]
  const commitmentNames = distinctValues([...ids.map(id => names.name(id)), selfName])
  return { row, terms: promiseTerms(textOf(row), commitmentNames), nameTokens: nameTokenSet(commitmentNames) }
}

function openCommitmentIndex(run: ApplyRun): OpenCommitment[] {
  const cache = run.commitmentCache
  cache.open ??= run.db
    .all<ItemRow>(
      `SELECT * FROM items WHERE kind = 'commitment' AND status = 'active' AND observed_at <= ?
       ORDER BY observed_at DESC LIMIT ${MOST_READ}`,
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
       AND (kind IN ('commitment', 'objection', 'open_question', 'status', 'fact') OR (kind = 'event' AND predicate = 'reminder'))
       ORDER BY observed_at LIMIT ${MOST_READ}`,
      run.observedAt,
      run.meeting?.id,
    )
    .flatMap(row => {
      const chasing = NOT_RECEIVED_PATTERN.test(row.statement)
      // nothing else can be absorbed, so its terms aren't worth computing
      if (!chasing && row.kind !== 'commitment' && row.kind !== 'event') return []
      return { row, chasing, terms: promiseTerms(textOf(row), [run.names.name(row.subject_id)]) }
    })
  return cache.later.filter(({ row }) => !cache.removed.has(row.id))
}

function hasEvidenceFromMeeting({ db, meeting }: ApplyRun, itemId: string): boolean {
  return Boolean(
    db.get(
      `SELECT 1 FROM evidence WHERE target_type = 'item' AND target_id = ? AND meeting_id = ?`,
      itemId,
      meeting?.id,
    ),
  )
}
