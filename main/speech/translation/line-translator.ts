/*
 * Keeps the latest wording of each final line and has a language model translate it into the
 * current target. Lines enter through push, or all again through setTarget; #want reports a
 * translation that is known or queues the id, #sendBatches empties the queue, and #translate
 * reports the reply or gives a line back to #want. A reply is matched to its lines by object, so
 * one for an older wording is dropped. At the end of a meeting drain has to come before end, which
 * aborts what is still running.
 */
import type { TranslationUpdate } from '../../../bridge/stt.ts'
import type { FailureCode } from '../../../common/failure-codes.ts'
import { baseLanguage } from '../../../common/languages.ts'
import type { Utterance } from '../../../common/meeting.ts'
import type { Settings } from '../../../common/settings.ts'
import { messageOf } from '../../../common/values.ts'
import { DailyBackgroundLimitError, type LlmClient } from '../../ai/llm-client.ts'
import { CodedError } from '../../basics/requests.ts'
import { isAlreadyInTargetLanguage, liveTranslationPrompt, parseNumberedTranslations } from './live-prompt.ts'

/**
 * Counted from the first line that waits: later ones join its batch and don't put it off.
 */
const BATCH_DELAY_MS = 250
const LIVE_TRANSLATE_BATCH = 8
const LIVE_TRANSLATE_MAX_IN_FLIGHT = 3
const LIVE_TRANSLATE_MAX_ATTEMPTS = 3
const LIVE_TRANSLATE_CONTEXT_LINES = 6
const DRAIN_MS = 6000
/** No other attempt helps until the user has done something. */
const FOR_THE_USER: readonly string[] = [
  'llm_needs_model',
  'llm_key_refused',
  'llm_no_credit',
  'llm_unknown_model',
] satisfies FailureCode[]

/** One wording of a line: a new text is a new object, so a late reply can tell that it is out of date. */
interface Line {
  id: string
  text: string
  language: string
  /** Both by target language. */
  attempts: Map<string, number>
  translations: Map<string, string>
}

export function defaultTranslationTarget(
  chosen: Settings['translationTargetLanguage'],
  uiLanguage: Settings['uiLanguage'],
): string {
  // Without a usable choice, a Japanese interface gets Japanese and any other one English.
  return baseLanguage(chosen) || (baseLanguage(uiLanguage) === 'ja' ? 'ja' : 'en')
}

/** Translates the final lines of one meeting, a few per request. What it gives up on is left to the review page. */
export class LiveLineTranslator {
  readonly #llm: Pick<LlmClient, 'complete'>
  readonly #onResult: (update: TranslationUpdate) => void
  readonly #onFailure: (code: FailureCode) => void
  readonly #lines = new Map<string, Line>()
  /**
   * Ids rather than lines: whatever is reworded while it waits goes out once, with its newest
   * text.
   */
  readonly #queue = new Set<string>()
  readonly #inFlight = new Set<Promise<void>>()
  readonly #ended = new AbortController()
  #target: string
  #timer?: NodeJS.Timeout
  /**
   * Set by the daily limit and by end(), and never taken back; setTarget lifts only #awaitsUser.
   */
  #paused = false
  #awaitsUser = false

  constructor(
    llm: Pick<LlmClient, 'complete'>,
    target: string,
    onResult: (update: TranslationUpdate) => void,
    onFailure: (code: FailureCode) => void,
  ) {
    this.#llm = llm
    this.#target = target
    this.#onResult = onResult
    this.#onFailure = onFailure
    console.log(`[LiveTranslate] meeting started, translating every line to ${target}`)
  }

