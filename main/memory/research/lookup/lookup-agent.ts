/*
 * Runs lookups in the background, each a conversation in which the model's reply names one action
 * and the next message carries its result. start() checks the rate, picks the people and returns
 * an id; #run then drives #converse and turns its answer into text and sources. Progress, success,
 * failure and cancellation all leave through #send. The tools object of a lookup holds the meeting
 * refs, so the same one must serve the conversation and the parsing of its citations.
 */
import { setImmediate } from 'node:timers/promises'
import { DAY_MS, HOUR_MS, namedDay } from '../../../../common/clock.ts'
import { countPerson } from '../../../../common/identity/name-in-text.ts'
import { nameWords, textKey } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { LookupCost, LookupRequest, LookupUpdate } from '../../../../common/memory/lookup.ts'
import { distinctValues, messageOf } from '../../../../common/values.ts'
import { neutralizeQuoted } from '../../../ai/data-block.ts'
import { CancellableRequests } from '../../../basics/cancellable-requests.ts'
import { inBackground } from '../../../basics/in-background.ts'
import { CodedError } from '../../../basics/requests.ts'
import { type MemoryContext, perMemory } from '../../context/context.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { listEntityRows } from '../../rows/entities.ts'
import { isSearchableKey } from '../../rules/name-in-text.ts'
import { NO_COST, withCall } from '../tasks/model-cost.ts'
import { type LookupAnswer, parseLookupAction } from './actions.ts'
import { LookupTools } from './lookup-tools.ts'
import { parseLookupSources, rewriteLookupCitations, separateCitations } from './meeting-refs.ts'
import { LOOKUP_MAX_STEPS, lookupFirstMessage, lookupSystemPrompt } from './prompts.ts'

const LOOKUP_MAX_PER_HOUR = 30
const LOOKUP_MAX_PER_DAY = 150
/**
 * Compared with the tokens spent so far before a call is made, so the call that passes the limit
 * still completes.
 */
const LOOKUP_INPUT_TOKENS = 160_000
/** After the free steps the model gets this many in which it may only answer. */
const FORCED_STEPS = 2
const NO_STEPS_LEFT = 'No steps left. Reply now with your answer action, from what you found.'

const MOST_PEOPLE = 8

/**
 * Shared by all agents of the module; it keeps ids apart that are made in the same millisecond.
 */
let sequence = 0

interface Lookup {
  id: string
  request: LookupRequest
  signal: AbortSignal
  /**
   * Replaced after a model call, never changed in place, since lookups begin with the same NO_COST
   * object.
   */
  cost: LookupCost
}

/** Answers a meeting chat's question from earlier meetings: the model lists, searches and reads, one step a reply. */
class LookupAgent extends CancellableRequests {
  readonly #ctx: MemoryContext
  /**
   * Start times within the last day. Lookups that fail or are cancelled count too.
   */
  #starts: number[] = []

  constructor(ctx: MemoryContext) {
    super()
    this.#ctx = ctx
  }

