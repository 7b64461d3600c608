import type { SearchRequest, SearchResult, SearchSignal } from '../../../../common/memory/search.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { yieldToEventLoop } from '../../db/time-slices.ts'
import { newestFirst } from '../../db/times.ts'
import type { NameResolver } from '../../rows/names.ts'
import { fuseRanks } from '../rank-fusion.ts'
import { itemEvidence } from './item-evidence.ts'
import { type Question, readQuestion } from './question.ts'
import { readScope } from './scope.ts'
import { passageFromSegment } from './segment-rows.ts'
import {
  bm25Signal,
  entityLinks,
  inOrderOf,
  phraseSignal,
  projectSegments,
  ridsOf,
  semanticSignal,
  softDateSignal,
} from './signals.ts'
import { type PassageCandidate, validateCandidates } from './validate.ts'
import { searchStatus } from './verdict.ts'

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
 * The passages of the user's meetings that most likely answer a question. Eight signals propose segments, their
 * lists are fused, and every proposal must then hold up against the question's own words.
 */
export async function searchPassages(deps: SearchDeps, request: SearchRequest): Promise<SearchResult> {
  const { db } = deps
  const start = performance.now()
  let previous = start
  const stage = async (label: string) => {
    await yieldToEventLoop()
    deps.trace?.(label, performance.now() - previous)
    previous = performance.now()
  }

  const question = readQuestion(deps, request)
  await yieldToEventLoop()
  const scope = await readScope(db, request, question.firmRange)
  const phrase = await phraseSignal(db, question, scope)
  await stage('before bm25 over content tokens')
  const bm25 = await bm25Signal(db, question, scope)
  await stage('before semantic')
  const semantic = await semanticSignal(deps, question, scope)
  await stage('before entity and speaker')
  const links = inOrderOf(bm25, await entityLinks(db, question, scope))
  await stage('before project')
  const project = inOrderOf(bm25, await projectSegments(db, question, scope))
  await stage('before soft date')
  const date = softDateSignal([...bm25, ...phrase], question, scope)
  await stage('before Items')
  const items = itemEvidence(deps, question, scope, request.includeItems !== false)
  await stage('before Fuse, weigh, validate')
  const lists: Array<[SearchSignal, number[]]> = [
    ['phrase', ridsOf(phrase)],
    ['bm25', ridsOf(bm25)],
    ['semantic', [...semantic.scores.keys()]],
    ['entity', ridsOf(links)],
    ['speaker', ridsOf(links.filter(({ role }) => role === 'speaker'))],
    ['project', ridsOf(project)],
    ['date', date],
    ['item', items.rids],
  ]
  const fused = fuseRanks(lists.map(([signal, rids]) => ({ signal, ids: rids.map(String) })))
  const kept = await validateCandidates(deps, fused, {
    question,
    scope,
    semanticScores: semantic.scores,
    links,
    items,
  })
  await stage('validate')

  const selected = selectPassages(kept, question, items.anchors)
  const coverage = {
    ...scope.counts,
    droppedForBudget: kept.length - selected.length,
    semantic: semantic.state,
  }
  const evidenceHits = selected.filter(({ confirmed }) => confirmed).length + items.hits
  const decisive = question.phrases.length > 0 || question.entities.some(({ status }) => status === 'unique')
  return {
    status: searchStatus(evidenceHits, coverage, decisive),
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
