import type {
  SearchCoverage,
  SearchRequest,
  SearchResult,
  SearchSignal,
  SearchStatus,
} from '../../../../common/memory/search.ts'
import { fuseRanks, inTurn } from '../../../../common/search/rank-fusion.ts'
import { distinctById, distinctValues } from '../../../../common/values.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { yieldToEventLoop } from '../../db/time-slices.ts'
import { newestFirst } from '../../db/times.ts'
import type { NameResolver } from '../../rows/names.ts'
import { itemEvidence, MOST_ITEMS } from './item-evidence.ts'
import { type Question, readQuestion } from './question.ts'
import { readScope } from './scope.ts'
import { passageFromSegment } from './segment-rows.ts'
import {
  bm25Signal,
  endsSignal,
  entityLinks,
  inOrderOf,
  phraseSignal,
  projectSegments,
  ridsOf,
  semanticSignal,
  softDateSignal,
} from './signals.ts'
import { isSure, type PassageCandidate, weighPassages } from './weigh.ts'

export interface SearchDeps {
  db: MemoryDb
  names: NameResolver
  semantic: {
    enabled: boolean
    model: string | null
    /** Null when the embedding failed or took too long. */
    embedQuery?: (question: string) => Promise<ArrayLike<number> | null>
  }
}

/**
 * The passages of the user's meetings that most likely answer a question, best first. Eight signals propose segments,
 * and their lists are fused. The question's words and names then only order them and tell how sure the search is.
 *
 * "Who is away in March?" may have been answered in February, so other times follow those that the question names.
 */
export async function searchPassages(deps: SearchDeps, request: SearchRequest): Promise<SearchResult> {
  const question = readQuestion(deps, request)
  const result = await searchFor(deps, request, question)
  if (question.firmRange?.source !== 'parsed') return result
  return withOtherTimes(result, await searchFor(deps, request, { ...question, firmRange: null }), question)
}

function withOtherTimes(
  inRange: SearchResult,
  anyTime: SearchResult,
  { limit, month }: Question,
): SearchResult {
  const found = new Map(
    [anyTime, inRange].flatMap(({ passages, passageRids }) => passages.map((p, i) => [passageRids[i]!, p])),
  )
  const sureRids = ({ passageRids }: SearchResult) => passageRids.filter(rid => isSure(found.get(rid)!))
  // "I'm away in January" is as much about January as what was said then
  const ofTime = inTurn([
    sureRids(inRange),
    sureRids(anyTime).filter(rid => month && namesMonth(found.get(rid)!.text, month)),
  ])
  const rids = distinctValues([
    ...ofTime,
    ...sureRids(anyTime),
    ...inTurn([inRange.passageRids, anyTime.passageRids]),
  ]).slice(0, limit)
  return {
    ...(inRange.status === 'found' ? inRange : anyTime),
    passages: rids.map((rid, i) => {
      const passage = found.get(rid)!
      // also first where several searches are put together
      return { ...passage, key: `S${i + 1}`, score: passage.score + (ofTime.includes(rid) ? 1 : 0) }
    }),
    passageRids: rids,
    items: distinctById([...inRange.items, ...anyTime.items]).slice(0, MOST_ITEMS),
    coverage: anyTime.coverage,
    timeRange: null,
    tookMs: inRange.tookMs + anyTime.tookMs,
  }
}

/** With its capital letter, or "may" and "march" would be verbs. */
function namesMonth(text: string, month: string): boolean {
  return new RegExp(`(?<!\\w)${month[0]!.toUpperCase()}${month.slice(1)}`).test(text.normalize('NFKC'))
}

