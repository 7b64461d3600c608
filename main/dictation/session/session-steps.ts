/*
 * Advances a dictation by changing a working copy of its state and queuing effects for a caller to
 * carry out, so the order in which effects are pushed is the order they are meant to happen in.
 * Audio passes from capture to the socket once the configuration has gone out; the final text then
 * waits for its turn, is cleaned and is inserted. A failed socket leads to a second attempt and
 * then to asynchronous transcription. The steps share one mutable state object, so each sees what
 * the steps before it changed.
 */
import { KEEP_AUDIO_MIN_BYTES, speechSeconds } from '../../../common/dictation/audio.ts'
import { countWords } from '../../../common/dictation/text/tokens.ts'
import type { DictationOutcome } from '../../../common/dictation/types.ts'
import type { SessionHost } from '../controller/session-host.ts'
import {
  cleanBudgetFor,
  type DictationState,
  type SessionEffect,
  type SessionNotice,
} from './session-state.ts'

const MAX_ATTEMPTS = 2

/**
 * Null means that one of the two moments was not reached. A time of 0 still counts, as the test is
 * for null alone.
 */
export const elapsed = (from: number | null, to: number | null) =>
  from === null || to === null ? null : to - from

/** The steps that several events share. They work on a copy of the state and collect effects. */
export class SessionSteps {
  readonly state: DictationState
  readonly effects: SessionEffect[] = []
  readonly #t: number
  readonly #host: SessionHost

  constructor(state: DictationState, t: number, host: SessionHost) {
    // The copy is shallow: arrays such as `languages` are still shared with the caller's state, so
    // steps replace them and do not change them in place.
    this.state = { ...state }
    this.#t = t
    this.#host = host
  }

  set(changes: Partial<DictationState>, ...effects: SessionEffect[]): void {
    Object.assign(this.state, changes)
    this.effects.push(...effects)
  }

  notice(kind: SessionNotice): void {
    this.effects.push({ type: 'notice', kind })
  }

