/*
 * Checks fused proposals against the question and keeps those that can serve as evidence.
 * Proposals are taken in fused order: the segment is read again, judged by its links, names and
 * words, and its fused score is multiplied by a weight. Once all are collected, the list is cut at
 * a score floor and sorted. If nothing is confirmed by then, the nearest candidates are promoted,
 * and weak ones stay only beside a confirmed one.
 */
import { DAY_MS } from '../../../../common/clock.ts'
import type { SearchSignal } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import type { FusedRank } from '../../../../common/search/rank-fusion.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { SegmentRow } from '../../db/row-types.ts'
import { timeSlices } from '../../db/time-slices.ts'
import { coreSatisfied, lexicalMatcher } from '../question/term-hits.ts'
import { isCjkText } from '../question/terms.ts'
import type { Question } from './question.ts'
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
  /** It holds one of the words, which is worth reading only beside real evidence. */
  weak: boolean
  /** About the right entity and holding one term: evidence when nothing better was found. */
  entityPlusOne: boolean
  /** So is what holds all but the quality that is asked for. */
  onTopic: boolean
}

interface Findings {
  question: Question
  scope: Scope
  semanticScores: ReadonlyMap<number, number>
  links: readonly SegmentLink[]
  /** Passages of memories that match the question. */
  supported: ReadonlySet<number>
  /** Passages that are shown whatever their score. */
  anchors: ReadonlySet<number>
}

/**
 * Proposals ranked lower are not read, which bounds the lookups made one by one.
 */
const MOST_EXAMINED = 400
const BATCH = 100
/**
 * About 0.0028, compared with the score after weighting. Anchors are exempt.
 */
const SCORE_FLOOR = 0.5 / 180

/** Checks the fused proposals against the question and weighs them; best first. */
export async function validateCandidates(
  { db, nowIso }: SearchDeps,
  fused: readonly FusedRank<SearchSignal>[],
  findings: Findings,
): Promise<PassageCandidate[]> {
  const { question, scope, anchors } = findings
  const judge = judgeFor(findings)
  const ranks = fused.slice(0, MOST_EXAMINED)
  // Is -1 without anchors, so the condition on it below then holds from the first position.
  const lastAnchor = ranks.findLastIndex(({ id }) => anchors.has(Number(id)))
  const giveWay = timeSlices(db, 10)
  const accepted: PassageCandidate[] = []
  for (const [position, { id, score, signals }] of ranks.entries()) {
    // Tested at every hundredth position. With a limit of 20 it takes max(60, 30) = 60 candidates
    // that aren't weak to stop, with a limit of 5 it takes 30. No stop comes before the last
    // anchor has been examined.
    if (
      position % BATCH === 0 &&
      accepted.filter(({ weak }) => !weak).length >= Math.max(3 * question.limit, 30) &&
      position > lastAnchor
    )
      break
    await giveWay()
    const segment = segmentById(db, Number(id))
    // by the scope again: after a re-index in between, the row id may belong to another meeting
    const meeting = segment && scope.meetings.get(segment.meeting_id)
    // Undefined when the segment is gone or its meeting out of scope, null when it was judged to
    // be beside the question.
    const standing = meeting && judge(segment, meeting, signals)
    if (!standing) continue
    const weight = passageWeight(
      weightFacts(db, nowIso, findings, segment, meeting, signals),
      question.intent,
    )
    // The flags are copied from `standing`, which may be the one shared `certain` object, so
    // confirming a candidate later changes no other.
    accepted.push({ segment, meeting, signals, score: score * weight, ...standing })
  }
  const kept = accepted
    .filter(({ score, segment }) => score >= SCORE_FLOOR || anchors.has(segment.rid))
    .sort((a, b) => b.score - a.score)
  // The promotions go in steps: first one of the best three that has the entity and a term, and
  // only if nothing is confirmed even then, up to three that are on topic. This must follow the
  // sort, since "best" is read from the order.
  const rescued = kept.slice(0, 3).find(({ entityPlusOne }) => entityPlusOne)
  if (rescued && !kept.some(({ confirmed }) => confirmed)) rescued.confirmed = true
  if (!kept.some(({ confirmed }) => confirmed))
    for (const candidate of kept.filter(({ onTopic }) => onTopic).slice(0, 3)) candidate.confirmed = true
  return kept.some(({ confirmed }) => confirmed) ? kept : kept.filter(({ weak }) => !weak)
}

