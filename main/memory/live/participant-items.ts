import { DAY_MS } from '../../../common/clock.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { tokenize, tokenOverlap } from '../../../common/search/tokenize.ts'
import type { ReadContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { ITEM_NOT_EXCLUDED } from '../rows/evidence.ts'
import { meetingProjectIds } from '../rows/meetings.ts'
import { itemView } from '../rows/record-views.ts'
import { itemRelevance } from '../search/items/item-relevance.ts'

/** By item id: how close it is to what is being said. Items without a vector are missing. */
export type ItemSimilarity = (itemIds: readonly string[]) => Promise<ReadonlyMap<string, number>>

interface Topic {
  tokens: readonly string[]
  projectId: string | null
  similarity: ItemSimilarity | null
}

/** Overdue ones first, then those talked about last. */
export function openCommitmentsOf({ db, names }: ReadContext, personId: string): MemoryItem[] {
  const lastHeard = ({ evidence, observedAt }: MemoryItem) =>
    [observedAt, ...evidence.map(({ meetingDate }) => meetingDate)].sort(newestFirst)[0]
  const overdue = (item: MemoryItem) => Number(item.commitmentState === 'overdue')
  return db
    .all<ItemRow>(
      `SELECT * FROM items WHERE kind = 'commitment' AND status = 'active'
       AND (owner_id = ?1 OR counterparty_id = ?1 OR subject_id = ?1) AND ${ITEM_NOT_EXCLUDED}
       ORDER BY observed_at DESC LIMIT 40`,
      personId,
    )
    .map(row => itemView(db, row, names))
    .filter(({ commitmentState }) => commitmentState !== 'likely_done')
    .sort(
      (a, b) =>
        overdue(b) - overdue(a) ||
        newestFirst(lastHeard(a), lastHeard(b)) ||
        newestFirst(b.dueDate ?? '9999', a.dueDate ?? '9999'),
    )
}

/** What is known of somebody, by how much it matters to the talk now. */
export async function itemsAbout({ db, names }: ReadContext, personId: string, topic: Topic, limit: number) {
  const rows = db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND status = 'active' AND kind <> 'commitment'
     AND ${ITEM_NOT_EXCLUDED} ORDER BY observed_at DESC LIMIT 300`,
    personId,
  )
  const similarity = await topic.similarity?.(rows.map(({ id }) => id))
  const score = (row: ItemRow) => {
    const ageDays = (Date.now() - Date.parse(row.observed_at)) / DAY_MS
    return itemRelevance({
      ...row,
      ageDays: Number.isNaN(ageDays) ? 365 : ageDays,
      topicSimilarity: similarity?.get(row.id) ?? null,
      projectScope: projectScope(db, row, topic.projectId),
      userStated: row.origin === 'user_stated',
      lexicalOverlap: tokenOverlap(tokenize(`${row.statement} ${row.object_text ?? ''}`), topic.tokens),
    })
  }
  const ranked = rows
    .map(row => ({ row, score: score(row) }))
    .sort((a, b) => b.score - a.score)
    .map(({ row }) => row)
  const isUnresolved = ({ kind }: ItemRow) => kind === 'open_question' || kind === 'objection'
  const towardsThem = db.all<ItemRow>(
    `SELECT * FROM items WHERE counterparty_id = ?1 AND subject_id <> ?1 AND status = 'active'
     AND kind IN ('price', 'decision', 'fact', 'preference') AND ${ITEM_NOT_EXCLUDED} ORDER BY observed_at DESC LIMIT 20`,
    personId,
  )
  const view = (row: ItemRow) => itemView(db, row, names)
  return {
    unresolved: ranked.filter(isUnresolved).slice(0, 3).map(view),
    relevantItems: [...ranked.filter(row => !isUnresolved(row)), ...towardsThem].slice(0, limit).map(view),
  }
}

function projectScope(
  db: MemoryDb,
  { context_project_id, source_meeting_id }: ItemRow,
  activeId: string | null,
) {
  if (!activeId) return null
  const projects = context_project_id ? [context_project_id] : meetingProjectIds(db, source_meeting_id ?? '')
  if (projects.length === 0) return null
  return projects.includes(activeId) ? 'active' : 'other'
}