  begin(): void {
    this.set(
      { state: 'arming', keyHeld: true, capturing: true, keyDownAt: this.#t },
      { type: 'startCapture' },
    )
    this.#openSocket()
  }

  listen(): void {
    this.set({ state: 'listening' })
    this.configure()
  }

  goHandsFree(keyHeld: boolean): void {
    this.set({ state: 'handsFree', keyHeld })
    this.configure()
  }

  /**
   * Comes from the listening modes, possibly before the socket is open or after the configuration
   * went out; both cases return early. The flag limits it to one configuration per attempt, and
   * `retry` clears it.
   */
  configure(): void {
    const s = this.state
    if (s.socket !== 'open' || s.configured) return
    this.set({ configured: true }, { type: 'sendConfig' })
    // Sends what was recorded while the socket was opening. It has to follow the change above, as
    // `flushAudio` does nothing until `configured` is true.
    this.flushAudio()
    // The key can be released before the socket opens, and then the end is still owed. While
    // draining, more audio may come, so the end is left to `endCapture`.
    if (s.state === 'finalizing' && !s.endSent && !s.draining) this.#sendEnd()
  }

  flushAudio(): void {
    const { configured, endSent, sentBytes, bufferedBytes } = this.state
    // With 9600 bytes buffered and 6400 sent, the effect asks for 3200 and `sentBytes` becomes
    // 9600. The effect carries a count, not the audio.
    const bytes = bufferedBytes - sentBytes
    if (configured && !endSent && bytes > 0)
      this.set({ sentBytes: bufferedBytes }, { type: 'sendAudio', bytes })
  }

  stopListening(): void {
    const s = this.state
    this.set({ keyUpAt: this.#t, keyHeld: false, state: 'finalizing' })
    // `s` is the live state, not a snapshot, so this assignment reaches `this.state`. Draining
    // leaves capture running and puts off the end until `endCapture`.
    if (s.capturing && s.stamped) s.draining = true
    else this.endCapture()
  }

  endCapture(): void {
    this.#stopCapture()
    // If neither branch applies, the socket is not configured yet, and `configure` sends the audio
    // and the end later because the state is `finalizing`.
    if (this.state.asyncFallback) this.#startAsync()
    else if (this.state.configured) {
      // The rest of the audio goes first, as `flushAudio` sends nothing once `endSent` is set.
      this.flushAudio()
      this.#sendEnd()
    }
  }

  closeSocket(): void {
    const { socket } = this.state
    // A socket already marked `failed` or `none` keeps its mark and causes no further effect, so
    // repeated calls do no harm.
    if (socket === 'open' || socket === 'opening') this.set({ socket: 'none' }, { type: 'closeSocket' })
  }

  /** The second attempt gets all audio again; after it comes the transcription route. */
  retry(): void {
    const s = this.state
    // `#openSocket` raises the count. A failure at attempt 1 opens attempt 2; a failure at attempt
    // 2 falls through to the fallback. `bufferedBytes` is kept while `sentBytes` returns to 0,
    // which is what makes `configure` send the recording from its start.
    if (s.attempt < MAX_ATTEMPTS) {
      this.set({
        configured: false,
        endSent: false,
        endSentAt: null,
        sentBytes: 0,
        finalText: '',
        languages: [],
      })
      this.#openSocket()
      return
    }
    this.set({ socket: 'failed', configured: false, asyncFallback: true })
    // If capture is still running, the transcription waits: `endCapture` sees `asyncFallback` and
    // starts it then.
    if (s.state === 'finalizing' && !s.draining) this.#startAsync()
  }

  /** All was heard. How it is written depends on what stands before it, so an earlier dictation comes first. */
  finishText(finalText: string, languages: string[]): void {
    this.closeSocket()
    // The text is kept in the state because `write` takes no arguments and reads it from there
    // when the turn comes.
    this.set({ finishedAt: this.#t, finalText, languages }, { type: 'awaitTurn' })
  }

  write(): void {
    const { finalText, languages } = this.state
    const raw = finalText.trim()
    // Empty text skips the cleanup, and text that the cleanup reduces to nothing ends the same
    // way, as `empty` and without an insertion.
    const localText = raw && this.#host.cleanup(raw, languages).trim()
    this.set({ localText })
    if (!localText) this.end('done', 'empty')
    else if (this.#host.needsLlm(localText)) {
      // The budget is worked out from the text before local cleanup, not from `localText`.
      const budgetMs = cleanBudgetFor(raw)
      this.set(
        { state: 'cleaning', cleanStartAt: this.#t, cleanBudgetMs: budgetMs },
        { type: 'clean', budgetMs },
      )
    } else this.insert()
  }

  insert(cleaned = ''): void {
    // Cleaned text that is missing or blank falls back to the local version: `insert('  ')` with a
    // `localText` of 'Hello' inserts 'Hello'.
    const text = cleaned.trim() || (this.state.localText ?? '')
    this.set({ state: 'inserting', insertText: text, insertStartAt: this.#t }, { type: 'insert', text })
  }

  saveToNotes(reason: string): void {
    this.effects.push({ type: 'saveToNotes', text: this.state.insertText ?? '', reason })
    this.notice('savedToNotes')
    this.end('done', 'savedToNotes')
  }

  /**
   * Keeps the audio whatever its length, whereas `cancel` asks for at least
   * `KEEP_AUDIO_MIN_BYTES`.
   */
  fail(): void {
    this.#stopCapture()
    this.closeSocket()
    this.effects.push({ type: 'keepAudio' })
    this.notice('offline')
    this.end('failed', 'failed')
  }

  /** A tap, or the beginning of a shortcut: nothing was sent, and nothing is recorded. */
  ignore(): void {
    this.#stopCapture()
    this.closeSocket()
    this.set({ socket: 'none', state: 'cancelled', outcome: 'ignored' })
  }

  cancel(): void {
    const s = this.state
    this.#stopCapture()
    this.closeSocket()
    // Has to be checked before the state becomes `cancelled` below, because `s` changes along with
    // it.
    if (s.state === 'inserting') this.effects.push({ type: 'abortInsert' })
    if (s.bufferedBytes >= KEEP_AUDIO_MIN_BYTES) this.effects.push({ type: 'keepAudio' })
    this.set({ socket: 'none', state: 'cancelled', outcome: 'cancelled', doneAt: this.#t })
    // A cancel before any audio was buffered or anything was sent leaves no record.
    if (s.configured || s.endSent || s.asyncInFlight || s.bufferedBytes > 0)
      this.end('cancelled', 'cancelled')
  }

  end(state: 'done' | 'failed' | 'cancelled', outcome: DictationOutcome): void {
    // `doneAt` is set before the record is built, since the latency and the insertion time are
    // measured up to it. With `keyUpAt` at 1000 and `doneAt` at 1800, a delivered text has a
    // latency of 800 ms.
    this.set({ state, outcome, doneAt: this.#t })
    const s = this.state
    const delivered = outcome === 'inserted' || outcome === 'savedToNotes'
    // A text that could not be inserted is still recorded, but without a latency; the remaining
    // outcomes record no text.
    const text = delivered || outcome === 'notInserted' ? s.insertText : null
    const record = {
      outcome,
      text,
      words: countWords(text ?? ''),
      speechSec: speechSeconds(s.bufferedBytes),
      llmUsed: s.llmUsed,
      latencyMs: delivered ? elapsed(s.keyUpAt, s.doneAt) : null,
      stages: {
        connectMs: elapsed(s.keyDownAt, s.firstSocketOpenAt),
        finalizeMs: elapsed(s.endSentAt, s.finishedAt),
        llmMs: s.llmUsed ? elapsed(s.cleanStartAt, s.cleanEndAt) : null,
        insertMs: elapsed(s.insertStartAt, s.doneAt),
      },
      attempts: s.attempt,
      asyncFallback: s.asyncFallback,
    }
    this.effects.push({ type: 'record', record })
  }

  #openSocket(): void {
    const attempt = this.state.attempt + 1
    this.set({ attempt, socket: 'opening', socketRequestedAt: this.#t }, { type: 'openSocket', attempt })
  }

  #sendEnd(): void {
    this.set({ endSent: true, endSentAt: this.#t }, { type: 'sendEnd' })
  }

  #stopCapture(): void {
    // The guard keeps `stopCapture` to one effect per capture, so ending steps can call this
    // without checking. Draining ends with the capture.
    if (this.state.capturing) this.set({ capturing: false, draining: false }, { type: 'stopCapture' })
  }

  #startAsync(): void {
    this.set({ asyncInFlight: true }, { type: 'transcribeAsync' })
  }
}
