import type { VaultAskRequest } from '../../../common/home-chat.ts'
import type { SearchRequest, SearchResult } from '../../../common/memory/search.ts'
import { inTurn } from '../../../common/search/rank-fusion.ts'
import { lastTurns } from '../../identity/home-chat/conversation.ts'
import type { MemoryContext } from '../context/context.ts'
import { searchDetailed } from '../search/search.ts'
import { type AnswerScope, recentPersonIds, scopeByRelevance } from './answer-scope.ts'

const SEARCH_LIMIT = 40
const EARLIER_QUESTIONS = 2
/** An example of the page, copied with its quotation marks, which would else have to be found word for word. */
const WHOLE_QUOTE = /^\s*["“「]([^"“”「」]+[?？])["”」]\s*$/

interface AnswerSearch
  extends Pick<
    SearchResult,
    'passages' | 'items' | 'coverage' | 'status' | 'timeRange' | 'softRange' | 'queryEntities'
  > {
  scope: AnswerScope | null
}

/** A follow-up often asks about what the questions before it found, so their passages come along. */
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
    const { result, scope } = await scopeByRelevance(search, asked, first, question)
    return { ...result, scope }
  }

  const earlier = earlierQuestions(request)
  const own = scopedSearch(question)
  if (earlier.length === 0) return own
  return withEarlier(...(await Promise.all([own, scopedSearch(earlier.join('\n'))])))
}

/** Those that a follow-up may be about, oldest first. */
export function earlierQuestions({ messages }: VaultAskRequest): string[] {
  const asked = messages.filter(({ role }) => role === 'user')
  return lastTurns(asked, EARLIER_QUESTIONS).map(({ content }) => content)
}

function withEarlier(own: AnswerSearch, earlier: AnswerSearch): AnswerSearch {
  // whom the question names itself counts over whom the conversation was about
  const namesSomebody = own.queryEntities.length > 0
  const others = earlier.queryEntities.filter(({ status }) => !namesSomebody || status === 'unique')
  return {
    ...own,
    status: earlier.status === 'found' ? 'found' : own.status,
    scope: namesSomebody ? own.scope : earlier.scope,
    queryEntities: interleaved(own.queryEntities, others, ({ ids }) => ids.join()),
    passages: interleaved(
      own.passages,
      earlier.passages,
      ({ meetingId, utteranceId }) => `${meetingId} ${utteranceId}`,
    ),
    items: interleaved(own.items, earlier.items, ({ id }) => id),
  }
}

/** One of each list in turn, none twice. */
function interleaved<T>(first: readonly T[], second: readonly T[], keyOf: (entry: T) => string): T[] {
  return [...Map.groupBy(inTurn([first, second]), keyOf).values()].map(([best]) => best!)
}
