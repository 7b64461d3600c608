import type { BriefingRequest, MeetingBriefing } from '../../../common/memory/live.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'
import { holdersOfFormerIds } from '../contacts/follow-identity.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import { getMeta } from '../db/meta.ts'
import { searchDetailed } from '../search/search.ts'
import { ownerIdentity } from '../summaries/entity-summary.ts'
import { int8Cosine, type QuantizedVector, quantizeVector } from '../vectors/quantize.ts'
import { readVector } from '../vectors/vector-store.ts'
import { liveBriefing } from './briefing.ts'
import type { ItemSimilarity } from './participant-items.ts'

/** People are talking: a briefing without the semantic part beats a late one. */
const LIVE_EMBED_TIMEOUT_MS = 400
const CACHED_MEETINGS = 3

/** By meeting id, oldest first. */
const briefings = perMemory(ctx => {
  const cache = new Map<string, MeetingBriefing>()
  ctx.onChanged(() => cache.clear())
  return cache
})

export async function liveContext(ctx: MemoryContext, asked: BriefingRequest): Promise<MeetingBriefing> {
  // the page may not have heard yet who was merged into whom
  const mergedInto = holdersOfFormerIds(ctx.identity.store)
  const participants = asked.participants.map(({ speakerId, entityId }) => ({
    speakerId,
    entityId: mergedInto.get(entityId ?? '') ?? entityId,
  }))
  const request = { ...asked, participants }
  const briefing = await liveBriefing(
    {
      ...ctx.readCtx(),
      search: asked => searchDetailed(ctx, asked, { semanticTimeoutMs: LIVE_EMBED_TIMEOUT_MS }),
      itemSimilarity: itemSimilarityFn(ctx, request.recentText),
      owner: ownerIdentity(ctx),
    },
    request,
  )
  const cache = briefings(ctx)
  cache.delete(request.meetingId)
  cache.set(request.meetingId, briefing)
  if (cache.size > CACHED_MEETINGS) cache.delete(cache.keys().next().value!)
  return briefing
}

/** The meeting's last briefing, until anything in the memory changes. */
export function cachedLiveContext(ctx: MemoryContext, meetingId: string): MeetingBriefing | null {
  return briefings(ctx).get(meetingId) ?? null
}

export function dropLiveContext(ctx: MemoryContext, meetingId: string): void {
  briefings(ctx).delete(meetingId)
}

/** Embeds the recent talk once, on first use. Null when there is too little talk or no semantic index. */
function itemSimilarityFn(ctx: MemoryContext, recentText: string): ItemSimilarity | null {
  const model = getMeta(ctx.db, 'embed_model')
  if (!model || !ctx.settings.semanticIndex || recentText.trim().length < 40) return null
  let embedding: Promise<QuantizedVector | null> | undefined
  return async itemIds => {
    embedding ??= embedTalk(ctx, model, recentText.slice(-3_000))
    const talk = await embedding
    const similarities = new Map<string, number>()
    for (const id of itemIds) {
      const item = talk && readVector(ctx.db, 'item', id)
      if (item) similarities.set(id, int8Cosine(talk, item))
    }
    return similarities
  }
}

async function embedTalk(ctx: MemoryContext, model: string, text: string): Promise<QuantizedVector | null> {
  const signal = timeoutSignal(LIVE_EMBED_TIMEOUT_MS, ctx.signal)
  const answer = await ctx.llm.embed([text], 'live', signal).catch(() => null)
  return answer?.model === model && answer.vectors[0]?.length ? quantizeVector(answer.vectors[0]) : null
}
