import { DAY_MS } from '../../../../common/clock.ts'
import type { QueryIntent, SearchSignal } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import type { FusedRank } from '../../../../common/search/rank-fusion.ts'
import type { SegmentRow } from '../../db/row-types.ts'
import { timeSlices } from '../../db/time-slices.ts'
import { type AskedEntity, isAnyNamed } from '../names/spoken-names.ts'
import { termFinder } from '../question/term-hits.ts'
import { dropGenericVerbs, isCjkText } from '../question/terms.ts'
import type { Question } from './question.ts'
import type { Scope, ScopedMeeting } from './scope.ts'
import type { SearchDeps } from './search-passages.ts'
import { segmentById, segmentSpeakerIds } from './segment-rows.ts'

/**
 * "sure": about whom the question names, and holding its words. "partly": only one of them. "unrelated": with neither
 * a word nor a meaning in common.
 */
type Fit = 'sure' | 'partly' | 'unsure' | 'unrelated'

interface Proposal {
  segment: SegmentRow
  meeting: ScopedMeeting
  signals: SearchSignal[]
  score: number
}

export interface PassageCandidate extends Proposal {
  fit: Fit
}

interface Findings {
  question: Question
  scope: Scope
  semanticScores: ReadonlyMap<number, number>
  /** Passages of memories that match the question. */
  supported: ReadonlySet<number>
  /** Passages that are shown whatever their score. */
  anchors: ReadonlySet<number>
}

const FEWEST_WEIGHED = 100
/** The share of a question that a passage must hold to be about it. */
const ENOUGH = 0.4
const SAME_MEANING = 0.5
/** A passage that holds the whole question gains as much as by another first place. */
const WHOLE_QUESTION = 0.02
const RECENCY_INTENTS: readonly QueryIntent[] = ['last_time', 'lookup', 'commitments', 'who']

/** "Call with Norvale" may be all that names a firm; people are known by who speaks. */
const firmsAmong = (asked: readonly AskedEntity[]) =>
  asked.filter(({ ids }) => ids.some(id => id.startsWith('org:')))

/** The fused ranks add up to less than 1. */
export const isSure = ({ score }: Pick<PassageCandidate, 'score'>) => score >= 1

/** Puts the fused proposals in order. None is dropped: an answer may use other words than the question. */
export async function weighPassages(
  { db }: SearchDeps,
  fused: readonly FusedRank<SearchSignal>[],
  findings: Findings,
): Promise<PassageCandidate[]> {
  const { question, scope, anchors } = findings
  const lastAnchor = fused.findLastIndex(({ id }) => anchors.has(Number(id)))
  const most = Math.max(FEWEST_WEIGHED, 3 * question.limit, lastAnchor + 1)
  const giveWay = timeSlices(db, 10)
  const findTerms = termFinder(question.core)
  const firms = firmsAmong(question.asked)
  // where a title names the firm, its name counts like a word of the question
  const areTitled =
    firms.length > 0 && Array.from(scope.meetings.values()).some(({ title }) => isAnyNamed(firms, title))
  const proposals: Array<Proposal & { held: number[] }> = []
  for (const { id, score, signals } of fused.slice(0, most)) {
    await giveWay()
    const segment = segmentById(db, Number(id))
    // by the scope again: after a re-index in between, the row id may belong to another meeting
    const meeting = segment && scope.meetings.get(segment.meeting_id)
    if (!meeting) continue
    const speakerIds = question.entityIds.size > 0 ? segmentSpeakerIds(db, segment.rid) : []
    const weight = passageWeight(question, scope, meeting, speakerIds, signals)
    const held = findTerms(`${meeting.title}\n${segment.text}`)
    if (areTitled) held.push(Number(isAnyNamed(firms, `${meeting.title}\n${segment.text}`)))
    proposals.push({ segment, meeting, signals, score: score * weight, held })
  }

  const shareOf = questionShare(proposals.map(({ held }) => held))
  return proposals
    .map(({ held, ...proposal }) => {
      const share = shareOf(held)
      const fit = fitOf(proposal, share, findings)
      return {
        ...proposal,
        fit,
        score: proposal.score + (fit === 'sure' ? 1 + WHOLE_QUESTION * share : 0),
      }
    })
    .sort((a, b) => b.score - a.score)
}

/** How much of the question's terms a passage holds. The fewer others hold a term, the more it tells. */
function questionShare(passages: readonly number[][]): (held: readonly number[]) => number {
  const weights = (passages[0] ?? []).map((_, term) => {
    const holders = passages.filter(held => held[term] === 1).length
    return Math.log(1 + passages.length / Math.max(1, holders))
  })
  const whole = weights.reduce((sum, weight) => sum + weight, 0)
  return held => (whole ? held.reduce((sum, value, term) => sum + value * weights[term]!, 0) / whole : 0)
}

function fitOf(
  { segment, meeting, signals }: Proposal,
  share: number,
  { question: { core, asked, entityIds, people, text }, supported, semanticScores }: Findings,
): Fit {
  if (signals.includes('phrase') || supported.has(segment.rid)) return 'sure'
  const isLinked =
    signals.some(signal => signal === 'entity' || signal === 'speaker' || signal === 'project') ||
    (asked.length > 0 && (isAnyNamed(asked, segment.text) || isAnyNamed(firmsAmong(asked), meeting.title)))
  if (core.length === 0) {
    const byWordsAlone = signals.includes('bm25') && entityIds.size === 0
    return isLinked || byWordsAlone || signals.includes('item') ? 'sure' : 'unsure'
  }
  // the words of a Japanese question can't meet those of another language
  const isOtherLanguage = isCjkText(text) && !isCjkText(segment.text)
  // a day is enough only for "What happens on Friday?"
  const isNamed = isLinked && (asked.some(({ ids }) => ids.length > 0) || dropGenericVerbs(core).length === 0)
  if (isNamed && (share > 0 || isOtherLanguage)) return 'sure'
  if (isNamed) return 'partly'
  if (share < ENOUGH) {
    const isNear = isLinked || share > 0 || (semanticScores.get(segment.rid) ?? 0) >= SAME_MEANING
    return isNear ? 'unsure' : 'unrelated'
  }
  return !people || people.meetings.has(meeting.id) ? 'sure' : 'partly'
}

function passageWeight(
  { entityIds, primaryProject, softRange, intent }: Question,
  { projectsOf }: Scope,
  meeting: ScopedMeeting,
  speakerIds: readonly string[],
  signals: readonly SearchSignal[],
): number {
  const projects = (primaryProject && projectsOf.get(meeting.id)) || []
  const ageDays = Math.max(0, (Date.now() - Date.parse(meeting.date)) / DAY_MS || 0)
  return (
    (speakerIds.some(id => entityIds.has(id)) ? 1.3 : 1) *
    (projects.length === 0 ? 1 : projects.some(id => id === primaryProject) ? 1.2 : 0.6) *
    (RECENCY_INTENTS.includes(intent) ? 0.5 + 0.5 * Math.exp(-ageDays / 180) : 1) *
    (softRange ? (dateInRange(meeting.date, softRange) ? 1.3 : 0.8) : 1) *
    (signals.includes('phrase') ? 1.5 : 1)
  )
}
