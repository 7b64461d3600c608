/*
 * Connects the pure state machine to the microphone audio, the socket, the timer and the host.
 * Each event goes through dispatch, which stores the new state, runs the effects in order and then
 * tells the host. Slow effects run as promises, and their outcomes come back as further events.
 * The audio is held for the whole session, because keeping it and the transcription route both
 * need the full recording. Once the session is over, later events are dropped.
 */
import type { WebSocket } from 'ws'
import { BYTES_PER_SECOND } from '../../../common/dictation/audio.ts'
import type { InsertResult } from '../../../common/dictation/types.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import type { SessionHost } from '../controller/session-host.ts'
import { reduceSession } from './session-machine.ts'
import {
  type DictationState,
  IDLE,
  isOver,
  type SessionEffect,
  type SessionInput,
  type SttToken,
  TIMING,
} from './session-state.ts'
import { buildSttConfig } from './stt-config.ts'

/** Without some silence at the end, the service cuts the last word. */
const END_SILENCE = Buffer.alloc(6400)
/**
 * The WebSocket code for a normal closure. A close with it can complete the text after the end was
 * sent; another code leads to a retry.
 */
const NORMAL_CLOSE = 1000

/** Runs one dictation: holds its audio, socket and timer, and carries out what the state machine asks for. */
export class DictationSession {
  /**
   * procMs is the audio the service last reported as processed. The backlog stays null until the
   * end is sent.
   */
  readonly diag = { procMs: 0, backlogAtEndMs: null as number | null }
  readonly #host: SessionHost
  readonly #chunks: Buffer[] = []
  readonly #over = new AbortController()
  #state: DictationState = IDLE
  #socket: WebSocket | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(host: SessionHost) {
    this.#host = host
  }

  get current(): DictationState {
    return this.#state
  }

  /** Aborted when the session is over, however it ended. */
  get signal(): AbortSignal {
    return this.#over.signal
  }

  audioBuffer(): Buffer {
    return Buffer.concat(this.#chunks)
  }

  /** Returns whether the frame became part of the dictation. */
  audio(pcm: Buffer, at?: number): boolean {
    const { capturing, draining, keyUpAt } = this.#state
    if (!capturing) return false
    // With a release at 5000, a frame captured at 5100 still counts and one at 5101 ends the
    // draining. Frames without a capture time can't end it, so that is left to the drain deadline.
    if (draining && at !== undefined && keyUpAt !== null && at > keyUpAt + TIMING.drainGraceMs) {
      this.dispatch({ type: 'captureDrained' })
      return false
    }
    // Stored before the dispatch, because the sendAudio effect that may follow takes its bytes
    // from the end of this list.
    this.#chunks.push(pcm)
    this.dispatch({ type: 'audio', bytes: pcm.length, at })
    return true
  }

  /** `t` is when it happened. */
  dispatch(input: SessionInput, t = Date.now()): void {
    if (isOver(this.#state)) return
    const { state, effects } = reduceSession(this.#state, { ...input, t }, this.#host)
    // Set before the effects run, since they read it: sendEnd needs sentBytes, and #openSocket
    // compares the attempt.
    this.#state = state
    for (const effect of effects) this.#run(effect)
    if (isOver(state)) {
      clearTimeout(this.#timer)
      this.#closeSocket()
      this.#over.abort()
    }
    this.#host.onState(this.#state)
  }

  #run(effect: SessionEffect): void {
    const host = this.#host
    switch (effect.type) {
      case 'startCapture':
      case 'stopCapture':
      case 'abortInsert':
        return host[effect.type]()
      case 'keepAudio':
        return host.keepAudio(this.audioBuffer())
      case 'notice':
        return host.onNotice(effect.kind)
      case 'record':
        return host.onRecord(effect.record)
      case 'saveToNotes':
        return host.saveToNotes(effect.text, effect.reason)
      case 'openSocket':
        return void this.#openSocket(effect.attempt)
      case 'closeSocket':
        return this.#closeSocket()
      case 'sendConfig':
        return this.#socket?.send(buildSttConfig(host.sttOptions()))
      case 'sendAudio':
        return this.#socket?.send(this.#newest(effect.bytes))
      case 'sendEnd':
        this.#socket?.send(END_SILENCE)
        this.#socket?.send(JSON.stringify({ type: 'finalize' }))
        // Bytes sent, as milliseconds, minus what was processed: 4000 ms sent and 3400 ms
        // processed leave a backlog of 600.
        this.diag.backlogAtEndMs =
          Math.round((this.#state.sentBytes * 1000) / BYTES_PER_SECOND) - this.diag.procMs
        return
      case 'awaitTurn':
        // A failed wait counts as a turn too, so it can't hold the text back.
        return this.#await(host.awaitTurn(), () => ({ type: 'turn' }), { type: 'turn' })
      case 'clean':
        return this.#await(host.clean(effect.budgetMs), text => ({ type: 'cleaned', text }), {
          type: 'cleanFailed',
        })
      case 'transcribeAsync':
        return this.#await(
          host.transcribeAsync(this.audioBuffer()),
          transcript => ({ type: 'asyncResult', ...transcript }),
          { type: 'asyncFailed' },
        )
      case 'insert':
        // A rejected insert is treated as "appError", which the state machine answers by saving
        // the text to the notes.
        return this.#await(host.insert(effect.text), insertEvent, insertEvent('appError'))
      case 'wakeAt':
        return this.#wakeAt(effect.t)
    }
  }

  #await<T>(work: Promise<T>, done: (value: T) => SessionInput, failed: SessionInput): void {
    void work.then(done, () => failed).then(event => this.dispatch(event))
  }

  /** What is still unsent is always the last frames, mostly just one. */
  #newest(bytes: number): Buffer {
    // Walks back over whole chunks until the bytes are covered: for 300 bytes and chunks of 100,
    // 200 and 100, it takes the last two. The count must not exceed what the list holds.
    let first = this.#chunks.length
    for (let left = bytes; left > 0; ) left -= this.#chunks[--first]!.length
    return Buffer.concat(this.#chunks.slice(first))
  }

  #wakeAt(t: number): void {
    // There is one timer, so a new deadline replaces the earlier one.
    clearTimeout(this.#timer)
    // timers and the wall clock can disagree
    const wake = () => (Date.now() < t ? this.#wakeAt(t) : this.dispatch({ type: 'tick' }))
    // A time already past fires after 1 ms, never within the current dispatch. If the wall clock
    // is still short of the deadline by then, wake sets the timer again.
    this.#timer = setTimeout(wake, Math.max(0, t - Date.now()) + 1)
  }

  async #openSocket(attempt: number): Promise<void> {
    // The count belongs to one connection, so each attempt starts from zero.
    this.diag.procMs = 0
    try {
      const key = await this.#host.getKey()
      // While the key was fetched, the session may have ended, timed out or begun another attempt.
      // A socket opened now would belong to nobody.
      if (this.#state.attempt !== attempt || this.#state.socket !== 'opening') return
      const socket = this.#host.openSocket(key)
      this.#socket = socket
      // Handlers of a socket that was closed here or replaced do nothing, so its late replies
      // can't reach a newer attempt.
      const isCurrent = () => this.#socket === socket
      // the close follows
      socket.on('error', () => {})
      socket.on('open', async () => {
        await this.#host.readyToSend()
        if (isCurrent()) this.dispatch({ type: 'socketOpen', attempt })
      })
      socket.on('message', data => isCurrent() && this.#onReply(attempt, parseJson(String(data))))
      socket.on(
        'close',
        code => isCurrent() && this.#lost(attempt, `closed ${code ?? '?'}`, code === NORMAL_CLOSE),
      )
    } catch {
      // A failure to get the key or create the socket counts as a close, so it takes the same path
      // to a retry.
      this.dispatch({ type: 'socketClosed', attempt })
    }
  }

  #onReply(attempt: number, reply: unknown): void {
    if (!isRecord(reply)) return
    if (reply.error_code) return this.#lost(attempt, `error ${reply.error_code}`, false)
    if (typeof reply.total_audio_proc_ms === 'number') this.diag.procMs = reply.total_audio_proc_ms
    const tokens: SttToken[] = Array.isArray(reply.tokens)
      ? reply.tokens.filter(token => typeof token?.text === 'string')
      : []
    // Tokens go first: one reply can carry both the last words and the end mark, and finishing
    // uses the text gathered so far.
    if (tokens.length > 0) this.dispatch({ type: 'tokens', tokens })
    if (reply.finished === true || tokens.some(token => token.text === '<fin>'))
      this.dispatch({ type: 'finished' })
  }

  #lost(attempt: number, issue: string, clean: boolean): void {
    this.#host.onSocketIssue(attempt, issue)
    // Closed before the dispatch, so that the close event of this socket isn't reported as a
    // second loss.
    this.#closeSocket()
    this.dispatch({ type: 'socketClosed', attempt, clean })
  }

  #closeSocket(): void {
    const socket = this.#socket
    // Cleared before closing: the handlers then no longer see it as current, and a deliberate
    // close causes no socketClosed event.
    this.#socket = null
    socket?.close(NORMAL_CLOSE)
  }
}

function insertEvent(result: InsertResult): SessionInput {
  // An unverified insert still counts as inserted; only the flag differs.
  if (result === 'ok' || result === 'unverified') return { type: 'inserted', verified: result === 'ok' }
  return { type: 'insertFailed', reason: result }
}
