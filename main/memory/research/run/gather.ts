/*
 * Gathers the passages, items and deliveries that a research answer is built from. gatherEvidence
 * fills one map, keyed by segment row id, in order of priority: the chat's meeting, then the
 * meetings of an asked period, the best search results, newer passages and finally deliveries. The
 * row id keeps a passage from entering twice. Only when the map is complete are the passages
 * sorted by date and given the keys that claims and citations use.
 */
import { spokenLines } from '../../../../common/answers/cited-line.ts'
import type { Passage, SearchResult, SearchStatus } from '../../../../common/memory/search.ts'
import { distinctById, distinctValues } from '../../../../common/values.ts'
import { newerPassages } from '../../answers/newer-values.ts'
import { includedMeetings } from '../../answers/opened-meetings.ts'
import { askedPeriod } from '../../answers/period-meetings.ts'
import type { MemoryContext } from '../../context/context.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { getMeetingRow } from '../../rows/meetings.ts'
import { deliveryPassages } from '../../search/deliveries.ts'
import { openCommitments, pressingCommitments } from '../../search/items/open-commitments.ts'
import {
  passageFromSegment,
  type SegmentPassage,
  segmentAt,
  segmentById,
  segmentWithNeighbours,
} from '../../search/passages/segment-rows.ts'
import { resolveNames, searchDetailed } from '../../search/search.ts'
import type { ResearchScope } from '../tasks/task-rows.ts'
import { planTimeRange, type ResearchPlan } from './plan.ts'
import type { DeliveredCommitment, ResearchAnchor } from './prompts.ts'

const SEARCH_LIMIT = 30
const RESEARCH_ANCHOR_PASSAGES = 24
const RESEARCH_ANCHOR_SPREAD = 16
const RESEARCH_MAX_PASSAGES = 60
/** How many are read when no search is sure of any. */
const UNSURE_PASSAGES = 12
const RESEARCH_MAX_MEETINGS = 40
const PERIOD_MEETINGS = 20
const MOST_DELIVERED = 12
const MOST_ITEMS = 20

interface GatherInput {
  question: string
  plan: ResearchPlan
  scope: ResearchScope
  anchor: ResearchAnchor | null
  signal: AbortSignal
}

export interface Evidence extends Pick<SearchResult, 'items' | 'coverage' | 'status' | 'timeRange'> {
  /** Keyed "S1", "S2", …, oldest first. These are cited. */
  passages: Passage[]
  /** The same with the lines around them. These are read. */
  widened: Passage[]
  delivered: DeliveredCommitment[]
  entityIds: string[]
  /** No search was sure of any passage. */
  areNearest: boolean
}

