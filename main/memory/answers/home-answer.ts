/*
 * Turns a home chat question into an answer with citations. Evidence is gathered once; a loop then
 * asks the model and, at its first request, loads further meetings and asks again with a rebuilt
 * prompt. The passages which that loop hands back, rather than those first gathered, are what
 * citations resolve against, because opened meetings and newer values join them on the way. What
 * streams out passes two filters, while the returned text is built separately from the complete
 * reply.
 */
import { buildCitations } from '../../../common/answers/citations.ts'
import { researchMarkerFilter, takeResearchMarker } from '../../../common/answers/research-marker.ts'
import { namedDay } from '../../../common/clock.ts'
import type { VaultAskRequest } from '../../../common/home-chat.ts'
import { isNewUser } from '../../../common/identity/vault-store.ts'
import type { HomeAnswerExtras } from '../../../common/memory/answer-extras.ts'
import type { Passage } from '../../../common/memory/search.ts'
import { estimateTokens } from '../../../common/memory/token-budget.ts'
import { shouldSuggestResearch } from '../../../common/questions/routing.ts'
import { stemTokens } from '../../../common/search/full-text.ts'
import { tokenOverlap } from '../../../common/search/tokenize.ts'
import { HISTORY_LENGTH, lastTurns } from '../../identity/home-chat/conversation.ts'
import { openRequestHolder, parseOpenRequest } from '../../identity/home-chat/open-request.ts'
import { ownerProfileBlock } from '../../identity/model/vault-digest.ts'
import type { MemoryContext } from '../context/context.ts'
import { nowIso } from '../db/times.ts'
import { memoryItemLines, passagesByKey } from '../prompts/evidence-blocks.ts'
import { buildAnswerPrompt } from '../prompts/home-answer-prompt.ts'
import { type AnswerEvidence, gatherAnswerEvidence, itemPassageKeys } from './answer-evidence.ts'
import { citeNotes } from './answer-notes.ts'
import { type AnswerScope, swapQuestionName } from './answer-scope.ts'
import { withCitedUtterances } from './cited-utterances.ts'
import { withNewerValues } from './newer-values.ts'
import { openRequested } from './opened-meetings.ts'

const ANSWER_PROMPT_CAP = 60_000
/**
 * The first call may ask for meetings, a second request is refused, and whatever the third call
 * replies is returned, which bounds the loop.
 */
const MOST_CALLS = 3
const QUESTION_CHARS = 500

const NOTHING_TO_OPEN =
  'The meetings you asked for are already loaded above or do not exist. Answer now from what you have.'
const STOP_ASKING = `${NOTHING_TO_OPEN} Do not ask to open meetings again.`

/** Answers a question of the home chat from the memory; `onDelta` gets what may be shown while it streams. */
export async function answerHomeQuestion(
  ctx: MemoryContext,
  request: VaultAskRequest,
  onDelta: (text: string) => void,
  signal: AbortSignal,
): Promise<{ full: string; extras: Partial<HomeAnswerExtras>; material: string }> {
  const { question } = request
  const evidence = await gatherAnswerEvidence(ctx, request, signal)
  const { reply, passages, status } = await converse(ctx, request, evidence, onDelta, signal)
  const marker = takeResearchMarker(reply)
  // Citations resolve against the whole transcript where a passage has one, since its `text` may
  // be a cut of a few lines, as `itemSources` makes it.
  const { answer, citations } = buildCitations(
    marker.text,
    passagesByKey(passages.map(passage => ({ ...passage, text: passage.transcript ?? passage.text }))),
  )
  const { text, noteCitations } = citeNotes(answer, evidence.notes)
  const told = stemTokens(text)
  // The overlap must exceed one half; exactly 0.5 doesn't count. It matters only while the status
  // is `nothing_found`, as any other status is passed on unchanged.
  const isFromMemory = evidence.items.some(({ statement }) => tokenOverlap(stemTokens(statement), told) > 0.5)
  // below an answer from the memory, the notes or the contacts, "nothing found" would deny it
  const isAnswered =
    status === 'nothing_found' &&
    (citations.length > 0 || noteCitations.length > 0 || evidence.hasContactMatch || isFromMemory)
  // Used only when the model's marker carries no question; without `allowResearch` both are
  // dropped.
  const ownSuggestion = shouldSuggestResearch(question, nowIso()) ? question.slice(0, QUESTION_CHARS) : null
  return {
    full: text,
    material: [...passages, ...evidence.notes].map(read => read.text).join('\n'),
    extras: {
      citations: await withCitedUtterances(ctx, citations),
      noteCitations,
      coverage: evidence.coverage,
      resultStatus: isAnswered ? 'found' : status,
      researchTaskId: null,
      researchSuggestion: request.allowResearch ? (marker.question ?? ownSuggestion) : null,
      otherPerson: otherPersonOf(evidence.scope, question),
    },
  }
}

