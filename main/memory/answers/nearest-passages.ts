import type { MemoryContext } from '../context/context.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { readQuestion } from '../search/passages/question.ts'
import { readScope } from '../search/passages/scope.ts'
import { passageFromSegment, type SegmentPassage, segmentById } from '../search/passages/segment-rows.ts'
import { bm25Signal } from '../search/passages/signals.ts'
import { contentTerms, dropGenericVerbs } from '../search/question/terms.ts'
import { searchDeps } from '../search/search.ts'

const MOST_PASSAGES = 12

/**
 * For a question to which the search has no sure answer: the passages that share most of its words. The model can
 * tell whether one of them answers it, and "nothing found" would hide it.
 */
export async function nearestPassages(ctx: MemoryContext, question: string): Promise<SegmentPassage[]> {
  const { db } = ctx
  const request = { query: question, timeRange: null }
  const content = dropGenericVerbs(contentTerms(question))
  if (content.length === 0) return []
  const asked = readQuestion(searchDeps(ctx), request)
  const found = await bm25Signal(db, { ...asked, content }, await readScope(db, request, null))
  return found.slice(0, MOST_PASSAGES).flatMap(({ rid, meeting_id }) => {
    const segment = segmentById(db, rid)
    if (!segment) return []
    return { rid, passage: passageFromSegment(db, segment, getMeetingRow(db, meeting_id), '', 0, ['bm25']) }
  })
}
