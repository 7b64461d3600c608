/*
 * Builds the briefing for a meeting and keeps the latest ones in a small cache for each memory.
 * liveContext fills it and cachedLiveContext only reads it; dropLiveContext removes one meeting,
 * while a change in the memory empties it.
 */
import type { BriefingRequest, MeetingBriefing } from '../../../common/memory/live.ts'
import { holdersOfFormerIds } from '../contacts/follow-identity.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import { liveBriefing } from './briefing.ts'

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
  const briefing = await liveBriefing(ctx, request)
  const cache = briefings(ctx)
  // A Map keeps the place of a key that is set again, so without the delete a refreshed meeting
  // would still count as the oldest. With a, b and c cached, adding d drops a.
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
