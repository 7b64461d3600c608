/*
 * Carries one research task from question to stored answer: it plans with a model, gathers
 * evidence, has passages read in parallel and then has the claims written up with citations. Each
 * step hands its result to the next, while the cost and progress so far sit in two fields that are
 * saved with every report. Reporting is also where a cancel takes effect, so each step reports
 * when it begins. A failed planning call or an unread part does not end the run; other errors do,
 * and are stored as a short code.
 */
import { buildCitations } from '../../../../common/answers/citations.ts'
import { namedDay } from '../../../../common/clock.ts'
import { parseLlmJson } from '../../../../common/language-model/model-json.ts'
import type { ResearchCost, ResearchProgress, ResearchStatus } from '../../../../common/memory/research.ts'
import type { SearchCoverage } from '../../../../common/memory/search.ts'
import { estimateTokens } from '../../../../common/memory/token-budget.ts'
import { messageOf } from '../../../../common/values.ts'
import { DailyBackgroundLimitError, type LlmRequest } from '../../../ai/llm-client.ts'
import { CodedError } from '../../../basics/requests.ts'
import { withCitedUtterances } from '../../answers/cited-utterances.ts'
import type { MemoryContext } from '../../context/context.ts'
import { nowIso } from '../../db/times.ts'
import { passagesByKey } from '../../prompts/evidence-blocks.ts'
import { listEntityRows } from '../../rows/entities.ts'
import { withCall } from '../tasks/model-cost.ts'
import { NO_PROGRESS, NO_RESEARCH_COST, type ResearchScope, type TaskChange } from '../tasks/task-rows.ts'
import { parseResearchClaims, type ResearchClaim, readingChunks } from './claims.ts'
import { type Evidence, gatherEvidence } from './gather.ts'
import { fallbackResearchPlan, parseResearchPlan, type ResearchPlan } from './plan.ts'
import {
  buildResearchPlanPrompt,
  buildResearchReadPrompt,
  buildResearchSynthesisPrompt,
  type ResearchAnchor,
  type SynthesisInput,
} from './prompts.ts'
import { stripQuestionPreamble } from './question-preamble.ts'

const RESEARCH_READ_PARALLEL = 3
/**
 * Limits the estimated size of the user part of the synthesis prompt only; the system part is not
 * counted.
 */
const RESEARCH_SYNTHESIS_TOKENS = 30_000

interface RunTask {
  id: string
  question: string
  scope: ResearchScope
  anchor: ResearchAnchor | null
  signal: AbortSignal
  /** Stores and pushes a change of the task. */
  update: (change: TaskChange) => void
}

/** One run of a task: plan, search, read, write. */
export class ResearchRun {
  readonly #ctx: MemoryContext
  readonly #task: RunTask
  #cost: ResearchCost = NO_RESEARCH_COST
  #progress: ResearchProgress = NO_PROGRESS

  constructor(ctx: MemoryContext, task: RunTask) {
    this.#ctx = ctx
    this.#task = task
  }

  /** Every outcome ends in the task's row; it fails only when that can't be written. */
  async run(): Promise<void> {
    // The steps must run in this order, since each needs what the one before returned. Anything
    // they throw, a cancel included, ends in the catch below.
    try {
      const plan = await this.#plan()
      const evidence = await this.#search(plan)
      const { claims, unread } = await this.#read(evidence)
      const coverage = { ...evidence.coverage, unread }
      // The evidence holds only nearest matches and reading them gave no claim, so "found" would
      // promise too much.
      const isMissing = evidence.areNearest && claims.length === 0 && evidence.status === 'found'
      // An unread part outranks "nothing found": what was not read could still have held the
      // answer.
      const status = unread ? 'incomplete' : isMissing ? 'nothing_found' : evidence.status
      await this.#write(plan, { ...evidence, coverage, status }, claims)
    } catch (error) {
      // The signal decides, not the error, because an aborted call may surface as any kind of
      // error.
      const outcome: TaskChange = this.#task.signal.aborted
        ? { status: 'cancelled' }
        : { status: 'failed', error: researchErrorCode(error) }
      // Goes straight to `update`, since `#report` would throw again on an aborted signal and the
      // row would stay active.
      this.#task.update({ ...outcome, cost_json: this.#cost, finished_at: nowIso() })
    }
  }

