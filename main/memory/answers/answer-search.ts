import type { VaultAskRequest } from '../../../common/home-chat.ts'
import type { SearchRequest, SearchResult } from '../../../common/memory/search.ts'
import { queryText } from '../../identity/home-chat/conversation.ts'
import type { MemoryContext } from '../context/context.ts'
import { searchDetailed } from '../search/search.ts'
import { type AnswerScope, recentPersonIds, scopeByRelevance } from './answer-scope.ts'

const SEARCH_LIMIT = 40
/** An example of the page, copied with its quotation marks, which would else have to be found word for word. */
const WHOLE_QUOTE = /^\s*["“「]([^"“”「」]+[?？])["”」]\s*$/

interface AnswerSearch
  extends Pick<SearchResult, 'passages' | 'items' | 'coverage' | 'status' | 'timeRange' | 'queryEntities'> {
  scope: AnswerScope | null
}

/**
 * A follow-up needs the words of the questions before it, but after a change of subject those hide every match.
 * So a later question is searched for both ways.
 */
export async function searchForAnswer(
  ctx: MemoryContext,
  request: VaultAskRequest,
  signal: AbortSignal,
): Promise<AnswerSearch> {
  const question = request.question.replace(WHOLE_QUOTE, '$1')
  const read = ctx.readCtx()
  const preferEntityIds = recentPersonIds(read, request.messages)
  const search = (asked: SearchRequest) => {
    signal.throwIfAborted()
    return searchDetailed(ctx, asked)
  }
  const scopedSearch = async (query: string): Promise<AnswerSearch> => {
    const asked = { query, limit: SEARCH_LIMIT, includeItems: true, preferEntityIds }
    const first = await search(asked)
    const { result, scope } = await scopeByRelevance(search, asked, first, { question, nowIso: read.nowIso })
    return { ...result, scope }
  }

  const query = queryText({ ...request, question })
  if (query === question) return scopedSearch(question)
  const [alone, inContext] = await Promise.all([scopedSearch(question), scopedSearch(query)])
  return combined(alone, inContext)
}

function combined(alone: AnswerSearch, inContext: AnswerSearch): AnswerSearch {
  // whom the question names itself counts over whom the conversation was about
  const people = alone.queryEntities.length > 0 && {
    scope: alone.scope,
    queryEntities: interleaved(
      alone.queryEntities,
      inContext.queryEntities.filter(({ status }) => status === 'unique'),
      ({ ids }) => ids.join(),
    ),
  }
  if (alone.status !== 'found') return { ...inContext, ...people }
  if (inContext.status !== 'found') return alone
  const wider = alone.coverage.meetingsInScope > inContext.coverage.meetingsInScope ? alone : inContext
  return {
    ...inContext,
    ...people,
    coverage: wider.coverage,
    timeRange: wider.timeRange,
    passages: interleaved(
      inContext.passages,
      alone.passages,
      ({ meetingId, utteranceId }) => `${meetingId} ${utteranceId}`,
    ),
    items: interleaved(inContext.items, alone.items, ({ id }) => id),
  }
}

/** One of each list in turn, none twice. */
function interleaved<T>(first: readonly T[], second: readonly T[], keyOf: (entry: T) => string): T[] {
  const inTurn = [first, second]
    .flatMap(list => list.map((entry, rank) => ({ entry, rank })))
    .sort((a, b) => a.rank - b.rank)
  return [...Map.groupBy(inTurn, ({ entry }) => keyOf(entry)).values()].map(([best]) => best!.entry)
}
