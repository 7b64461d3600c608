/*
 * Gathers what earlier meetings can add to a chat question, and gives access to research and
 * lookups. A question that needs no history gets at most a list of earlier meetings. One that does
 * need it runs a briefing and a passage search side by side, whose results are merged, numbered
 * with H keys and laid out in one block. The history returned holds only passages whose key
 * appears in that block, so a citation can be traced to something the model was shown.
 */
import {
  earlierMeetingsBlock,
  whereTheAnswerIsNoPassages,
  whereTheAnswerIsRules,
  whereTheAnswerIsWithPassages,
} from '../../common/answers/lookup-rules.ts'
import { SELF_ID } from '../../common/identity/vault-store.ts'
import type { ChatAskRequest, MeetingChatContext } from '../../common/meeting-chat.ts'
import type { LookupRequest } from '../../common/memory/lookup.ts'
import type { ResearchStartRequest } from '../../common/memory/research.ts'
import type { Passage, SearchRequest } from '../../common/memory/search.ts'
import { estimateTokens } from '../../common/memory/token-budget.ts'
import { needsMeetingHistory, routeQuestion } from '../../common/questions/routing.ts'
import { parseTimePhrase } from '../../common/questions/time-phrases.ts'
import { type AnswerScope, isPerson, scopeByRelevance } from '../memory/answers/answer-scope.ts'
import { lastTimePassages } from '../memory/answers/last-time.ts'
import { newerPassages } from '../memory/answers/newer-values.ts'
import type { MemoryContext } from '../memory/context/context.ts'
import { nowIso } from '../memory/db/times.ts'
import { briefingBlock } from '../memory/live/briefing-blocks.ts'
import { cachedLiveContext, liveContext } from '../memory/live/live-context.ts'
import { numberPassages } from '../memory/prompts/evidence-blocks.ts'
import { lookupAgent } from '../memory/research/lookup/lookup-agent.ts'
import { openableMeetings } from '../memory/research/lookup/meeting-reads.ts'
import { researchRunner } from '../memory/research/research.ts'
import { searchDetailed } from '../memory/search/search.ts'
import { HISTORY_TURNS } from './chat-client.ts'
import { type ChatMemory, NO_MEMORY } from './chat-memory.ts'
import { meetingChatPrompt } from './chat-prompt.ts'

const EARLIER_MEETINGS_LIMIT = 8
const BLOCK_TOKENS = 1200
const PASSAGE_TOKENS = 1500
const SEARCH_LIMIT = 6
const BRIEFING_PASSAGES = 4
const BRIEFING_LINES = 30
const SEMANTIC_TIMEOUT_MS = 400
/** From this size of prompt on, the provider's cache saves more than writing to it costs. */
const CACHE_FROM_TOKENS = 17_250

/**
 * Takes the place of a briefing that failed or does not exist, so that the passages found by the
 * search can still be laid out.
 */
const NO_BRIEFING = { participants: [], projectGuesses: [], activeProjectId: null, relatedHistory: [] }

/** Loaded with the first question, since it brings the memory's search and the research with it. */
export function chatMemoryAccess(memory: MemoryContext) {
  return {
    contextFor: (request: ChatAskRequest) => buildMeetingChatMemory(memory, request),
    startResearch: (request: ResearchStartRequest) => researchRunner(memory).start(request),
    startLookup: (request: LookupRequest) => lookupAgent(memory).start(request),
    // Starting and cancelling each call lookupAgent(memory), so a cancel reaches the lookup only
    // as long as that returns the same agent for the same memory.
    cancelLookup: (lookupId: string) => lookupAgent(memory).cancel(lookupId),
  }
}

async function buildMeetingChatMemory(memory: MemoryContext, request: ChatAskRequest): Promise<ChatMemory> {
  const { question, context } = request
  // Both paths below use this id to keep the current meeting out of the results, so without it no
  // history is offered.
  if (!context.meetingId) return NO_MEMORY
  const entityIds = chatSpeakerLinks(context).map(({ entityId }) => entityId)
  if (!needsMeetingHistory(question)) {
    const meetings = openableMeetings(memory.db, {
      excludeId: context.meetingId,
      entityIds,
      limit: EARLIER_MEETINGS_LIMIT,
    })
    const list = earlierMeetingsBlock(meetings)
    return list ? { ...NO_MEMORY, block: `${list}\n\n${whereTheAnswerIsRules}` } : NO_MEMORY
  }

  // Each call catches its own failure; otherwise one rejection would make Promise.all discard the
  // other's result too. The user's own id is taken out for the search, which is about the other
  // people present.
  const [briefing, found] = await Promise.all([
    briefingFor(memory, context.meetingId, request).catch(() => null),
    findPassages(
      memory,
      request,
      entityIds.filter(id => id !== SELF_ID),
    ).catch(() => null),
  ])
  const related = briefing?.relatedHistory.slice(0, BRIEFING_PASSAGES) ?? []
  const known = found?.passages ?? []
  const lastTime = found?.lastTime ?? []
  const newer = newerPassages(memory.readCtx(), lastTime.length > 0 ? lastTime : [...related, ...known])
  // With last-time passages in front the list stops at six: 4 of them, 1 newer and 5 known
  // passages leave room for just the first known one. Without them the end is undefined and slice
  // keeps everything.
  const extras = [...lastTime, ...newer, ...known].slice(0, lastTime.length > 0 ? SEARCH_LIMIT : undefined)
  // The numbering runs over both lists and the related part is then cut off again, so the keys of
  // the extras do not start over at those of the briefing's passages. With 4 related passages the
  // slice starts at index 4.
  const passages = numberPassages([...related, ...extras], 'H').slice(related.length)
  const options = { maxTokens: PASSAGE_TOKENS, question, note: found?.note }
  const { block } = briefingBlock(briefing ?? NO_BRIEFING, passages, BLOCK_TOKENS, options)
  // needed stays true although nothing was found: the question is still one about history, and the
  // caller then leaves the contacts out.
  if (!block) return { ...NO_MEMORY, block: whereTheAnswerIsNoPassages, needed: true }
  // A passage whose key is not in the block is dropped from history. The brackets in the
  // comparison keep H1 from matching H12.
  return {
    block: `${block}\n\n${whereTheAnswerIsWithPassages}`,
    history: [...passages, ...related].filter(({ key }) => block.includes(`[${key}] `)),
    cacheBlock1: estimateChatPromptTokens(request) >= CACHE_FROM_TOKENS,
    needed: true,
  }
}