/** Asks until the model answers. Its first request to open meetings is granted; none of them is shown. */
async function converse(
  ctx: MemoryContext,
  request: VaultAskRequest,
  evidence: AnswerEvidence,
  onDelta: (text: string) => void,
  signal: AbortSignal,
) {
  const history = lastTurns(request.messages, HISTORY_LENGTH)
  let { passages, status } = evidence
  let system = answerPrompt(ctx, request, evidence, passages)
  // One filter spans all calls, while each call puts a fresh holder in front of it. As the holder
  // feeds the filter, it has to be ended first.
  const filter = researchMarkerFilter(onDelta)
  for (let calls = 1; ; calls++) {
    signal.throwIfAborted()
    const holder = openRequestHolder(filter.push)
    const { text: reply } = await ctx.llm.stream({
      task: 'home_answer',
      ref: request.requestId,
      system,
      user: request.question,
      history,
      maxTokens: 8_000,
      effort: 'high',
      signal,
      onDelta: holder.push,
    })
    const wanted = parseOpenRequest(takeResearchMarker(reply).text)
    holder.end(wanted !== null)
    if (!wanted) filter.end()
    if (!wanted || calls === MOST_CALLS) return { reply, passages, status }

    // Only the first call can open meetings. If it asks for none that can be opened, the note is
    // appended to the same prompt and the model is asked again; a second request gets the firmer
    // note.
    const opened = calls === 1 ? await openRequested(ctx, wanted, passages) : []
    if (opened.length === 0) {
      system += `\n\n${calls === 1 ? NOTHING_TO_OPEN : STOP_ASKING}`
      continue
    }
    if (status === 'nothing_found') status = 'found'
    // Remembers where the earlier passages end, because `withNewerValues` appends to the list it
    // is given. With 12 found, 3 opened and 2 added as sources, the first 12 may be trimmed from
    // the prompt and the other 5 are kept.
    const found = passages.length
    const known = withNewerValues(ctx.readCtx(), evidence.items, [...passages, ...opened])
    passages = known.passages
    system = answerPrompt(
      ctx,
      request,
      { ...evidence, items: known.items, status },
      passages.slice(0, found),
      passages.slice(found),
    )
  }
}

/** A prompt that is too long loses the weakest search results, never a meeting that the model asked for. */
function answerPrompt(
  ctx: MemoryContext,
  request: VaultAskRequest,
  evidence: AnswerEvidence,
  found: Passage[],
  opened: Passage[] = [],
): string {
  const { profile } = ctx.identity.store
  const passages = [...found, ...opened]
  const prompt = buildAnswerPrompt({
    ...evidence,
    passages,
    today: namedDay(new Date()),
    ownerName: profile?.name || null,
    profileBlock: ownerProfileBlock(profile),
    isNewUser: isNewUser(ctx.identity.store),
    itemsBlock: memoryItemLines(evidence.items, itemPassageKeys(evidence.items, passages)),
    allowResearchDirective: Boolean(request.allowResearch),
  })
  // Each round drops about 15 percent from the end of `found`, so that list must come strongest
  // first: 20 passages shrink to 17, 14, 11, 9, 7, 5 and then 4. At four or fewer the prompt is
  // returned even if it is still above the cap.
  if (found.length <= 4 || estimateTokens(prompt) <= ANSWER_PROMPT_CAP) return prompt
  return answerPrompt(ctx, request, evidence, found.slice(0, Math.floor(0.85 * found.length)), opened)
}

/** Somebody whom the question can name: others may be known only as it calls them already, or as the first one is. */
function otherPersonOf(scope: AnswerScope | null, question: string): HomeAnswerExtras['otherPerson'] {
  if (scope?.reason !== 'relevance') return null
  const asked = ({ name }: AnswerScope['person']) => swapQuestionName(question, scope.name, name)
  // Compares whole questions, not names. If "Anna" was asked about and Anna Berg was chosen,
  // another "Anna" gives the same question back and another "Anna Berg" gives the chosen one's, so
  // both are passed over; "Anna Holm" gives a new question and is offered.
  const other = scope.others.find(each => ![question, asked(scope.person)].includes(asked(each)))
  if (!other) return null
  return {
    name: other.name,
    detail: other.disambiguator,
    question: asked(other).slice(0, QUESTION_CHARS),
  }
}