  push({ id, is_final, language, ...given }: Pick<Utterance, 'id' | 'text' | 'language' | 'is_final'>): void {
    const text = given.text.trim()
    // The same final text again keeps its object, and with it the attempts and translations so
    // far.
    if (!is_final || this.#lines.get(id)?.text === text) return
    // An empty final line withdraws the id. A reply that is still on its way then finds no line
    // and is dropped.
    if (!text) return void this.#lines.delete(id)
    const line = { id, text, language, attempts: new Map(), translations: new Map() }
    this.#lines.set(id, line)
    this.#want(line)
  }

  setTarget(target: string): void {
    if (target === this.#target && !this.#awaitsUser) return
    this.#target = target
    this.#awaitsUser = false
    console.log(`[LiveTranslate] target is now ${target}`)
    // What waits was queued for the old target, and #want decides afresh for each line. Requests
    // already running aren't stopped; their results are still reported, under the old language.
    this.#queue.clear()
    for (const line of this.#lines.values()) this.#want(line)
  }

  /** Lets queued and running requests finish, but not for longer than `ms`. */
  async drain(ms = DRAIN_MS): Promise<void> {
    const deadline = Promise.withResolvers<'late'>()
    const timer = setTimeout(deadline.resolve, ms, 'late')
    // Sends at once instead of waiting for the batch delay. A finished request gives undefined, so
    // the loop goes round and sends what was queued or put back meanwhile; only "late" is truthy
    // and ends it.
    do this.#sendBatches()
    while (
      this.#inFlight.size > 0 &&
      !this.#paused &&
      !this.#awaitsUser &&
      !(await Promise.race([deadline.promise, ...this.#inFlight]))
    )
    clearTimeout(timer)
    if (this.#queue.size === 0) return
    console.log(
      `[LiveTranslate] ${this.#queue.size} lines still untranslated at stop; the review screen fills them in`,
    )
  }

  /** Nothing is sent or reported after this. */
  end(): void {
    this.#paused = true
    clearTimeout(this.#timer)
    this.#ended.abort()
  }

  #want(line: Line): void {
    const target = this.#target
    const known =
      line.translations.get(target) ?? (isAlreadyInTargetLanguage(line, target) ? line.text : null)
    // A line already in the target language is its own translation and costs no request.
    if (known !== null) return this.#store(line, target, known)
    if ((line.attempts.get(target) ?? 0) >= LIVE_TRANSLATE_MAX_ATTEMPTS) return
    this.#queue.add(line.id)
    this.#schedule()
  }

  #store(line: Line, lang: string, text: string): void {
    line.translations.set(lang, text)
    if (!this.#ended.signal.aborted) this.#onResult({ id: line.id, lang, source: line.text, text })
  }

  get #canSend(): boolean {
    return (
      !this.#paused &&
      !this.#awaitsUser &&
      this.#queue.size > 0 &&
      this.#inFlight.size < LIVE_TRANSLATE_MAX_IN_FLIGHT
    )
  }

  #schedule(): void {
    if (this.#canSend) this.#timer ??= setTimeout(() => this.#sendBatches(), BATCH_DELAY_MS)
  }

  #sendBatches(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    while (this.#canSend) {
      const batch = this.#takeBatch()
      // The ids may belong to lines withdrawn since. They have left the queue all the same, so the
      // loop comes to an end.
      if (batch.length === 0) continue
      // Runs only after the request has been added below, because a finally callback is never
      // called synchronously.
      const request = this.#translate(batch, this.#target).finally(() => {
        this.#inFlight.delete(request)
        this.#schedule()
      })
      this.#inFlight.add(request)
    }
  }

  #takeBatch(): Line[] {
    const ids = [...this.#queue].slice(0, LIVE_TRANSLATE_BATCH)
    // a line that has failed goes alone, in case it is what spoils its batch
    const isRetry = this.#lines.get(ids[0]!)?.attempts.has(this.#target)
    // A slice up to undefined keeps the whole batch.
    return ids.slice(0, isRetry ? 1 : undefined).flatMap(id => {
      this.#queue.delete(id)
      return this.#lines.get(id) ?? []
    })
  }

  async #translate(batch: Line[], target: string): Promise<void> {
    // Counted before the call, so that a request that fails uses up an attempt too.
    for (const { attempts } of batch) attempts.set(target, (attempts.get(target) ?? 0) + 1)
    const all = [...this.#lines.values()]
    // Up to six lines before the first one of the batch. A reworded line keeps its place, since a
    // Map doesn't move a key that is set again.
    const context = all.slice(0, all.indexOf(batch[0]!)).slice(-LIVE_TRANSLATE_CONTEXT_LINES)
    const texts = (lines: Line[]) => lines.map(({ text }) => text)
    const { signal } = this.#ended
    let translations: Map<string, string> | undefined
    try {
      const prompt = liveTranslationPrompt(texts(batch), target, texts(context))
      const reply = await this.#llm.complete({ task: 'live_translation', ...prompt, maxTokens: 4000, signal })
      translations = parseNumberedTranslations(reply.text)
    } catch (error) {
      // Several requests can fail for the same reason at once; only the first one tells the user.
      // Their lines wait in #lines for the next setTarget.
      if (signal.aborted || this.#awaitsUser) return
      const isLimit = error instanceof DailyBackgroundLimitError
      // The lines still pass through #retry and, with attempts left, stay in the queue, where
      // drain counts them.
      this.#paused ||= isLimit
      const pause = isLimit ? ' (daily limit, paused)' : ''
      const isForUser = error instanceof CodedError && FOR_THE_USER.includes(error.code)
      const print = isForUser ? console.log : console.warn
      print(`[LiveTranslate] batch of ${batch.length} failed${pause}: ${messageOf(error)}`)
      if (isForUser) {
        this.#awaitsUser = true
        return this.#onFailure(error.code as FailureCode)
      }
    }
    batch.forEach((line, i) => {
      if (this.#lines.get(line.id) !== line) return
      const text = translations?.get(`${i + 1}`)
      // A translation is kept even if the target has changed since; a missing one is tried again
      // only while its target is the current one.
      if (text) this.#store(line, target, text)
      else if (target === this.#target)
        this.#retry(line, translations ? 'left out by the model' : 'call failed')
    })
  }

  #retry(line: Line, reason: string): void {
    if ((line.attempts.get(this.#target) ?? 0) < LIVE_TRANSLATE_MAX_ATTEMPTS) return this.#want(line)
    console.warn(
      `[LiveTranslate] gave up on one line after ${LIVE_TRANSLATE_MAX_ATTEMPTS} attempts (${reason}); the review screen translates it`,
    )
  }
}