async function searchFor(
  deps: SearchDeps,
  request: SearchRequest,
  question: Question,
): Promise<SearchResult> {
  const { db } = deps
  const start = performance.now()
  await yieldToEventLoop()
  const scope = await readScope(db, request, question.firmRange)
  const phrase = await phraseSignal(db, question, scope)
  await yieldToEventLoop()
  const bm25 = await bm25Signal(db, question, scope)
  await yieldToEventLoop()
  const semantic = await semanticSignal(deps, question, scope)
  await yieldToEventLoop()
  const links = inOrderOf(bm25, await entityLinks(db, question, scope))
  await yieldToEventLoop()
  const project = inOrderOf(bm25, await projectSegments(db, question, scope))
  await yieldToEventLoop()
  const date = softDateSignal([...bm25, ...phrase], question, scope)
  const ends = await endsSignal(db, question, scope)
  await yieldToEventLoop()
  const items = itemEvidence(deps, question, scope, request.includeItems !== false)
  await yieldToEventLoop()
  const anchors = new Set([...ends, ...items.anchors])
  const lists: Array<[SearchSignal, number[]]> = [
    ['phrase', ridsOf(phrase)],
    ['bm25', ridsOf(bm25)],
    ['semantic', [...semantic.scores.keys()]],
    ['entity', ridsOf(links.filter(({ role }) => role === 'mentioned'))],
    ['speaker', ridsOf(links.filter(({ role }) => role === 'speaker'))],
    ['project', ridsOf(project)],
    ['date', distinctValues([...ends, ...date])],
    ['item', items.rids],
  ]
  const fused = fuseRanks(lists.map(([signal, rids]) => ({ signal, ids: rids.map(String) })))
  const weighed = await weighPassages(deps, fused, {
    question,
    scope,
    semanticScores: semantic.scores,
    supported: items.supported,
    anchors,
  })
  await yieldToEventLoop()

  // beside nothing of use, they would only mislead
  const isFound = items.hits > 0 || weighed.some(({ fit }) => fit === 'sure' || fit === 'partly')
  const related = isFound ? weighed : weighed.filter(({ fit }) => fit !== 'unrelated')
  const selected = selectPassages(related, question, anchors)
  const coverage = {
    ...scope.counts,
    droppedForBudget: weighed.filter(candidate => candidate.fit === 'sure' && !selected.includes(candidate))
      .length,
    semantic: semantic.state,
  }
  const evidenceHits = selected.filter(({ fit }) => fit === 'sure').length + items.hits
  const decisive = question.phrases.length > 0 || question.entities.some(({ status }) => status === 'unique')
  return {
    status: isFound ? 'found' : statusOfNothing(coverage, decisive),
    passages: selected.map(({ segment, meeting, score, signals }, i) =>
      passageFromSegment(db, segment, meeting, `S${i + 1}`, score, signals),
    ),
    passageRids: selected.map(({ segment }) => segment.rid),
    items: items.items,
    coverage,
    resolvedEntities: question.entities.map(({ name, status, candidates }) => ({ name, status, candidates })),
    timeRange: question.firmRange ?? question.softRange,
    tookMs: Math.round(performance.now() - start),
    queryEntities: question.entities,
    intent: question.intent,
    softRange: question.softRange,
    evidenceHits,
  }
}

/** "Nothing found" is said only by a search that could look everywhere. */
function statusOfNothing(coverage: SearchCoverage, isDecisive: boolean): SearchStatus {
  const isIndexed = coverage.indexedInScope === coverage.meetingsInScope
  return isIndexed && (coverage.semantic !== 'partial' || isDecisive) ? 'nothing_found' : 'incomplete'
}

/** The best, and all anchors. "When did we first…" begins with the oldest of the thirty best. */
function selectPassages(
  weighed: PassageCandidate[],
  { intent, limit, core, entityIds }: Question,
  anchorRids: ReadonlySet<number>,
): PassageCandidate[] {
  const sure = weighed.filter(({ fit }) => fit === 'sure')
  const anchors = weighed.filter(({ segment }) => anchorRids.has(segment.rid))
  // "What about Omar?" is also answered by what others said of him, which his own words would crowd out
  if (core.length === 0 && entityIds.size > 0)
    anchors.push(
      ...sure.filter(({ signals }) => !signals.includes('speaker')).slice(0, Math.floor(limit / 2)),
    )
  const oldest = [...new Set([...anchors, ...sure.slice(0, 30)])].sort((a, b) =>
    newestFirst(b.meeting.date, a.meeting.date),
  )
  const inOrder = intent === 'first_time' ? [...new Set([...oldest, ...weighed])] : weighed
  const chosen = new Set([...new Set([...anchors, ...inOrder])].slice(0, limit))
  return inOrder.filter(candidate => chosen.has(candidate))
}