  async #plan(): Promise<ResearchPlan> {
    const { question, anchor } = this.#task
    const now = nowIso()
    this.#enter('planning', { started_at: now })
    const knownNames = listEntityRows(this.#ctx.db).map(({ name }) => name)
    const prompt = buildResearchPlanPrompt(question, namedDay(now), knownNames, anchor)
    const request = { task: 'research_plan', ...prompt, maxTokens: 600, effort: 'low' } as const
    // the question alone makes a plan too
    const reply = await this.#ask(request).catch(() => null)
    // The catch above swallows a cancel as well; the `#report` that follows is what stops the run
    // then.
    const plan = parseResearchPlan(fallbackResearchPlan(question), parseLlmJson(reply))
    this.#report({ title: plan.title, plan_json: plan })
    return plan
  }

  async #search(plan: ResearchPlan): Promise<Evidence> {
    this.#enter('searching')
    const evidence = await gatherEvidence(this.#ctx, { ...this.#task, plan })
    const { passages, coverage } = evidence
    this.#progress = {
      ...this.#progress,
      meetingsSearched: coverage.indexedInScope,
      meetingsTotal: coverage.meetingsInScope,
      passagesFound: passages.length,
    }
    // The row keeps each passage's key and place, not its text.
    this.#report({
      evidence_json: passages.map(({ key, meetingId, utteranceId, startSec, speakerEntityIds }) => ({
        key,
        meetingId,
        utteranceId,
        startSec,
        speakerEntityIds,
      })),
      coverage_json: coverage,
      entity_refs_json: evidence.entityIds,
    })
    return evidence
  }

  /** A part that can't be read leaves the rest of use, but the answer must say so. */
  async #read({ widened }: Evidence): Promise<{ claims: ResearchClaim[]; unread: SearchCoverage['unread'] }> {
    const { question, anchor } = this.#task
    this.#enter('reading')
    const chunks = readingChunks(widened)
    const byKey = passagesByKey(widened)
    const read: Array<{ claims: ResearchClaim[]; failure?: string }> = []
    // Takes three chunks at a time and waits for the whole batch. With seven chunks the slices are
    // 0 to 3, 3 to 6 and 6 to 7.
    for (let end = RESEARCH_READ_PARALLEL; read.length < chunks.length; end += RESEARCH_READ_PARALLEL) {
      const batch = chunks.slice(read.length, end).map(async chunk => {
        const prompt = buildResearchReadPrompt(question, chunk, this.#ctx.ownerDisplayName(), anchor)
        try {
          const reply = await this.#ask({ task: 'research_read', ...prompt, maxTokens: 1_500, effort: 'low' })
          // A reply without usable JSON counts as unread, while a valid reply with no claims
          // counts as read.
          if (!parseLlmJson(reply)) return { claims: [], failure: 'llm_incomplete' }
          return { claims: parseResearchClaims(reply, byKey) }
        } catch (error) {
          return { claims: [], failure: researchErrorCode(error) }
        }
      })
      // `Promise.all` keeps the order, so `read[i]` belongs to `chunks[i]`; the count of unread
      // passages below rests on that.
      read.push(...(await Promise.all(batch)))
      // A meeting spread over several chunks counts once, and one whose chunk failed counts too.
      const meetings = new Set(chunks.slice(0, end).flatMap(chunk => chunk.map(({ meetingId }) => meetingId)))
      this.#progress = { ...this.#progress, meetingsRead: meetings.size }
      this.#report()
    }
    // The first failure gives the reason for all. If chunks of 8 and 5 passages failed, `passages`
    // is 13.
    const reason = read.find(({ failure }) => failure)?.failure
    const passages = chunks.filter((_, i) => read[i]?.failure).flat().length
    return { claims: read.flatMap(({ claims }) => claims), unread: reason ? { passages, reason } : undefined }
  }

  async #write(plan: ResearchPlan, evidence: Evidence, claims: ResearchClaim[]): Promise<void> {
    const { question, anchor } = this.#task
    this.#enter('writing')
    const prompt = fittedSynthesisPrompt({
      ...evidence,
      question,
      anchor,
      claims,
      intent: plan.intent,
      shape: plan.shape,
      today: namedDay(nowIso()),
      ownerName: this.#ctx.ownerDisplayName(),
    })
    const reply = await this.#ask({ task: 'research_synthesis', ...prompt, maxTokens: 2_500 })
    // However many calls were made, a run that gets this far counts as one AI use. It must come
    // after the last `#ask`, which replaces the cost.
    this.#cost = { ...this.#cost, aiUses: 1 }
    // The opening sentence is cut first, so the citations are built from the text that is stored.
    // All claims are passed, even those that the prompt had no room for.
    const { answer, citations } = buildCitations(
      stripQuestionPreamble(reply),
      passagesByKey(evidence.widened),
      claims,
    )
    if (!answer) throw new Error('The model gave no answer.')
    const cited = await withCitedUtterances(this.#ctx, citations)
    // A cancel that arrives before this point still wins: `#enter` throws and the answer is not
    // stored.
    this.#enter('done', {
      answer,
      citations_json: cited,
      result_status: evidence.status,
      coverage_json: evidence.coverage,
      finished_at: nowIso(),
      error: null,
    })
  }

  /**
   * `change` is spread last, so its fields would win over the status set here.
   */
  #enter(step: ResearchStatus, change: TaskChange = {}): void {
    this.#progress = { ...this.#progress, step }
    this.#report({ status: step, ...change })
  }

  /** Also the point at which a cancelled run stops. */
  #report(change: TaskChange = {}): void {
    this.#task.signal.throwIfAborted()
    this.#task.update({ ...change, progress_json: this.#progress, cost_json: this.#cost })
  }

  async #ask(request: LlmRequest): Promise<string> {
    const { text, usage } = await this.#ctx.llm.complete({
      ...request,
      ref: this.#task.id,
      signal: this.#task.signal,
    })
    // Read and replaced in one go after the await, so parallel reads don't lose each other's cost.
    // A call that throws adds nothing.
    this.#cost = withCall(this.#cost, usage)
    return text
  }
}

/** Drops the latest claims while the prompt is too long. */
function fittedSynthesisPrompt(input: SynthesisInput) {
  const prompt = buildResearchSynthesisPrompt(input)
  const { claims } = input
  // Ten claims or fewer are sent however long they are, which also ends the recursion. From 40
  // claims the steps would be 32, 25, 20, 16, 12 and 9.
  if (claims.length <= 10 || estimateTokens(prompt.user) <= RESEARCH_SYNTHESIS_TOKENS) return prompt
  return fittedSynthesisPrompt({ ...input, claims: claims.slice(0, Math.floor(claims.length * 0.8)) })
}

/** The code of the failure itself, for which the pages have a sentence; else what its message tells. */
function researchErrorCode(error: unknown): string {
  // The error's type comes before its message, and the first match decides. A coded error with an
  // empty code is judged by its message.
  const message = messageOf(error)
  if (error instanceof DailyBackgroundLimitError) return 'limit'
  if (error instanceof CodedError && error.code) return error.code
  if (/402|limit/i.test(message)) return 'limit'
  if (message.includes('429')) return 'busy'
  return /fetch|network|ENOTFOUND|ECONN/i.test(message) ? 'offline' : 'failed'
}
