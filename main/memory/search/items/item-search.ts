/*
 * Searches the stored items for a question. Up to four ranked lists, by words, entities, projects
 * and the kinds that suit the intent, are fused into one ranking, whose signals tell which lists
 * an item came from. The best are then loaded and checked against the question's terms and names
 * and against the meetings they come from. What remains is sorted again, with the fused score
 * weighted by how far the item can be relied on.
 */
import type { MemoryItem } from '../../../../common/memory/records.ts'
import type { QueryIntent, TimeRange } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import { fuseRanks, type RankList } from '../../../../common/search/rank-fusion.ts'
import { tokenize } from '../../../../common/search/tokenize.ts'
import { distinctValues } from '../../../../common/values.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { EvidenceRow, ItemRow, MeetingRow } from '../../db/row-types.ts'
import { pruneCommonTerms } from '../../rows/common-terms.ts'
import { getEntityRow } from '../../rows/entities.ts'
import { evidenceForTarget } from '../../rows/evidence.ts'
import { getItemRow } from '../../rows/items.ts'
import { intentItemKinds } from '../question/intents.ts'
import { coreSatisfied, countTermHits, reachesTerms } from '../question/term-hits.ts'
import { coreTerms, foldQuestionText, isCjkText, queryStems, quotedOrQuery } from '../question/terms.ts'

interface ItemSearchRequest {
  query: string
  content: readonly string[]
  entityIds: ReadonlySet<string>
  projectIds: ReadonlySet<string>
  intent: QueryIntent
  meetingById: ReadonlyMap<string, Pick<MeetingRow, 'date' | 'excluded'>>
  /**
   * When set, an item with meetings needs at least one dated within it; null lets any date
   * through.
   */
  hardRange: TimeRange | null
}

/**
 * Limits each list and then the fused ranking. The cut comes before the checks, so a search can
 * return fewer even if more items would fit.
 */
const MOST = 200

/**
 * Shared by itemMatchesContent and fitsQuestion, so that both count hits in the same words.
 */
function itemTokens(statement: string, objectText: string | null, predicate: string): string[] {
  return tokenize(foldQuestionText(`${statement} ${objectText ?? ''} ${predicate}`))
}

/** Whether an item is evidence for a question with these content terms. */
export function itemMatchesContent(item: MemoryItem, content: readonly string[]): boolean {
  // Without content terms there is nothing to rule an item out by.
  if (content.length === 0) return true
  const core = coreTerms(content)
  return coreSatisfied(
    countTermHits(core, itemTokens(item.statement, item.objectText, item.predicate)),
    core.length,
  )
}

/** The items that fit a question, best first. */
export function searchItems(db: MemoryDb, request: ItemSearchRequest): ItemRow[] {
  return fuseRanks(rankedLists(db, request))
    .slice(0, MOST)
    .flatMap(({ id, score, signals }) => {
      const row = getItemRow(db, id)
      if (!row || row.subject_id.startsWith('ambiguous:') || !fitsQuestion(row, signals, request)) return []
      if (getEntityRow(db, row.subject_id)?.archived) return []
      const evidence = evidenceForTarget(db, 'item', id)
      if (!comesFromScope(evidence, request)) return []
      // A verified item stated by the user with confidence 0.9 gets 1.2 × 1.1 × 1.4, about 1.85
      // times its fused score. The 0.5 added to the confidence keeps an item of confidence 0 in
      // the ranking.
      const trust =
        (row.origin === 'user_stated' ? 1.2 : 1) * (evidence.some(({ verified }) => verified) ? 1.1 : 1)
      return { row, score: score * trust * (0.5 + row.confidence) }
    })
    .sort((a, b) => b.score - a.score)
    .map(({ row }) => row)
}

function rankedLists(
  db: MemoryDb,
  { query, content, entityIds, projectIds, intent }: ItemSearchRequest,
): RankList[] {
  // The unary plus keeps SQLite from using an index on status, which leaves the choice to the
  // other conditions.
  const searched = `+status IN ('active', 'completed', 'superseded')`
  const newest = (columns: string[], values: Iterable<string>) => {
    // Without ids the query is skipped. Otherwise the same list is bound once for each column.
    const list = idList(values)
    if (list === '[]') return []
    return db.column(
      `SELECT id FROM items WHERE ${searched} AND (${columns.map(column => `${column} IN ${ID_LIST}`).join(' OR ')})
       ORDER BY observed_at DESC LIMIT ${MOST}`,
      ...columns.map(() => list),
    )
  }
  const count = db.memo('search:item-count', () => db.scalar('SELECT COUNT(*) FROM items') ?? 0)
  // Can come out empty once common terms are pruned; the word list is then left empty instead of
  // running MATCH on nothing.
  const match = quotedOrQuery(pruneCommonTerms(db, 'items_vocab', count, queryStems(query, content)))
  const byWords = `SELECT id FROM items_fts JOIN items ON rid = items_fts.rowid
                   WHERE items_fts MATCH ? AND ${searched} ORDER BY rank LIMIT ${MOST}`
  return [
    { signal: 'bm25', ids: match ? db.column(byWords, match) : [] },
    {
      signal: 'entity',
      ids: newest(['subject_id', 'owner_id', 'counterparty_id', 'object_entity_id'], entityIds),
    },
    { signal: 'project', ids: newest(['context_project_id', 'subject_id'], projectIds) },
    { signal: 'item', ids: newest(['kind'], intentItemKinds(intent)) },
  ]
}

/** What the user stated has no meeting, and so no date to be ruled out by. */
function comesFromScope(evidence: EvidenceRow[], { meetingById, hardRange }: ItemSearchRequest): boolean {
  const meetings = distinctValues(evidence.map(row => row.meeting_id)).map(id => meetingById.get(id))
  if (meetings.length === 0) return true
  // One meeting that isn't excluded is enough to keep the item. A meeting missing from the map
  // doesn't count as excluded, but it can't satisfy a date range either.
  if (meetings.every(meeting => meeting?.excluded)) return false
  return !hardRange || meetings.some(meeting => meeting && dateInRange(meeting.date, hardRange))
}

function fitsQuestion(
  row: ItemRow,
  signals: string[],
  { query, content, entityIds }: ItemSearchRequest,
): boolean {
  const named = entityIds.size > 0
  const entityMatch = [row.subject_id, row.owner_id, row.counterparty_id, row.object_entity_id].some(
    id => id && entityIds.has(id),
  )
  // With no content terms, a question that names somebody still needs an item tied to them or to
  // the project.
  if (content.length === 0) return !named || entityMatch || signals.includes('project')
  const hits = countTermHits(content, itemTokens(row.statement, row.object_text, row.predicate))
  const hasTerm = hits.exact + hits.synonym > 0
  const kindHit = signals.includes('item')
  // A Japanese question can hardly share words with a statement in Latin script, so there the
  // entity match is enough by itself.
  if (entityMatch) return hasTerm || kindHit || (isCjkText(query) && !isCjkText(row.statement))
  // Asks for two terms, or for one if the question has just one.
  if (reachesTerms(hits, Math.min(2, content.length))) return true
  // A single hit is enough only for a question of up to two terms that names nobody. With four
  // terms and one hit, the item needs a kind that suits the intent.
  return !named && (kindHit || (hasTerm && content.length <= 2))
}
