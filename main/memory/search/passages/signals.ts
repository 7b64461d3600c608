/*
 * Proposes segments for a question in several independent ways: exact phrases, words, first or
 * latest mentions, meaning, linked entities, projects and a soft date. All of them work within the
 * scope that was read before. The text signals query the full-text index, the semantic one
 * compares vectors, and the links start from the newest linked meetings. The word matches should
 * be found first, because `inOrderOf` ranks links and project segments by them and the soft date
 * picks from rows already found. The resulting lists of row ids are meant to be fused by rank, so
 * their order matters.
 */
import type { SearchCoverage } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import { ftsPhraseQuery, lightStem } from '../../../../common/search/full-text.ts'
import { distinctValues } from '../../../../common/values.ts'
import { ID_LIST, idList } from '../../db/id-list.ts'
import type { MemoryDb, SqlValue } from '../../db/memory-db.ts'
import { timeSlices } from '../../db/time-slices.ts'
import { normalizeQuoteText } from '../../prompts/quotes.ts'
import { pruneCommonTermsAsync } from '../../rows/common-terms.ts'
import { quantizeVector } from '../../vectors/quantize.ts'
import { vectorSearch } from '../../vectors/vector-search.ts'
import type { VectorOwner } from '../../vectors/vector-store.ts'
import { contentTerms, coreTerms, queryStems, quotedOrQuery } from '../question/terms.ts'
import type { Question } from './question.ts'
import type { Scope } from './scope.ts'
import type { SearchDeps } from './search-passages.ts'
import { fetchSegments, type SegmentRef } from './segment-rows.ts'

/** The ways in which segments are proposed for a question. Each returns its best first. */

const MOST_PER_SIGNAL = 200
const MOST_MEETINGS = 200
/** From so many segment vectors on, the meetings' summaries choose where to look. */
const PREFILTER_FROM = 20_000
/**
 * The Japanese words stand outside `\b`, which knows ASCII word characters only. With the `g` flag
 * `replace` removes all occurrences, while `search` ignores `lastIndex`; `test` would carry it
 * from one call to the next.
 */
const FIRST = /\b(?:first|originally|initially)\b|最初|初めて|はじめて|当初/gi
const LAST = /\b(?:last|latest|most recent(?:ly)?|news|updates?|where do we stand)\b|前回|最近|最新/gi

/**
 * `off` means that no semantic search was possible, `partial` that it failed or that some meetings
 * in scope have no current vectors.
 */
interface SemanticSignal {
  state: SearchCoverage['semantic']
  /** The cosine of each segment, best first. */
  scores: Map<number, number>
}

export type SegmentLink = SegmentRef & { role: 'speaker' | 'mentioned' }

/** The scope applies before the limit, or the matches of a long history would crowd out those of "yesterday". */
function bestMatches<Row extends SegmentRef>(
  db: MemoryDb,
  scope: Scope,
  columns: string,
  match: string,
): Promise<Row[]> {
  // When the scope leaves nothing out, the subquery is dropped, and so is its bound list: both
  // must hang on the same condition.
  const isNarrowed = scope.meetings.size < scope.all.size
  // the "+" keeps it one full-text query, not one for each segment
  const inScope = `AND +rowid IN (SELECT rid FROM segments WHERE meeting_id IN ${ID_LIST})`
  // SQLite's bm25() is lower for better matches, so ascending order is best first. The outer query
  // sorts again because a join need not keep the inner order.
  return db.allAsync<Row>(
    `SELECT ${columns} FROM (
       SELECT rowid, bm25(segments_fts) AS score FROM segments_fts WHERE segments_fts MATCH ? ${isNarrowed ? inScope : ''}
       ORDER BY score LIMIT 1000
     ) f JOIN segments s ON s.rid = f.rowid ORDER BY f.score`,
    match,
    ...(isNarrowed ? [idList(scope.meetings.keys())] : []),
  )
}

/**
 * A segment can come several times, once for each link. Duplicates go before the cut, or they
 * would use up places.
 */
export const ridsOf = (rows: readonly SegmentRef[]) =>
  [...new Set(rows.map(({ rid }) => rid))].slice(0, MOST_PER_SIGNAL)

/**
 * The index proposes candidates and a comparison of the normalized text then confirms them.
 * Matches of an earlier phrase stay ahead of those of a later one, and a segment found twice keeps
 * its first place.
 */
