/*
 * Picks what is worth saying about one participant. openCommitmentsOf orders the promises that are
 * still open, and itemsAbout ranks everything else by its relevance to the talk, asking
 * projectScope how each item relates to the project at hand. Both leave the stored rows alone and
 * return views, and itemsAbout skips what is excluded in its queries.
 */
import { DAY_MS } from '../../../common/clock.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { tokenize, tokenOverlap } from '../../../common/search/tokenize.ts'
import type { ReadContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { isOpenKind } from '../review/ended-value.ts'
import { ITEM_NOT_EXCLUDED } from '../rows/evidence.ts'
import { meetingProjectIds } from '../rows/meetings.ts'
import { itemView } from '../rows/record-views.ts'
import { itemRelevance } from '../search/items/item-relevance.ts'
import { openCommitments } from '../search/items/open-commitments.ts'
import { int8Cosine, type QuantizedVector } from '../vectors/quantize.ts'
import { readVector } from '../vectors/vector-store.ts'

interface Topic {
  tokens: readonly string[]
  /** What is being said, embedded. */
  talk: QuantizedVector | null
  projectId: string | null
}

/** Overdue ones first, then those talked about last. */
export function openCommitmentsOf(read: ReadContext, personId: string): MemoryItem[] {
  const lastHeard = ({ evidence, observedAt }: MemoryItem) =>
    [observedAt, ...evidence.map(({ meetingDate }) => meetingDate)].sort(newestFirst)[0]
  const overdue = (item: MemoryItem) => Number(item.commitmentState === 'overdue')
  // The last comparison has its arguments swapped, so the earliest due date comes first. A
  // commitment with no date counts as the year 9999 and goes last.
  return openCommitments(read, personId)
    .filter(({ commitmentState }) => commitmentState !== 'likely_done')
    .sort(
      (a, b) =>
        overdue(b) - overdue(a) ||
        newestFirst(lastHeard(a), lastHeard(b)) ||
        newestFirst(b.dueDate ?? '9999', a.dueDate ?? '9999'),
    )
}

/** What is known of somebody, by how much it matters to the talk now. */
export function itemsAbout({ db, names }: ReadContext, personId: string, topic: Topic, limit: number) {
  // Only the 300 latest items are scored, so an older one cannot surface however well it fits the
  // talk.
  const rows = db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND status = 'active' AND kind <> 'commitment'
     AND ${ITEM_NOT_EXCLUDED} ORDER BY observed_at DESC LIMIT 300`,
    personId,
  )
  const score = (row: ItemRow) => {
    const vector = topic.talk && readVector(db, 'item', row.id)
    // A date that cannot be parsed gives NaN, which would upset the sort; such an item counts as a
    // year old instead.
    const ageDays = (Date.now() - Date.parse(row.observed_at)) / DAY_MS
    return itemRelevance({
      ...row,
      ageDays: Number.isNaN(ageDays) ? 365 : ageDays,
      topicSimilarity: topic.talk && vector && int8Cosine(topic.talk, vector),
      projectScope: projectScope(db, row, topic.projectId),
      userStated: row.origin === 'user_stated',
      lexicalOverlap: tokenOverlap(tokenize(`${row.statement} ${row.object_text ?? ''}`), topic.tokens),
    })
  }
  const ranked = rows
    .map(row => ({ row, score: score(row) }))
    .sort((a, b) => b.score - a.score)
    .map(({ row }) => row)
  // These are statements about others that are directed at this person. They are not scored but
  // appended after the ranked ones, newest first, so the limit cuts them first: with a limit of 5
  // and 4 ranked items, one of them gets in.
  const towardsThem = db.all<ItemRow>(
    `SELECT * FROM items WHERE counterparty_id = ?1 AND subject_id <> ?1 AND status = 'active'
     AND kind IN ('price', 'decision', 'fact', 'preference') AND ${ITEM_NOT_EXCLUDED} ORDER BY observed_at DESC LIMIT 20`,
    personId,
  )
  const view = (row: ItemRow) => itemView(db, row, names)
  return {
    unresolved: ranked
      .filter(({ kind }) => isOpenKind(kind))
      .slice(0, 3)
      .map(view),
    relevantItems: [...ranked.filter(({ kind }) => !isOpenKind(kind)), ...towardsThem]
      .slice(0, limit)
      .map(view),
  }
}

function projectScope(
  db: MemoryDb,
  { context_project_id, source_meeting_id }: ItemRow,
  activeId: string | null,
) {
  if (!activeId) return null
  // The item's own project decides; the projects of the meeting it came from are asked only when
  // it has none.
  const projects = context_project_id ? [context_project_id] : meetingProjectIds(db, source_meeting_id ?? '')
  // An item tied to no project is neutral, which is not the same as belonging to another project.
  if (projects.length === 0) return null
  return projects.includes(activeId) ? 'active' : 'other'
}