/** Runs the plan's searches and chooses the passages to read. */
export async function gatherEvidence(ctx: MemoryContext, input: GatherInput): Promise<Evidence> {
  const { db } = ctx
  const { plan, scope, signal } = input
  const entityIds = distinctValues([...(scope.entityIds ?? []), ...resolveNames(ctx, plan.entities)])
  const results = await runSearches(ctx, input, entityIds)
  const taken = await anchorPassages(ctx, input)
  // The meeting of a chat, or a scope of people or projects, already says where to look, so the
  // period is not read as well.
  const isScoped = input.anchor || scope.entityIds?.length || scope.projectIds?.length
  const ofPeriod = isScoped ? [] : await meetingsOfPeriod(ctx, input.question)
  // Shares the 60 passages out: 20 meetings get 3 each, 7 get 8 each. Without meetings this is
  // Infinity, but then the loop below has nothing to go through.
  const perMeeting = Math.floor(RESEARCH_MAX_PASSAGES / ofPeriod.length)
  for (const { rid, passage } of ofPeriod.flatMap(id => spreadSegments(db, id, perMeeting)))
    taken.set(rid, passage)
  signal.throwIfAborted()
  // Has to be decided before takeBest adds to `taken`. Passages from the chat's meeting or the
  // period count as sure.
  const areNearest = taken.size === 0 && results.every(({ status }) => status !== 'found')
  // The limit is for the whole map, including what the steps above took. Newer passages and
  // deliveries come after it, so the total can pass 60.
  takeBest(taken, results, areNearest ? UNSURE_PASSAGES : RESEARCH_MAX_PASSAGES)
  for (const passage of newerPassages(ctx.readCtx(), [...taken.values()])) {
    const segment = segmentAt(db, passage.meetingId, passage.startSec)
    if (segment) taken.set(segment.rid, passage)
  }

  const commitments = plan.intent === 'commitments' ? pressingCommitments(openCommitments(ctx.readCtx())) : []
  const items = distinctById([...commitments, ...results.flatMap(result => result.items)])
  // These leave the ordinary items altogether, and the first twelve are reported as delivered.
  const likelyDone = items.filter(({ commitmentState }) => commitmentState === 'likely_done')
  const shown = likelyDone.slice(0, MOST_DELIVERED)
  const deliveries = deliveryPassages(
    ctx,
    shown.map(({ id }) => id),
  )
  // A passage that is already there stays as it is; the delivered item finds it by row id and gets
  // its key.
  for (const { rid, passage } of deliveries.values()) if (!taken.has(rid)) taken.set(rid, passage)

  // Numbering comes last because a later addition could shift every key. Dates are compared as
  // text and the start time settles ties; a live meeting without a date has "" and sorts first.
  const keyed = new Map(
    [...taken]
      .sort(([, a], [, b]) => a.meetingDate.localeCompare(b.meetingDate) || a.startSec - b.startSec)
      .map(([rid, passage], i) => [rid, { ...passage, key: `S${i + 1}` }]),
  )
  const passages = [...keyed.values()]
  // The search for the question itself, which runSearches puts first. Coverage, time range and the
  // fallback status come from it alone.
  const first = results[0]!
  return {
    passages,
    widened: [...keyed].map(([rid, passage]) => ({
      ...passage,
      text: segmentWithNeighbours(db, rid) || passage.text,
    })),
    items: items.filter(item => !likelyDone.some(({ id }) => id === item.id)).slice(0, MOST_ITEMS),
    delivered: shown.map(item => {
      // Without a delivery, the item is still listed, with null for key, date and quote.
      const delivery = deliveries.get(item.id)
      const passage = delivery && keyed.get(delivery.rid)
      return {
        item,
        key: passage?.key ?? null,
        date: passage?.meetingDate ?? null,
        quote: delivery?.quote ?? null,
      }
    }),
    entityIds: distinctValues([
      ...entityIds,
      ...passages.flatMap(({ speakerEntityIds }) => speakerEntityIds),
    ]),
    coverage: first.coverage,
    areNearest,
    status: passages.length > 0 ? 'found' : statusWithoutPassages(first),
    timeRange: first.timeRange,
  }
}

async function runSearches(
  ctx: MemoryContext,
  { question, plan, scope, signal }: GatherInput,
  entityIds: string[],
): Promise<SearchResult[]> {
  // A range with neither end counts as no range, so the question or the plan can supply one.
  const asked = scope.timeRange?.from || scope.timeRange?.to ? scope.timeRange : undefined
  const results: SearchResult[] = []
  // The question has to stay first, as gatherEvidence takes results[0] for its result. Four
  // subqueries in both languages make at most nine searches; equal texts are searched once.
  for (const query of distinctValues([question, ...plan.subqueries.flatMap(({ en, ja }) => [en, ja])])) {
    signal.throwIfAborted()
    // Only the question's own search gets the plan's exact phrases. The other searches get the
    // plan's time range when the scope sets none.
    const isQuestion = results.length === 0
    results.push(
      await searchDetailed(ctx, {
        query,
        entityIds,
        projectIds: scope.projectIds,
        phrases: isQuestion ? plan.phrases : [],
        intent: plan.intent,
        limit: SEARCH_LIMIT,
        // left out, the search reads the time words of the question itself
        timeRange: asked ?? (isQuestion ? undefined : planTimeRange(plan)),
      }),
    )
  }
  return results
}

/** The meeting of the chat is read whatever the searches find: "this meeting" matches no words. */
async function anchorPassages(
  ctx: MemoryContext,
  { question, plan, anchor, signal }: GatherInput,
): Promise<Map<number, Passage>> {
  const taken = new Map<number, Passage>()
  if (!anchor) return taken
  // This meeting has no segments to search yet, so its lines become passages directly.
  if (!anchor.indexed) return livePassages(anchor)
  // Adds only new passages and stops at 24, so whatever is passed in first has precedence.
  const take = (found: SegmentPassage[]) => {
    for (const { rid, passage } of found)
      if (taken.size < RESEARCH_ANCHOR_PASSAGES && !taken.has(rid)) taken.set(rid, passage)
  }
  signal.throwIfAborted()
  const result = await searchDetailed(ctx, {
    query: question,
    meetingIds: [anchor.id],
    phrases: [],
    intent: plan.intent,
    limit: RESEARCH_ANCHOR_PASSAGES,
  })
  take(segmentsOf(result))
  // With few matches, an even spread shows the meeting as a whole. Five matches plus a spread of
  // 16 give at most 21 passages; fifteen matches would stop at 24. A meeting outside the search's
  // scope adds nothing here.
  if (taken.size < RESEARCH_ANCHOR_SPREAD && result.coverage.meetingsInScope > 0)
    take(spreadSegments(ctx.db, anchor.id, RESEARCH_ANCHOR_SPREAD))
  return taken
}