export async function phraseSignal(db: MemoryDb, { phrases }: Question, scope: Scope): Promise<SegmentRef[]> {
  const giveWay = timeSlices(db, 10)
  const found = new Map<number, SegmentRef>()
  for (const phrase of phrases) {
    await giveWay()
    const match = ftsPhraseQuery(phrase)
    if (!match) continue
    const wanted = normalizeQuoteText(phrase)
    for (const row of await bestMatches<SegmentRef & { text: string }>(
      db,
      scope,
      'rid, meeting_id, text',
      match,
    )) {
      // An unnarrowed query may return a segment whose meeting the scope doesn't hold, so the
      // lookup can fail.
      const meeting = scope.meetings.get(row.meeting_id)
      if (meeting && normalizeQuoteText(`${meeting.title}\n${row.text}`).includes(wanted))
        found.set(row.rid, row)
      // The map grows by at most one per row, so the test for equality can't miss the limit.
      if (found.size === MOST_PER_SIGNAL) return [...found.values()]
      await giveWay()
    }
  }
  return [...found.values()]
}

export async function bm25Signal(
  db: MemoryDb,
  { text, words }: Question,
  scope: Scope,
): Promise<SegmentRef[]> {
  // `endsSignal` uses the same memo key, so both must count the same rows.
  const segments = await countOf(db, 'search:segment-count', 'segments')
  const terms = await pruneCommonTermsAsync(db, 'segments_vocab', segments, queryStems(text, words))
  const match = quotedOrQuery(terms)
  const rows = match ? await bestMatches(db, scope, 'rid, meeting_id', match) : []
  return rows.filter(row => scope.meetings.has(row.meeting_id)).slice(0, MOST_PER_SIGNAL)
}

/**
 * "What is the latest on the canteen?", "When did we first mention it?": the newest or the oldest that hold its rarest
 * words, since the best of hundreds of matches may be neither.
 */
export async function endsSignal(db: MemoryDb, { text, limit }: Question, scope: Scope): Promise<number[]> {
  // A space takes the place of each match, so the words around it don't run together. If the text
  // comes back unchanged, the question asked for neither end and the signal stays empty.
  const topic = text.replace(FIRST, ' ').replace(LAST, ' ')
  const terms = coreTerms(contentTerms(topic)).map(lightStem)
  if (topic === text || terms.length === 0) return []
  const segments = await countOf(db, 'search:segment-count', 'segments')
  const rarest = await pruneCommonTermsAsync(db, 'segments_vocab', segments, terms, 2, 0)
  // The terms are joined with AND, so a segment must hold all of them. If the question has words
  // of both kinds, the oldest win. A limit of 20 gives floor(20 / 8) = 2 segments, and a limit
  // below 8 gives none.
  const rows = await db.allAsync<SegmentRef>(
    `SELECT s.rid, meeting_id FROM segments_fts JOIN segments s ON s.rid = segments_fts.rowid JOIN meetings m ON m.id = meeting_id
     WHERE segments_fts MATCH ? AND +meeting_id IN ${ID_LIST} ORDER BY date ${text.search(FIRST) >= 0 ? 'ASC' : 'DESC'} LIMIT ?`,
    rarest.map(term => `"${term}"`).join(' AND '),
    idList(scope.meetings.keys()),
    Math.floor(limit / 8),
  )
  return ridsOf(rows)
}

export async function semanticSignal(
  { db, semantic }: SearchDeps,
  { text }: Question,
  scope: Scope,
): Promise<SemanticSignal> {
  const { enabled, model, embedQuery } = semantic
  if (!enabled || !model || !embedQuery || !text) return { state: 'off', scores: new Map() }
  const embedding = await embedQuery(text)
  // Not `off`: the search was wanted but couldn't run, so an empty result may have to be reported
  // as incomplete.
  if (!embedding) return { state: 'partial', scores: new Map() }
  const nearest = (ownerType: VectorOwner, ids: Iterable<string>) =>
    vectorSearch(db, quantizeVector(embedding), {
      ownerType,
      model,
      meetingIds: new Set(ids),
      k: MOST_PER_SIGNAL,
    })
  // The count differs by model, so the model is part of the memo key.
  const vectors = await countOf(
    db,
    `search:segment-vectors:${model}`,
    `vectors WHERE owner_type = 'segment' AND model = ?`,
    model,
  )
  const summaries = vectors >= PREFILTER_FROM ? await nearest('summary', scope.meetings.keys()) : []
  // The owner ids of summaries are passed on as meeting ids. Below the threshold, or when no
  // summary matches, the whole scope is searched.
  const hits = await nearest(
    'segment',
    summaries.length ? summaries.map(hit => hit.ownerId) : scope.meetings.keys(),
  )
  const { embeddedInScope, meetingsInScope } = scope.counts
  // Meetings that aren't indexed yet count as in scope, so one of them is enough for `partial`.
  // The map keeps the order of the hits, and owner ids that aren't plain digits can't be row ids
  // and are dropped.
  return {
    state: embeddedInScope === meetingsInScope ? 'complete' : 'partial',
    scores: new Map(
      hits
        .filter(hit => hit.score > 0 && /^\d+$/.test(hit.ownerId))
        .map(hit => [Number(hit.ownerId), hit.score]),
    ),
  }
}

