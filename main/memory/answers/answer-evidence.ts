import type { VaultAskRequest } from '../../../common/memory/home-chat.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import type { Passage, QueryEntity, SearchResult } from '../../../common/memory/search.ts'
import { trimToTokens } from '../../../common/memory/token-budget.ts'
import { distinctValues } from '../../../common/values.ts'
import { dataBlock } from '../../ai/data-block.ts'
import { queryText } from '../../identity/home-chat/conversation.ts'
import type { MemoryContext, ReadContext } from '../context.ts'
import { dayOf, newestFirst } from '../db/times.ts'
import { personIdentityLine, relationToUser } from '../live/person-lines.ts'
import { type AnswerNote, numberPassages, oneLine, passageTokens } from '../prompts/evidence-blocks.ts'
import { retrieveNotesForAnswer } from './answer-notes.ts'
import { type AnswerScope, ambiguityNote, scopeNote } from './answer-scope.ts'
import { searchForAnswer } from './answer-search.ts'

const ANSWER_PASSAGE_BUDGET = 24_000
const BRIEFS_BUDGET = 3_000
const SAME_MOMENT_SEC = 0.001

export interface AnswerEvidence
  extends Pick<SearchResult, 'passages' | 'items' | 'coverage' | 'status' | 'timeRange'> {
  scope: AnswerScope | null
  notes: AnswerNote[]
  peopleRules: string[]
  briefsBlock: string
  openableIndex: string
}

/** All that the memory has for one question, cut to the prompt's budgets. */
export async function gatherAnswerEvidence(
  ctx: MemoryContext,
  request: VaultAskRequest,
  signal: AbortSignal,
): Promise<AnswerEvidence> {
  const read = ctx.readCtx()
  const { question } = request
  const result = await searchForAnswer(ctx, request, signal)
  const { scope } = result

  const found = result.status === 'nothing_found' ? [] : result.passages
  const passages = passagesWithinBudget(found)
  const named = result.queryEntities.slice(0, 6)
  const knownIds = result.queryEntities.filter(({ status }) => status === 'unique').flatMap(({ ids }) => ids)
  return {
    passages,
    items: result.items.slice(0, 20),
    coverage: {
      ...result.coverage,
      droppedForBudget: result.coverage.droppedForBudget + found.length - passages.length,
    },
    status: result.status,
    timeRange: result.timeRange,
    scope,
    notes: retrieveNotesForAnswer(ctx.db, queryText(request), knownIds),
    peopleRules: [
      ...(scope ? [scopeNote(scope)] : []),
      ...named.filter(({ status }) => status === 'ambiguous').map(ambiguityNote),
    ].map(oneLine),
    briefsBlock: briefsBlock(
      { ...read, lang: /[\u3040-\u30ff\u4e00-\u9fff]/.test(question) ? 'ja' : 'en' },
      named,
    ),
    openableIndex: openableIndex(passages),
  }
}

/** One that is too long is left out; a shorter one after it may still fit. */
export function passagesWithinBudget(passages: readonly Passage[]): Passage[] {
  const kept: Passage[] = []
  let budget = ANSWER_PASSAGE_BUDGET
  for (const passage of passages) {
    if (passageTokens(passage) > budget) continue
    budget -= passageTokens(passage)
    kept.push(passage)
  }
  return numberPassages(kept)
}

/** For each item the passages in which it was said first and last. */
export function itemPassageKeys(items: readonly MemoryItem[], passages: readonly Passage[]): string[][] {
  const keyAt = (meetingId: string | null, at: number) =>
    passages.find(
      passage =>
        passage.meetingId === meetingId &&
        at >= passage.startSec - SAME_MOMENT_SEC &&
        at <= passage.endSec + SAME_MOMENT_SEC,
    )?.key
  return items.map(({ evidence }) => {
    const keys = distinctValues(
      evidence
        .filter(({ startSec }) => startSec !== null)
        .sort((a, b) => newestFirst(b.meetingDate, a.meetingDate) || a.startSec! - b.startSec!)
        .map(({ meetingId, startSec }) => keyAt(meetingId, startSec!)),
    )
    return distinctValues([keys[0], keys.at(-1)])
  })
}

function briefsBlock(read: ReadContext, entities: readonly QueryEntity[]): string {
  const lines = entities
    .flatMap(({ candidates }) => candidates.slice(0, 3))
    .map(({ entityId, name, lastMetAt }) => {
      const identity = personIdentityLine(read, entityId)
      const parts = [
        `- ${name}${identity ? `: ${identity}` : ''}`,
        relationToUser(read, entityId).line,
        lastMetAt && `last met ${dayOf(lastMetAt)}`,
      ]
      return parts.filter(Boolean).join('; ')
    })
  return lines.length > 0 ? dataBlock('memory', 'briefs', trimToTokens(lines.join('\n'), BRIEFS_BUDGET)) : ''
}

function openableIndex(passages: readonly Passage[]): string {
  return [...new Map(passages.map(passage => [passage.meetingId, passage])).values()]
    .sort((a, b) => newestFirst(a.meetingDate, b.meetingDate))
    .map(({ meetingDate, meetingTitle }) => `- ${dayOf(meetingDate)} | ${oneLine(meetingTitle)}`)
    .join('\n')
}
