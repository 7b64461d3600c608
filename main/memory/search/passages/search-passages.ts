import type {
  SearchCoverage,
  SearchRequest,
  SearchResult,
  SearchSignal,
  SearchStatus,
} from '../../../../common/memory/search.ts'
import { fuseRanks } from '../../../../common/search/rank-fusion.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { yieldToEventLoop } from '../../db/time-slices.ts'
import { newestFirst } from '../../db/times.ts'
import type { NameResolver } from '../../rows/names.ts'
import { dropGenericVerbs } from '../question/terms.ts'
import { itemEvidence } from './item-evidence.ts'
import { type Question, readQuestion } from './question.ts'
import { readScope } from './scope.ts'
import { passageFromSegment } from './segment-rows.ts'
import {
  bm25Signal,
  entityLinks,
  inOrderOf,
  nameMentions,
  phraseSignal,
  projectSegments,
  ridsOf,
  semanticSignal,
  softDateSignal,
} from './signals.ts'
import { type PassageCandidate, weighPassages } from './weigh.ts'

export interface SearchDeps {
  db: MemoryDb
  nowIso: string
  names: NameResolver
  semantic: {
    enabled: boolean
    model: string | null
    /** Null when the embedding failed or took too long. */
    embedQuery?: (question: string) => Promise<ArrayLike<number> | null>
  }
  /** Told each stage and the milliseconds since the one before. */
  trace?: (stage: string, ms: number) => void
}

/**
 * The passages of the user's meetings that most likely answer a question, best first. Eight signals propose segments,
 * and their lists are fused. The question's words and names then only order them and tell how sure the search is.
 *
 * A date may have been misread, so what is found nowhere under it is looked for without it.
 */
export async function searchPassages(deps: SearchDeps, request: SearchRequest): Promise<SearchResult> {
  const question = readQuestion(deps, request)
  const result = await searchFor(deps, request, question)
  const { core, firmRange } = question
  if (result.status === 'found' || firmRange?.source !== 'parsed' || dropGenericVerbs(core).length === 0)
    return result
  const wider = await searchFor(deps, request, { ...question, firmRange: null })
  return wider.status === 'found' ? { ...wider, tookMs: result.tookMs + wider.tookMs } : result
}

async function searchFor(
  deps: SearchDeps,
  request: SearchRequest,
  question: Question,
): Promise<SearchResult> {
  const { db } = deps
  const start = performance.now()
  let previous = start
  const stage = async (label: string) => {
    await yieldToEventLoop()
    deps.trace?.(label, performance.now() - previous)
    previous = performance.now()
  }

  await yieldToEventLoop()
  const scope = await readScope(db, request, question.firmRange)
  const phrase = await phraseSignal(db, question, scope)
  await stage('before bm25 over content tokens')
  const bm25 = await bm25Signal(db, question, scope)
  await stage('before semantic')
  const semantic = await semanticSignal(deps, question, scope)
  await stage('before entity and speaker')
  const links = inOrderOf(bm25, await entityLinks(db, question, scope))
  const speaking = links.filter(({ role }) => role === 'speaker')
  const mentioning = inOrderOf(bm25, [
    ...links.filter(({ role }) => role === 'mentioned'),
    ...(await nameMentions(db, question, scope)),
  ])
  await stage('before project')
  const project = inOrderOf(bm25, await projectSegments(db, question, scope))
  await stage('before soft date')
  const date = softDateSignal([...bm25, ...phrase], question, scope)
  await stage('before Items')
  const items = itemEvidence(deps, question, scope, request.includeItems !== false)
  // "What about Omar?" is also answered by what others said of him, which his own words would crowd out
  const anchors = new Set([
    ...items.anchors,
    ...(question.core.length === 0 ? ridsOf(mentioning).slice(0, Math.floor(question.limit / 2)) : []),
  ])
  await stage('before Fuse, weigh, validate')
  const lists: Array<[SearchSignal, number[]]> = [
    ['phrase', ridsOf(phrase)],
    ['bm25', ridsOf(bm25)],
    ['semantic', [...semantic.scores.keys()]],
    ['entity', ridsOf(inOrderOf(bm25, [...mentioning, ...speaking]))],
    ['speaker', ridsOf(speaking)],
    ['project', ridsOf(project)],
    ['date', date],
    ['item', items.rids],
  ]
  const fused = fuseRanks(lists.map(([signal, rids]) => ({ signal, ids: rids.map(String) })))
  const weighed = await weighPassages(deps, fused, { question, scope, supported: items.supported, anchors })
  await stage('validate')

  const selected = selectPassages(weighed, question, anchors)
  const coverage = {
    ...scope.counts,
    droppedForBudget: weighed.filter(candidate => candidate.fit === 'sure' && !selected.includes(candidate))
      .length,
    semantic: semantic.state,
  }
  const evidenceHits = selected.filter(({ fit }) => fit === 'sure').length + items.hits
  const isFound = evidenceHits > 0 || selected.some(({ fit }) => fit === 'worded')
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

/** The best, and all anchors; "when did we first…" gets the oldest of the thirty best. */
function selectPassages(
  kept: PassageCandidate[],
  { intent, limit }: Question,
  anchorRids: ReadonlySet<number>,
): PassageCandidate[] {
  const oldestFirst = (list: PassageCandidate[]) =>
    list.sort((a, b) => newestFirst(b.meeting.date, a.meeting.date))
  const anchors = kept.filter(({ segment }) => anchorRids.has(segment.rid))
  const best = (intent === 'first_time' ? oldestFirst(kept.slice(0, 30)) : kept).slice(0, limit)
  const chosen = new Set([...new Set([...anchors, ...best])].slice(0, limit))
  const selected = kept.filter(candidate => chosen.has(candidate))
  return intent === 'first_time' ? oldestFirst(selected) : selected
}