/** Where the entities asked about speak or are mentioned, in their newest meetings. */
export async function entityLinks(
  db: MemoryDb,
  { entityIds }: Question,
  scope: Scope,
): Promise<SegmentLink[]> {
  return fetchSegments<SegmentLink>(
    db,
    await linkedMeetings(db, scope, `meeting_entities WHERE entity_id`, entityIds),
    // the "+" makes SQLite start from the meetings, not from everything that the entity ever said
    meetings => `SELECT rid, meeting_id, role FROM segments JOIN segment_entities ON segment_rid = rid
                 WHERE meeting_id IN ${meetings} AND +entity_id IN ${ID_LIST}`,
    idList(entityIds),
  )
}

export async function projectSegments(
  db: MemoryDb,
  { projectIds }: Question,
  scope: Scope,
): Promise<SegmentRef[]> {
  // This takes all segments of the linked meetings, whatever they say. The caller therefore puts
  // word matches first before the list is cut.
  return fetchSegments(
    db,
    await linkedMeetings(db, scope, `meeting_projects WHERE status = 'active' AND project_id`, projectIds),
    meetings => `SELECT rid, meeting_id FROM segments WHERE meeting_id IN ${meetings}`,
  )
}

/** Those that the words found come first, in that order; the others keep theirs. */
export function inOrderOf<T extends SegmentRef>(bm25: readonly SegmentRef[], rows: readonly T[]): T[] {
  // Rows that the words didn't find share the position after the last, and the stable sort keeps
  // their order. With word matches 7, 3 and rows 5, 3, 7 the result is 7, 3, 5.
  const positions = new Map(bm25.map(({ rid }, position) => [rid, position]))
  const positionOf = ({ rid }: T) => positions.get(rid) ?? bm25.length
  return rows.toSorted((a, b) => positionOf(a) - positionOf(b))
}

/**
 * Adds no new segments, but lists found ones again, which lifts them in the fusion. The rows must
 * come from the scope, since their meeting is looked up without a check.
 */
export function softDateSignal(rows: readonly SegmentRef[], { softRange }: Question, scope: Scope): number[] {
  if (!softRange) return []
  return distinctValues(
    rows.filter(row => dateInRange(scope.all.get(row.meeting_id)!.date, softRange)).map(({ rid }) => rid),
  )
}

/**
 * `links` goes into the SQL as it is and must end right before `IN`, so pass fixed text; the ids
 * are bound. More meetings are read than are kept, as some may fall outside the scope.
 */
async function linkedMeetings(
  db: MemoryDb,
  scope: Scope,
  links: string,
  ids: ReadonlySet<string>,
): Promise<string[]> {
  if (ids.size === 0) return []
  const rows = await db.allAsync<{ id: string }>(
    `SELECT id FROM meetings WHERE id IN (SELECT meeting_id FROM ${links} IN ${ID_LIST}) ORDER BY date DESC LIMIT 600`,
    idList(ids),
  )
  return rows
    .map(({ id }) => id)
    .filter(id => scope.meetings.has(id))
    .slice(0, MOST_MEETINGS)
}

/**
 * `rows` is a table name with an optional WHERE. A COUNT without GROUP BY returns one row even for
 * an empty table. Whatever changes the count must be in `memoKey`.
 */
function countOf(db: MemoryDb, memoKey: string, rows: string, ...values: SqlValue[]): Promise<number> {
  return db.memo(memoKey, async () => {
    const [row] = await db.allAsync<{ count: number }>(`SELECT COUNT(*) AS count FROM ${rows}`, ...values)
    return row!.count
  })
}
