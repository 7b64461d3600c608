import { DAY_MS } from '../../../../common/clock.ts'
import type { QueryIntent, SearchSignal } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import type { FusedRank } from '../../../../common/search/rank-fusion.ts'
import type { SegmentRow } from '../../db/row-types.ts'
import { timeSlices } from '../../db/time-slices.ts'
import { coreSatisfied, lexicalMatcher, termsNeeded } from '../question/term-hits.ts'
import { isCjkText } from '../question/terms.ts'
import type { Question } from './question.ts'
import type { Scope, ScopedMeeting } from './scope.ts'
import type { SearchDeps } from './search-passages.ts'
import { segmentById, segmentSpeakerIds } from './segment-rows.ts'

/** "sure": about whom the question names, and holding what it asks. "worded": only the latter. */
type Fit = 'sure' | 'worded' | 'unsure'

export interface PassageCandidate {
  segment: SegmentRow
  meeting: ScopedMeeting
  signals: SearchSignal[]
  score: number
  fit: Fit
}

interface Findings {
  question: Question
  scope: Scope
  /** Passages of memories that match the question. */
  supported: ReadonlySet<number>
  /** Passages that are shown whatever their score. */
  anchors: ReadonlySet<number>
}

const FEWEST_WEIGHED = 100
const RECENCY_INTENTS: readonly QueryIntent[] = ['last_time', 'lookup', 'commitments', 'who']

/**
 * Puts the fused proposals in order; none is dropped, since an answer may use other words than the question. Sure
 * ones have a score above 1.
 */
export async function weighPassages(
  { db, nowIso }: SearchDeps,
  fused: readonly FusedRank<SearchSignal>[],
  findings: Findings,
): Promise<PassageCandidate[]> {
  const { question, scope, anchors } = findings
  const fitOf = fitFor(findings)
  const lastAnchor = fused.findLastIndex(({ id }) => anchors.has(Number(id)))
  const giveWay = timeSlices(db, 10)
  const weighed: PassageCandidate[] = []
  for (const { id, score, signals } of fused.slice(
    0,
    Math.max(FEWEST_WEIGHED, 3 * question.limit, lastAnchor + 1),
  )) {
    await giveWay()
    const segment = segmentById(db, Number(id))
    // by the scope again: after a re-index in between, the row id may belong to another meeting
    const meeting = segment && scope.meetings.get(segment.meeting_id)
    if (!meeting) continue
    const fit = fitOf(segment, meeting, signals)
    const speakerIds = question.entityIds.size > 0 ? segmentSpeakerIds(db, segment.rid) : []
    const weight = passageWeight(question, scope, meeting, speakerIds, signals, nowIso)
    weighed.push({ segment, meeting, signals, fit, score: Number(fit === 'sure') + score * weight })
  }
  return weighed.sort((a, b) => b.score - a.score)
}

function fitFor({ question, supported }: Findings) {
  const { core, asked, entityIds, people, text } = question
  const countHits = lexicalMatcher(core)
  const cjkQuestion = isCjkText(text)

  return (segment: SegmentRow, meeting: ScopedMeeting, signals: SearchSignal[]): Fit => {
    if (signals.includes('phrase') || supported.has(segment.rid)) return 'sure'
    const isLinked =
      signals.some(signal => signal === 'entity' || signal === 'speaker' || signal === 'project') ||
      asked.some(({ isNamedIn }) => isNamedIn(segment.text))
    if (core.length === 0) {
      const byWordsAlone = signals.includes('bm25') && entityIds.size === 0
      return isLinked || byWordsAlone || signals.includes('item') ? 'sure' : 'unsure'
    }
    // Japanese words can't meet those of another language
    if (isLinked && cjkQuestion && !isCjkText(segment.text)) return 'sure'
    const hits = countHits(`${meeting.title}\n${segment.text}`)
    if (isLinked && (hits.exact >= 1 || hits.synonym >= termsNeeded(core.length))) return 'sure'
    if (!coreSatisfied(hits, core.length)) return 'unsure'
    return !people || people.meetings.has(meeting.id) ? 'sure' : 'worded'
  }
}

function passageWeight(
  { entityIds, primaryProject, softRange, intent }: Question,
  { projectsOf }: Scope,
  meeting: ScopedMeeting,
  speakerIds: readonly string[],
  signals: readonly SearchSignal[],
  nowIso: string,
): number {
  const projects = (primaryProject && projectsOf.get(meeting.id)) || []
  const ageDays = Math.max(0, (Date.parse(nowIso) - Date.parse(meeting.date)) / DAY_MS || 0)
  return (
    (speakerIds.some(id => entityIds.has(id)) ? 1.3 : 1) *
    (projects.length === 0 ? 1 : projects.some(id => id === primaryProject) ? 1.2 : 0.6) *
    (RECENCY_INTENTS.includes(intent) ? 0.5 + 0.5 * Math.exp(-ageDays / 180) : 1) *
    (softRange ? (dateInRange(meeting.date, softRange) ? 1.3 : 0.8) : 1) *
    (signals.includes('phrase') ? 1.5 : 1)
  )
}