/** Those of "this week", newest first, for a question that asks for nothing in particular. */
async function meetingsOfPeriod(ctx: MemoryContext, question: string): Promise<string[]> {
  const period = askedPeriod(question, await includedMeetings(ctx), new Date())
  // A question about something particular gets no whole meetings and is left to the searches.
  return period?.isGeneral ? period.meetings.slice(0, PERIOD_MEETINGS).map(({ id }) => id) : []
}

/** Up to `count` passages, evenly spread over a meeting. */
function spreadSegments(db: MemoryDb, meetingId: string, count: number): SegmentPassage[] {
  const rids = db.column<number>('SELECT rid FROM segments WHERE meeting_id = ? ORDER BY seq', meetingId)
  // For 100 segments and a count of 24 the step is about 4.17, which picks positions 0, 4, 8 and
  // so on up to 95. With fewer segments than `count` the step is 1 and each is taken.
  const step = Math.max(1, rids.length / count)
  const meeting = getMeetingRow(db, meetingId)
  return Array.from({ length: Math.min(count, rids.length) }, (_, i) => rids[Math.floor(i * step)]!).map(
    rid => ({ rid, passage: passageFromSegment(db, segmentById(db, rid)!, meeting, '', 0, []) }),
  )
}

/** The lines of a meeting that has no segments yet, under row ids that no segment has. */
function livePassages({ id, title, date, lines }: ResearchAnchor): Map<number, Passage> {
  // Rounded up to stay within 24 passages: 50 lines make 3 a passage and 17 passages. Without
  // lines this is 0, but the loop below then ends before its first step.
  const perPassage = Math.ceil(lines.length / RESEARCH_ANCHOR_PASSAGES)
  const passages = new Map<number, Passage>()
  for (let at = 0; at < lines.length; at += perPassage) {
    const text = lines.slice(at, at + perPassage).join('\n')
    const spoken = spokenLines(text)
    passages.set(-1 - at, {
      key: '',
      meetingId: id,
      meetingTitle: title,
      meetingDate: date ?? '',
      utteranceId: '',
      endUtteranceId: '',
      startSec: spoken[0]?.startSec ?? 0,
      endSec: spoken.at(-1)?.startSec ?? 0,
      speakerLabels: distinctValues(spoken.map(({ speaker }) => speaker)),
      speakerEntityIds: [],
      text,
      score: 0,
      signals: [],
      projectIds: [],
    })
  }
  return passages
}

/** Fills `taken` up with the searches' passages; one that several searches found has the sum of its scores. */
function takeBest(taken: Map<number, Passage>, results: SearchResult[], most: number): void {
  // A passage scored 0.6 and 0.5 by two searches totals 1.1 and goes before one found once at 0.9.
  // The copy with the higher single score is the one kept.
  const candidates = new Map<number, { passage: Passage; score: number }>()
  for (const { rid, passage } of results.flatMap(segmentsOf)) {
    const known = candidates.get(rid)
    candidates.set(rid, {
      passage: known && known.score >= passage.score ? known.passage : passage,
      score: (known?.score ?? 0) + passage.score,
    })
  }
  // Meetings taken earlier count towards the limit of 40. Once it is reached, only passages from
  // meetings already represented can still enter.
  const meetings = new Set([...taken.values()].map(({ meetingId }) => meetingId))
  for (const [rid, { passage }] of [...candidates].sort(([, a], [, b]) => b.score - a.score)) {
    if (taken.size >= most) return
    if (taken.has(rid) || (meetings.size >= RESEARCH_MAX_MEETINGS && !meetings.has(passage.meetingId)))
      continue
    taken.set(rid, passage)
    meetings.add(passage.meetingId)
  }
}

/**
 * The two arrays run in parallel: the row id at a position belongs to the passage at the same
 * position.
 */
function segmentsOf({ passages, passageRids }: SearchResult): SegmentPassage[] {
  return passages.map((passage, i) => ({ rid: passageRids[i]!, passage }))
}

function statusWithoutPassages({ status, coverage }: SearchResult): SearchStatus {
  // "found" cannot stand when no passage was taken. With 10 of 10 meetings indexed it becomes
  // "nothing_found"; with 8 of 10 it is "incomplete", as the other two may hold the answer.
  if (status !== 'found') return status
  return coverage.indexedInScope >= coverage.meetingsInScope ? 'nothing_found' : 'incomplete'
}
