import type { ResearchStartRequest, ResearchTask } from '../../../common/memory/research.ts'
import { CodedError } from '../../basics/requests.ts'
import { withCitedUtterances } from '../answers/cited-utterances.ts'
import { includedMeetings } from '../answers/opened-meetings.ts'
import { askedPeriod } from '../answers/period-meetings.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { listEntityRows } from '../rows/entities.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { deliveryPassages, likelyDoneCommitments } from '../search/deliveries.ts'
import {
  passageFromSegment,
  type SegmentPassage,
  segmentById,
  segmentWithNeighbours,
} from '../search/passages/segment-rows.ts'
import { resolveNames, searchDetailed } from '../search/search.ts'
import { ResearchRunner } from './run/research-runner.ts'

/** The runner of an open memory; it closes with it. */
export const researchRunner = perMemory(ctx => {
  const { db } = ctx
  const runner = new ResearchRunner({
    db,
    llm: ctx.llm,
    nowIso: () => ctx.nowIso(),
    send: task => ctx.push('research:update', task),
    sources: {
      search: request => searchDetailed(ctx, request),
      knownNames: () => listEntityRows(db).map(({ name }) => name),
      resolveNames: names => resolveNames(ctx, names),
      ownerName: () => ctx.ownerDisplayName(),
      likelyDoneCommitments: () => likelyDoneCommitments(ctx),
      deliveryPassages: itemIds => deliveryPassages(ctx, itemIds),
      async meetingsOfPeriod(question) {
        const period = askedPeriod(question, await includedMeetings(ctx), ctx.now())
        return period?.isGeneral ? period.meetings.map(({ id }) => id) : []
      },
      spreadSegments: (meetingId, count) => spreadSegments(db, meetingId, count),
      citedUtterances: citations => withCitedUtterances(ctx, citations),
      widenedText: rid => segmentWithNeighbours(db, rid),
    },
  })
  ctx.signal.addEventListener('abort', () => runner.close())
  return runner
})

export function startResearch(ctx: MemoryContext, request: ResearchStartRequest): ResearchTask {
  if (typeof request?.question !== 'string' || !request.question.trim())
    throw new CodedError('question-required', 'question-required')
  return researchRunner(ctx).start(request)
}

function spreadSegments(db: MemoryDb, meetingId: string, count: number): SegmentPassage[] {
  const rids = db.column<number>('SELECT rid FROM segments WHERE meeting_id = ? ORDER BY seq', meetingId)
  const step = Math.max(1, rids.length / count)
  const meeting = getMeetingRow(db, meetingId)
  return Array.from({ length: Math.min(count, rids.length) }, (_, i) => rids[Math.floor(i * step)]!).map(
    rid => ({ rid, passage: passageFromSegment(db, segmentById(db, rid)!, meeting, '', 0, []) }),
  )
}