/**
 * Prepares the matchers and groups the links once, then returns the function that judges a single
 * segment. Its null means "leave it out".
 */
function judgeFor({ question, scope, semanticScores, links, supported }: Findings) {
  const { core, topic, people, asked, entityIds, phrases } = question
  const countHits = lexicalMatcher(core)
  const countTopicHits = lexicalMatcher(topic)
  const cjkQuestion = isCjkText(question.text)
  const linksByRid = Map.groupBy(links, ({ rid }) => rid)
  const certain = { confirmed: true, weak: false, entityPlusOne: false, onTopic: false }

  return (segment: SegmentRow, meeting: ScopedMeeting, signals: SearchSignal[]) => {
    // An exact phrase decides before anything else, even before the check for named people.
    if (signals.includes('phrase')) return certain
    const linked = signals.includes('entity') || signals.includes('speaker')
    // Where people are named, a segment needs some tie to them: a link signal, a meeting they are
    // linked to, or their name in the text.
    if (people && !linked && !people.meetings.has(meeting.id) && !people.areNamedIn(segment.text)) return null
    const linkedIds = [
      ...(linksByRid.get(segment.rid)?.map(link => link.entity_id) ?? []),
      ...(scope.projectsOf.get(meeting.id) ?? []),
    ]
    // Something asked about counts if it is linked to the segment, if it is an active project of
    // the meeting, or if its name is in the text.
    const about = asked.filter(
      ({ ids, isNamedIn }) => ids.some(id => linkedIds.includes(id)) || isNamedIn(segment.text),
    )
    const structural = about.length > 0 || isStructural(signals)
    // Without core words there are no hits to count. Word matches alone are enough only when
    // neither an entity nor a phrase was given that they could be measured by.
    if (core.length === 0) {
      const byWordsAlone = signals.includes('bm25') && entityIds.size === 0 && phrases.length === 0
      return structural || byWordsAlone || signals.includes('item') ? certain : null
    }
    // The title counts here, so a segment can match by what its meeting is called. The topic check
    // below looks at the text alone.
    const hits = countHits(`${meeting.title}\n${segment.text}`)
    const verdict = judgePassage({
      signals,
      structural,
      hits,
      termCount: core.length,
      semanticScore: semanticScores.get(segment.rid) ?? 0,
      otherLanguage: cjkQuestion && !isCjkText(segment.text),
      filterHits: about.length,
      supported: supported.has(segment.rid),
    })
    if (verdict === 'confirmed') return certain
    // Possible only if `topic` has fewer words than `core`. With three core and two topic words,
    // the hits are measured against two; with no topic word left, something asked about must be
    // present.
    const onTopic =
      topic.length < core.length &&
      (topic.length > 0 ? coreSatisfied(countTopicHits(segment.text), topic.length) : about.length > 0)
    if (verdict === 'rejected' && !onTopic) return null
    // A rejected passage gets this far only by being on topic, and then counts as weak.
    return {
      onTopic,
      confirmed: false,
      weak: verdict === 'weak' || verdict === 'rejected',
      entityPlusOne: entityIds.size > 0 && structural && hits.exact >= 1,
    }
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
  // Without a primary project the list is empty, so both project facts are false. If the meeting
  // belongs to other projects only, `otherProjectOnly` is true.
  const projects = (primaryProject && scope.projectsOf.get(meeting.id)) || []
  const projectMatch = projects.some(id => id === primaryProject)
  // A date that can't be parsed gives NaN, which `|| 0` turns into an age of zero days. Speakers
  // are queried only when there are entities to compare them with.
  return {
    speakerMatch: entityIds.size > 0 && segmentSpeakerIds(db, segment.rid).some(id => entityIds.has(id)),
    projectMatch,
    otherProjectOnly: projects.length > 0 && !projectMatch,
    ageDays: (Date.parse(nowIso) - Date.parse(meeting.date)) / DAY_MS || 0,
    inSoftRange: softRange && dateInRange(meeting.date, softRange),
    phrase: signals.includes('phrase'),
  }
}
