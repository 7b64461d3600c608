import type { SearchSignal } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { SegmentRow } from '../../db/row-types.ts'
import { timeSlices } from '../../db/time-slices.ts'
import { DAY_MS } from '../../db/times.ts'
import { lexicalMatcher } from '../question/term-hits.ts'
import { coreTerms, isCjkText } from '../question/terms.ts'
import type { FusedRank } from '../rank-fusion.ts'
import type { ItemEvidence } from './item-evidence.ts'
import { isProjectId, type Question } from './question.ts'
import type { Scope, ScopedMeeting } from './scope.ts'
import type { SearchDeps } from './search-passages.ts'
import { segmentById, segmentSpeakerIds } from './segment-rows.ts'
import type { SegmentLink } from './signals.ts'
import { isStructural, judgePassage, passageWeight, type WeightFacts } from './verdict.ts'

export interface PassageCandidate {
  segment: SegmentRow
  meeting: ScopedMeeting
  signals: SearchSignal[]
  score: number
  confirmed: boolean
  /** About the right entity and holding one term: evidence when nothing better was found. */
  entityPlusOne: boolean
}

export interface Findings {
  question: Question
  scope: Scope
  semanticScores: ReadonlyMap<number, number>
  links: readonly SegmentLink[]
  items: ItemEvidence
}

const MOST_EXAMINED = 400
const BATCH = 100
const SCORE_FLOOR = 0.5 / 180

/** Checks the fused proposals against the question and weighs them; best first. */
export async function validateCandidates(
  { db, nowIso }: SearchDeps,
  fused: readonly FusedRank<SearchSignal>[],
  findings: Findings,
): Promise<PassageCandidate[]> {
  const { question, scope, items } = findings
  const judge = judgeFor(findings)
  const ranks = fused.slice(0, MOST_EXAMINED)
  const lastAnchor = ranks.findLastIndex(({ id }) => items.anchors.has(Number(id)))
  const giveWay = timeSlices(db, 10)
  const accepted: PassageCandidate[] = []
  for (const [position, { id, score, signals }] of ranks.entries()) {
    if (
      position % BATCH === 0 &&
      accepted.length >= Math.max(3 * question.limit, 30) &&
      position > lastAnchor
    )
      break
    await giveWay()
    const segment = segmentById(db, Number(id))
    // by the scope again: after a re-index in between, the row id may belong to another meeting
    const meeting = segment && scope.meetings.get(segment.meeting_id)
    const standing = meeting && judge(segment, meeting, signals)
    if (!standing) continue
    const weight = passageWeight(
      weightFacts(db, nowIso, findings, segment, meeting, signals),
      question.intent,
    )
    accepted.push({ segment, meeting, signals, score: score * weight, ...standing })
  }
  const kept = accepted
    .filter(({ score, segment }) => score >= SCORE_FLOOR || items.anchors.has(segment.rid))
    .sort((a, b) => b.score - a.score)
  const rescued = kept.slice(0, 3).find(({ entityPlusOne }) => entityPlusOne)
  if (rescued && !kept.some(({ confirmed }) => confirmed)) rescued.confirmed = true
  return kept
}

function judgeFor({ question, scope, semanticScores, links, items }: Findings) {
  const { content, people, entityIds, projectIds, phrases } = question
  const core = coreTerms(content)
  const [matchAll, matchCore] = [lexicalMatcher(content), lexicalMatcher(core)]
  const cjkQuestion = isCjkText(question.text)
  const linksByRid = Map.groupBy(
    links.filter(link => !isProjectId(link.entity_id)),
    ({ rid }) => rid,
  )
  const certain = { confirmed: true, entityPlusOne: false }

  return (segment: SegmentRow, meeting: ScopedMeeting, signals: SearchSignal[]) => {
    if (signals.includes('phrase')) return certain
    const linked = signals.includes('entity') || signals.includes('speaker')
    if (people && !linked && !people.meetings.has(meeting.id) && !people.areNamedIn(segment.text)) return null
    const structural = isStructural(signals)
    if (content.length === 0) {
      const byWordsAlone = signals.includes('bm25') && entityIds.size === 0 && phrases.length === 0
      return structural || byWordsAlone || signals.includes('item') ? certain : null
    }
    const text = `${meeting.title}\n${segment.text}`
    const hits = matchAll(text)
    const verdict = judgePassage({
      signals,
      hits,
      termCount: content.length,
      coreHits: core.length === content.length ? hits : matchCore(text),
      coreCount: core.length,
      semanticScore: semanticScores.get(segment.rid) ?? 0,
      otherLanguage: cjkQuestion && !isCjkText(segment.text),
      filterHits:
        new Set(linksByRid.get(segment.rid)?.map(link => link.entity_id)).size +
        (scope.projectsOf.get(meeting.id) ?? []).filter(id => projectIds.has(id)).length,
      supported: items.supported.has(segment.rid),
    })
    if (verdict !== 'accepted') return verdict === 'confirmed' ? certain : null
    const aboutEntity = entityIds.size > 0 && (structural || Boolean(people?.areNamedIn(segment.text)))
    return { confirmed: false, entityPlusOne: aboutEntity && hits.exact >= 1 }
  }
}

function weightFacts(
  db: MemoryDb,
  nowIso: string,
  { question: { entityIds, primaryProject, softRange }, scope }: Findings,
  segment: SegmentRow,
  meeting: ScopedMeeting,
  signals: SearchSignal[],
): WeightFacts {
  const projects = (primaryProject && scope.projectsOf.get(meeting.id)) || []
  const projectMatch = projects.some(id => id === primaryProject)
  return {
    speakerMatch: entityIds.size > 0 && segmentSpeakerIds(db, segment.rid).some(id => entityIds.has(id)),
    projectMatch,
    otherProjectOnly: projects.length > 0 && !projectMatch,
    ageDays: (Date.parse(nowIso) - Date.parse(meeting.date)) / DAY_MS || 0,
    inSoftRange: softRange && dateInRange(meeting.date, softRange),
    phrase: signals.includes('phrase'),
  }
}
