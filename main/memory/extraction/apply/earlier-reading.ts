import { likePredicates } from '../../../../common/memory/predicates.ts'
import { isSameValue } from '../../../../common/memory/same-value.ts'
import { tokenOverlap } from '../../../../common/search/tokenize.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { EvidenceRow, ItemRow } from '../../db/row-types.ts'
import { quoteFoundIn } from '../../prompts/quotes.ts'
import { rowValue } from '../../review/ended-value.ts'
import { quotedId } from '../../rows/proposals.ts'
import { isLineClosed, lineCorrectedAt } from '../../rows/tombstones.ts'
import { waitingChanges } from '../../rows/waiting-changes.ts'
import { promisedBy } from '../../rules/commitment-terms.ts'
import { promiseTerms, SAME_PROMISE } from '../../rules/promise-terms.ts'
import { haveSameMarks, wordingOf } from '../../rules/same-promise.ts'
import type { SourceMeeting } from './run.ts'

/**
 * A model words things differently each time. So what an earlier reading of the same meeting stored is known again
 * by the lines that it quotes, and keeps its id and what the user made of it.
 */
export interface EarlierItem {
  row: ItemRow
  /** Ids of the quoted lines, but for those whose words have changed since. */
  lines: ReadonlySet<string>
  /** Its quotes from those lines. */
  evidence: readonly EvidenceRow[]
  /** The user removed something that such a line said: what is read there now may be that. */
  besideRemoved: boolean
}

/** An item of the new reading, with every id that its subject had. */
export interface ReadItem {
  subjectIds: readonly string[]
  kind: string
  predicate: string
  statement: string
  object: string | null
  dueDate: string | null
  /** The subject's, which don't count as words of the statement. */
  names: readonly string[]
  lines: readonly string[]
}

export function earlierItems(
  db: MemoryDb,
  { id, utterances }: Pick<SourceMeeting, 'id' | 'utterances'>,
): EarlierItem[] {
  const textOf = new Map(utterances.map(line => [line.id, line.text]))
  const quotes = Map.groupBy(
    db.all<EvidenceRow>(`SELECT * FROM evidence WHERE meeting_id = ? AND target_type = 'item'`, id),
    ({ target_id }) => target_id,
  )
  return db
    .all<ItemRow>(
      `SELECT * FROM items WHERE source_meeting_id = ?1
       OR (sticky AND status = 'active' AND kind <> 'commitment' AND id IN (SELECT target_id FROM evidence WHERE meeting_id = ?1 AND target_type = 'item'))`,
      id,
    )
    .map(row => {
      const standing = (quotes.get(row.id) ?? []).filter(({ utterance_id, quote }) =>
        quoteFoundIn(quote, textOf.get(utterance_id ?? '') ?? ''),
      )
      const lines = new Set(standing.map(({ utterance_id }) => utterance_id!))
      const besideRemoved = [...lines].some(utteranceId => {
        const line = { meetingId: id, utteranceId }
        return isLineClosed(db, line, [row.subject_id], lineCorrectedAt(db, line), row.id)
      })
      return { row, lines, evidence: standing, besideRemoved }
    })
}

/** An employer is a fact one time and a relation the next. */
export const toldKey = (utteranceId: string, predicate: string) =>
  `${utteranceId} ${/^(?:employer|company)$/.test(predicate) ? 'works_at' : predicate}`

/** What each line gave, by `toldKey`. */
export function storedFromLines(db: MemoryDb, meetingId: string, type: 'item' | 'relation'): string[] {
  const name = type === 'item' ? 't.predicate' : 't.type'
  return db
    .all<{ line: string; name: string }>(
      `SELECT e.utterance_id AS line, ${name} AS name FROM evidence e JOIN ${type}s t ON t.id = e.target_id
       WHERE e.meeting_id = ? AND +e.target_type = '${type}' AND e.utterance_id IS NOT NULL AND t.status <> 'retracted'`,
      meetingId,
    )
    .map(({ line, name }) => toldKey(line, name))
}

/** Also what waits for the user. */
export function toldByLines(db: MemoryDb, meetingId: string): Set<string> {
  const waiting = waitingChanges(db, quotedId(meetingId)).flatMap(({ item, relation, evidence }) =>
    evidence
      .filter(line => line.meetingId === meetingId)
      .map(({ utteranceId }) => toldKey(utteranceId ?? '', item?.predicate ?? relation?.type ?? '')),
  )
  return new Set([
    ...storedFromLines(db, meetingId, 'item'),
    ...storedFromLines(db, meetingId, 'relation'),
    ...waiting,
  ])
}

/** Pairs what was read now with what was stored, the likest first, each at most once. */
export function recogniseItems<Item extends ReadItem>(
  items: readonly Item[],
  earlier: readonly EarlierItem[],
): Map<Item, EarlierItem> {
  const pairs = items
    .flatMap(item => {
      const terms = promiseTerms(item.object ?? item.statement, item.names)
      return earlier.map(known => ({ item, known, likeness: likeness(item, terms, known) }))
    })
    .filter(pair => pair.likeness > 0)
    .sort((a, b) => b.likeness - a.likeness)
  const recognised = new Map<Item, EarlierItem>()
  const taken = new Set<EarlierItem>()
  for (const { item, known } of pairs) {
    if (recognised.has(item) || taken.has(known)) continue
    recognised.set(item, known)
    taken.add(known)
  }
  return recognised
}

/** These are filed under the project one time, and under whoever tells of them the next. */
export const THINGS: readonly string[] = ['price', 'decision', 'open_question', 'objection', 'status', 'goal']

function likeness(
  item: ReadItem,
  terms: readonly string[],
  { row, lines, besideRemoved }: EarlierItem,
): number {
  if ((item.kind === 'commitment') !== (row.kind === 'commitment')) return 0
  const sameLine = item.lines.some(line => lines.has(line))
  const sameThing = sameLine && row.kind === item.kind && THINGS.includes(row.kind)
  const sameSubject = [row.subject_id, row.original_subject_id].some(id => item.subjectIds.includes(id))
  if (!sameSubject && !sameThing) return 0
  const samePredicate =
    sameThing || item.kind === 'commitment' || likePredicates(item.predicate).includes(row.predicate)
  if (!sameLine && !samePredicate) return 0
  const known = promiseTerms(rowValue(row), item.names)
  const isSame = isSameValue(rowValue(row), item.object ?? item.statement)
  const wording = isSame ? 1 : (tokenOverlap(terms, known) + tokenOverlap(known, terms)) / 2
  if (!(sameLine && samePredicate && !besideRemoved) && wording < SAME_PROMISE) return 0
  // what the user corrected may differ from what was said
  if (
    !(sameLine && row.sticky) &&
    !haveSameMarks({ ...item, text: wordingOf(item.statement, item.object) }, promisedBy(row))
  )
    return 0
  return Number(sameLine) * 2 + Number(samePredicate) + Number(sameSubject) + wording
}