  /** Returns the lookup's id at once; progress and the answer are pushed. */
  start(request: LookupRequest): string {
    const now = Date.now()
    this.#starts = this.#starts.filter(at => now - at < DAY_MS)
    const inHour = this.#starts.filter(at => now - at < HOUR_MS).length
    // Checked before the new start is recorded, so refused calls don't prolong the wait: with 30
    // starts in the past hour the next one throws, and passes once the oldest is an hour old.
    if (inHour >= LOOKUP_MAX_PER_HOUR || this.#starts.length >= LOOKUP_MAX_PER_DAY)
      throw new CodedError('rate-limited', 'rate-limited')
    this.#starts.push(now)

    sequence = (sequence + 1) % 1_000_000_000
    const id = `lk-${now.toString(36)}-${sequence.toString(36)}`
    // The request's own participants come first, so the cut to eight drops people who are merely
    // named in the question.
    const participantEntityIds = distinctValues([
      ...request.participantEntityIds,
      ...peopleNamedIn(this.#ctx.db, request.question),
    ]).slice(0, MOST_PEOPLE)
    const run = (cancelled: AbortSignal) => {
      // Ends the lookup on its own cancellation or when the memory's signal aborts, whichever
      // comes first.
      const signal = AbortSignal.any([cancelled, this.#ctx.signal])
      return this.#run({ id, request: { ...request, participantEntityIds }, signal, cost: NO_COST })
    }
    inBackground('research', 'lookup failed', () => this.cancellable(id, run))
    return id
  }

  async #run(lookup: Lookup): Promise<void> {
    try {
      // the caller learns the id before the first update
      await setImmediate()
      this.#send(lookup, { step: 'start' })
      const tools = new LookupTools(this.#ctx, lookup.request, step => this.#send(lookup, { step }))
      const answer = await this.#converse(lookup, tools)
      // The defaults in #send leave the answer null and the sources empty here.
      if (answer === null) return this.#send(lookup, { status: 'done' })
      // Gives each citation its own brackets, the form in which the sources are read and the refs
      // rewritten below.
      const text = separateCitations(answer.text)
      const cited = parseLookupSources(text, tools.refs)
      // Joined into one bracket, such as "[M3 1:02:05; M4]", the listed sources go through the
      // same splitting and parsing as those in the text.
      const listed = parseLookupSources(separateCitations(`[${answer.sources.join('; ')}]`), tools.refs)
      // A listed source is dropped when the text already cites its ref, even at another time.
      const allSources = [...cited, ...listed.filter(({ ref }) => !cited.some(source => source.ref === ref))]
      this.#send(lookup, {
        status: 'done',
        answer: rewriteLookupCitations(text, tools.refs, lookup.request.question),
        sources: allSources.map(source => tools.withQuote(source)),
      })
    } catch (error) {
      // The signal decides, not the kind of error: whatever is thrown after an abort is reported
      // as cancelled.
      this.#send(
        lookup,
        lookup.signal.aborted
          ? { status: 'cancelled' }
          : { status: 'failed', error: messageOf(error).slice(0, 200) },
      )
    }
  }

  /** Null when the model has nothing to add to the quick answer. */
  async #converse(lookup: Lookup, tools: LookupTools): Promise<LookupAnswer | null> {
    const { id, request, signal } = lookup
    let history: Array<{ role: string; content: string }> = []
    let pending = lookupFirstMessage(request, {
      today: namedDay(new Date()),
      ownerName: this.#ctx.ownerDisplayName(),
      ...tools.background(),
    })

    // Faulty replies use up steps too, so the loop ends even if the model never sends a valid
    // action.
    for (let step = 0; step < LOOKUP_MAX_STEPS + FORCED_STEPS; step++) {
      signal.throwIfAborted()
      // Once the token limit is passed, the remaining steps are forced as well, however few were
      // used.
      const isForced = step >= LOOKUP_MAX_STEPS || lookup.cost.inputTokens > LOOKUP_INPUT_TOKENS
      const user = isForced ? `${pending}\n\n${NO_STEPS_LEFT}` : pending
      const { text, usage } = await this.#ctx.llm.complete({
        task: 'lookup',
        ref: id,
        system: lookupSystemPrompt,
        history,
        user,
        maxTokens: 2_000,
        effort: 'medium',
        signal,
      })
      // Added before the abort check, so a cancelled update still reports the call that was just
      // made.
      lookup.cost = withCall(lookup.cost, usage)
      signal.throwIfAborted()
      // Keeps the user message as it was sent, including the notice that no steps are left.
      history = [...history, { role: 'user', content: user }, { role: 'assistant', content: text }]

      const action = parseLookupAction(text)
      if (action?.action === 'answer') return action.answer
      // The order matters: a malformed reply gets the format reminder even in a forced step, and a
      // valid action other than an answer isn't carried out there.
      if (!action) pending = 'That was not one JSON action. Reply with exactly one JSON object.'
      else if (isForced) pending = 'Reply with your answer action now.'
      else pending = neutralizeQuoted(await tools.carryOut(action))
    }
    throw new Error('no answer')
  }

  /**
   * Sends a whole update each time: the defaults describe a running lookup and the change
   * overrides them, so no field carries over from an earlier update.
   */
  #send({ id, request: { requestId, meetingId }, cost }: Lookup, change: Partial<LookupUpdate>): void {
    this.#ctx.push('chat:lookup', {
      lookupId: id,
      requestId,
      meetingId,
      status: 'running',
      step: null,
      answer: null,
      sources: [],
      error: null,
      cost,
      ...change,
    })
  }
}

/**
 * The hourly and daily limits depend on getting the same agent for a context at every call, since
 * the start times live in the instance.
 */
export const lookupAgent = perMemory(ctx => new LookupAgent(ctx))

/** By first name too; they are looked at besides those in the meeting. */
function peopleNamedIn(db: MemoryDb, question: string): string[] {
  // The question's key is made once and reused for all the names.
  const key = textKey(question)
  const named = listEntityRows(db, { kind: 'person' }).filter(({ id, name }) => {
    const [firstName = ''] = nameWords(name)
    // The owner is left out, and so are first names whose key isn't searchable.
    return id !== SELF_ID && isSearchableKey(firstName) && countPerson(question, key, firstName) > 0
  })
  return named.map(({ id }) => id)
}