/** The live roster's decisions, then what the speakers were linked to before. */
function chatSpeakerLinks({ resolvedParticipants = [], speakers }: MeetingChatContext) {
  const links = new Map<number, string>()
  for (const { speakerId, action, entityId } of resolvedParticipants) {
    if (action === 'self') links.set(speakerId, SELF_ID)
    else if (action === 'link' && entityId) links.set(speakerId, entityId)
  }
  // The check protects the roster: a speaker marked 'self' there keeps SELF_ID even if an older
  // link names someone else. A roster entry that gave no link falls back to the older one.
  for (const { id, entityId } of speakers) if (entityId && !links.has(id)) links.set(id, entityId)
  return Array.from(links, ([speakerId, entityId]) => ({ speakerId, entityId }))
}

async function briefingFor(
  memory: MemoryContext,
  meetingId: string,
  { context, activeProjectId }: ChatAskRequest,
) {
  const cached = cachedLiveContext(memory, meetingId)
  const participants = chatSpeakerLinks(context)
  // A cached briefing is used as it is. Without linked participants there is nobody to brief on,
  // and the empty cache result is returned.
  if (cached || participants.length === 0) return cached
  const recentText = context.utterances
    .slice(-BRIEFING_LINES)
    .map(({ text }) => text)
    .join('\n')
  return liveContext(memory, {
    meetingId,
    participants,
    recentText,
    pinnedProjectId: activeProjectId ?? null,
  })
}

async function findPassages(
  memory: MemoryContext,
  { question, context, activeProjectId }: ChatAskRequest,
  entityIds: string[],
): Promise<{ passages: Passage[]; lastTime?: Passage[]; note?: string }> {
  // A question routed as 'fast' skips the search, so its history can come only from the briefing.
  if (routeQuestion(question) === 'fast') return { passages: [] }
  const search = (request: SearchRequest) =>
    searchDetailed(memory, request, { semanticTimeoutMs: SEMANTIC_TIMEOUT_MS })
  const request: SearchRequest = {
    query: question,
    excludeMeetingId: context.meetingId,
    projectIds: activeProjectId ? [activeProjectId] : undefined,
    entityIds,
    preferEntityIds: entityIds,
    limit: SEARCH_LIMIT,
    includeItems: false,
  }
  const { result, scope } = await scopeByRelevance(search, request, await search(request), question)
  const named = result.queryEntities.map(({ ids }) => ids)
  // "last time" of a project or a company may have been with others
  const isOfPeople = parseTimePhrase(question, nowIso()).lastTime && named.flat().every(isPerson)
  // People named in the question take precedence over those present, so "last time with Tom" looks
  // for Tom even when only Anna is there. When nothing is named, every() on the empty list is
  // true, and a plain "last time" counts as one about the people present.
  const people = named.length > 0 ? named : entityIds.map(id => [id])
  return {
    passages: result.passages,
    lastTime: isOfPeople ? await lastTimePassages(memory, people, request, search) : [],
    note: scope?.reason === 'relevance' ? disambiguationNote(scope) : undefined,
  }
}

function disambiguationNote({ name, person, others: [other] }: AnswerScope): string {
  const described = ({ name, disambiguator }: AnswerScope['person']) =>
    disambiguator ? `${name} (${disambiguator})` : name
  // Only the first of the other candidates is offered; without one the sentence is left out.
  const offer = other ? ` In one short last line, offer to look up ${described(other)} instead.` : ''
  return `"${name}" in the question is ${described(person)}, the person the earlier meetings involve. Answer about that person only, and say which one is meant.${offer}`
}

/**
 * Measures the single prompt without the memory block, plus the latest history turns and the
 * question. Since the prompt is really built for this, a truncated transcript counts at its
 * shortened length.
 */
function estimateChatPromptTokens({ context, messages, question }: ChatAskRequest): number {
  const texts = [
    meetingChatPrompt(context),
    ...messages.slice(-HISTORY_TURNS).map(({ content }) => content),
    question,
  ]
  return texts.reduce((sum, text) => sum + estimateTokens(text), 0)
}
