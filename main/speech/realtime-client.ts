import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { WebSocket } from 'ws'
import type { SttFatal } from '../../bridge/stt.ts'
import type { Utterance } from '../../common/meeting.ts'
import { messageOf } from '../../common/values.ts'
import { speechRefusal } from '../accounts/speech-refusal.ts'
import type { CodedError } from '../basics/requests.ts'
import { BYTES_PER_SECOND, downmixToMono } from './pcm.ts'
import { ReplayBuffer } from './replay-buffer.ts'
import {
  END_OF_SOUND,
  isRefusal,
  KEEPALIVE,
  readReply,
  STT_CONTEXT_TERMS,
  type SttReply,
  sessionConfig,
} from './service-protocol.ts'
import { ServiceWatch } from './service-watch.ts'
import { connectionFailure, openSpeechSocket } from './speech-socket.ts'
import { isSpoken, type SttToken, withdrawn } from './tokens.ts'
import { UtteranceAssembler } from './utterance-assembler.ts'

const ATTEMPT_MS = 6000
const CHECK_MS = 1000
const CHECKS_PER_KEEPALIVE = 10
const LAST_WORDS_MS = 8000
const MAX_REFUSALS = 3
const PROBE_MS = 60_000
/** A shorter gap in the text is not worth a notice. */
const TOLD_GAP_SEC = 1

export interface RealtimeSttOptions {
  url: string
  model: string
  /** Read at every connection, as is `inPerson`. */
  languageHints: () => string[] | undefined
  inPerson: () => boolean
  /** How often in a row the service had refused when the last meeting ended. */
  refusals?: number
  openSocket?: (url: string, key: string) => WebSocket
}

interface RealtimeSttEvents {
  connected: []
  disconnected: [SttFatal]
  transcript: [Utterance]
  error: [Error]
  /** The service refused again and again: live text pauses until "resumed". */
  fatal: [SttFatal]
  resumed: []
  audio_dropped: [{ skippedSec: number }]
}

/** A key, and the address where it is good. */
interface SpeechAccess {
  key: string
  url: string
}

/** What belongs to one open connection and ends with it. */
interface Connection {
  /** When in the meeting it began to listen. */
  startSec: number
  assembler: UtteranceAssembler
  hasWorked: boolean
  wasRefused: boolean
  /** Why, where trying again won't help. */
  refusal: CodedError | null
}

/**
 * Sends one meeting's sound to the real-time speech service and tells the lines that come back. It outlives lost
 * and failing connections: what nobody wrote down yet is sent again, and every time is on the meeting's clock.
 */
export class RealtimeSttClient extends EventEmitter<RealtimeSttEvents> {
  readonly #options: RealtimeSttOptions
  readonly #sound = new ReplayBuffer()
  readonly #watch = new ServiceWatch()
  #url = ''
  #key = ''
  #renewAccess?: () => Promise<SpeechAccess>
  #socket: WebSocket | null = null
  #connection: Connection | null = null
  #ending: Promise<number> | null = null
  #finished = () => {}
  #attempts = 0
  #refusals: number
  #isPaused = false
  #reconnectAtOnce = false
  /** Told with the next line. */
  #gapSec = 0
  /** The backup engine has written the text up to here. */
  #writtenElsewhereSec = 0
  #nextCheck?: NodeJS.Timeout
  #nextAttempt?: NodeJS.Timeout

  constructor(options: RealtimeSttOptions) {
    super()
    this.#options = options
    this.#refusals = options.refusals ?? 0
  }

  get isConnected(): boolean {
    return this.#connection !== null && this.#socket?.readyState === WebSocket.OPEN
  }

  get refusals(): number {
    return this.#refusals
  }

  get transcribedUntil(): number {
    return this.#sound.writtenUntilSec
  }

  /** From where the present connection writes the text. */
  get sessionStartSec(): number {
    return Math.max(this.#connection?.startSec ?? 0, this.#writtenElsewhereSec)
  }

  /** Another engine has written a final line up to here; words before it are not reported again. */
  markTranscribedUntil(sec: number): void {
    this.#writtenElsewhereSec = Math.max(this.#writtenElsewhereSec, sec)
    this.#sound.writtenUntil(sec)
  }

  /** Another engine has heard everything so far, and marks its own gaps. */
  markHeardElsewhere(): void {
    this.#sound.acknowledgeUntil(this.#sound.startSec + this.#sound.keptSec)
    this.#gapSec = 0
  }

  /**
   * Resolves when the service listens. Also after a failure it goes on trying, each time with a new key where
   * `renewAccess` gives one, until `close` or `abandon`.
   */
  async connect(
    key: string,
    {
      url = this.#options.url,
      renewAccess,
    }: { url?: string; renewAccess?: () => Promise<SpeechAccess> } = {},
  ): Promise<void> {
    if (this.#ending) throw new Error('The meeting ended before its live transcription began.')
    this.#url = url
    this.#key = key
    this.#renewAccess = renewAccess
    await this.#open()
  }

  sendAudio(batch: Uint8Array): void {
    if (this.#ending) return
    const { bytes, voiced } = downmixToMono(batch)
    this.#sound.add(bytes)
    if (!this.isConnected) return
    this.#send(bytes)
    if (voiced) this.#watch.voiced(milliseconds(bytes))
  }

  /**
   * Waits for the last words, which come as lines before this resolves. Returns how many seconds after them nobody
   * wrote down.
   */
  close(): Promise<number> {
    this.#ending ??= this.#end()
    return this.#ending
  }

  /** Drops everything at once; nothing is told any more. */
  abandon(): void {
    this.#ending ??= Promise.resolve(0)
    this.#stopTimers()
    this.#connection = null
    const socket = this.#socket
    this.#socket = null
    socket?.terminate()
    this.#finished()
  }

  /** A connection from before the computer slept looks open, but nobody is at the other end. */
  handlePowerResume(): void {
    if (!this.#ending && this.#socket)
      this.#replace('Power resume — forcing reconnect to recover stale socket')
  }

  #open(): Promise<void> {
    return new Promise((resolve, reject) => {
      const socket = (this.#options.openSocket ?? openSpeechSocket)(this.#url, this.#key)
      this.#socket = socket
      let refusal: CodedError | null = null
      const limit = setTimeout(() => {
        reject(new Error('Live transcription connection timed out after 6 seconds'))
        socket.terminate()
      }, ATTEMPT_MS)
      socket.on('open', () => {
        clearTimeout(limit)
        if (socket === this.#socket) this.#begin(socket)
        resolve()
      })
      socket.on('message', data => {
        try {
          if (socket === this.#socket) this.#receive(data.toString())
        } catch (error) {
          // whatever one reply holds, the recording goes on
          console.warn('[STT-RT] a reply could not be used:', messageOf(error))
        }
      })
      socket.on('error', error => {
        const failure = connectionFailure(error)
        if (failure.code !== 'unreachable') refusal = failure
        reject(failure)
        if (socket === this.#socket) this.emit('error', error)
      })
      socket.on('close', (code, reason) => {
        clearTimeout(limit)
        if (socket === this.#socket) this.#lost({ code, reason: reason.toString() }, refusal)
      })
    })
  }

  #begin(socket: WebSocket): void {
    const hints = this.#options.languageHints() ?? []
    this.#notifyGap(this.#sound.prepareReplay())
    const context = {
      language: hints[0] ?? 'en',
      inPerson: this.#options.inPerson(),
      offsetSec: this.#sound.startSec,
    }
    this.#connection = {
      startSec: context.offsetSec,
      assembler: new UtteranceAssembler(randomUUID, context),
      hasWorked: false,
      wasRefused: false,
      refusal: null,
    }
    this.#attempts = 0
    this.#watch.newConnection()
    const more = { enable_speaker_diarization: true, context: { terms: STT_CONTEXT_TERMS } }
    socket.send(sessionConfig(this.#options.model, hints, more))
    for (const chunk of this.#sound.chunks) this.#send(chunk)
    this.#checkLater()
    console.log(`[STT-RT] Connected (${this.#options.model}) hints: ${hints.join(',') || 'auto'}`)
    this.emit('connected')
  }

  #notifyGap(seconds: number): void {
    if (seconds > 0.05) {
      const replayed = this.#sound.keptSec.toFixed(1)
      console.log(
        `[STT-RT] reconnect skipped ${seconds.toFixed(1)}s of unheard audio, replaying ${replayed}s`,
      )
    }
    if (seconds <= TOLD_GAP_SEC) return
    this.#gapSec += seconds
    this.emit('audio_dropped', { skippedSec: seconds })
  }

  #send(chunk: Uint8Array): void {
    this.#socket?.send(chunk)
    this.#watch.sent(milliseconds(chunk), performance.now())
  }

  #receive(text: string): void {
    const reply = readReply(text)
    const connection = this.#connection
    if (!reply || !connection) return
    if (reply.error) {
      connection.wasRefused = true
      connection.refusal = speechRefusal(reply.error.code)
      console.error('[STT-RT] server error:', reply.error.message)
      this.emit('error', new Error(reply.error.message))
      return
    }
    this.#noteProgress(reply, connection)
    // also without tokens, which means that no guess is left; at the end, what was being said is kept
    if (reply.tokens.length || !reply.finished) this.#takeTokens(reply, connection)
    if (reply.finished) {
      this.#sound.acknowledgeUntil(Number.POSITIVE_INFINITY)
      this.#finished()
    }
  }

  #noteProgress({ tokens, heardMs, finalMs }: SttReply, { startSec }: Connection): void {
    this.#watch.answered(heardMs, tokens.length > 0)
    if (heardMs !== undefined) this.#sound.acknowledgeUntil(startSec + heardMs / 1000)
    if (finalMs !== undefined) this.#sound.writtenUntil(startSec + finalMs / 1000)
    if (tokens.some(token => isSpoken(token) && token.text.trim())) this.#watch.foundWord()
  }

  #takeTokens({ tokens, heardMs }: SttReply, connection: Connection): void {
    if (tokens.length && !connection.hasWorked) {
      connection.hasWorked = true
      this.#refusals = 0
      if (this.#isPaused) this.emit('resumed')
      this.#isPaused = false
    }
    const isOurs = ({ start_ms, end_ms = start_ms }: SttToken) =>
      start_ms === undefined ||
      end_ms === undefined ||
      connection.startSec + (start_ms + end_ms) / 2000 >= this.#writtenElsewhereSec
    const { finals, interims } = connection.assembler.ingest(tokens.filter(isOurs), heardMs)
    for (const line of finals) this.#emitFinal(line)
    for (const line of interims) this.emit('transcript', line)
  }

  #emitFinal(line: Utterance): void {
    this.#sound.writtenUntil(line.end)
    this.emit('transcript', this.#gapSec ? { ...line, gapBefore: this.#gapSec } : line)
    this.#gapSec = 0
  }

  #checkLater(count = 1): void {
    this.#nextCheck = setTimeout(() => {
      if (count % CHECKS_PER_KEEPALIVE === 0) this.#socket?.send(KEEPALIVE)
      const complaint = this.#watch.complaint(performance.now())
      if (complaint) this.#replace(`${complaint}: replacing the connection`)
      else this.#checkLater(count + 1)
    }, CHECK_MS)
  }

  /** Without the closing handshake, which a dead connection would hold up. */
  #replace(reason: string): void {
    console.warn(`[STT-RT] ${reason}`)
    this.#reconnectAtOnce = true
    this.#socket?.terminate()
  }

  /** The socket closed, or never opened. */
  #lost(close: SttFatal, refusedUpgrade: CodedError | null): void {
    console.warn(`[STT-RT] disconnected (code ${close.code}${close.reason && `, ${close.reason}`})`)
    clearTimeout(this.#nextCheck)
    const refusal = refusedUpgrade ?? this.#connection?.refusal
    const wasRefused = refusal || this.#connection?.wasRefused || isRefusal(close.code)
    const atOnce = this.#reconnectAtOnce
    this.#reconnectAtOnce = false
    this.#forgetConnection(close)
    if (this.#ending) return this.#finished()

    this.#refusals = wasRefused ? this.#refusals + 1 : 0
    if (refusal) this.#refusals = MAX_REFUSALS
    if (this.#refusals >= MAX_REFUSALS) this.#pause({ ...close, problem: refusal?.message })
    else this.#connectLater(atOnce ? 0 : this.#backOff())
  }

  #forgetConnection(close: SttFatal): void {
    if (this.#connection) this.#flush(this.#connection.assembler)
    this.#connection = null
    this.#socket = null
    this.emit('disconnected', close)
  }

  #flush(assembler: UtteranceAssembler): void {
    if (assembler.hasGuess) this.#sound.forgetUnwritten()
    // the page keeps the interim lines that are left at the meeting's end; before it, they would come twice
    const isLast = this.#ending !== null
    const guessed = isLast ? [] : assembler.guessedLines()
    const line = assembler.flush({ isLast })
    if (line) this.#emitFinal(line)
    for (const each of guessed) this.emit('transcript', withdrawn(each))
  }

  #pause(close: SttFatal): void {
    if (!this.#isPaused) {
      console.error(
        `[STT-RT] ${this.#refusals}x consecutive fatal close (code ${close.code}): live text paused`,
      )
      this.#isPaused = true
      this.emit('fatal', close)
    }
    // then one more refusal is enough for the next pause
    this.#refusals = MAX_REFUSALS - 1
    this.#attempts = 0
    this.#connectLater(PROBE_MS + this.#backOff())
  }

  #backOff(): number {
    return Math.min((1000 + Math.random() * 4000) * 1.3 ** this.#attempts, 30_000)
  }

  #connectLater(delayMs: number): void {
    this.#attempts += 1
    this.#nextAttempt = setTimeout(async () => {
      try {
        const access = await this.#renewAccess?.()
        if (access) [this.#key, this.#url] = [access.key, access.url]
      } catch (error) {
        console.warn('[STT-RT] no new key, trying the last one again:', messageOf(error))
      }
      // its failure closes the socket, and that leads back here
      if (!this.#ending) this.#open().catch(() => {})
    }, delayMs)
  }

  async #end(): Promise<number> {
    this.#stopTimers()
    if (this.isConnected) {
      const { promise, resolve } = Promise.withResolvers<void>()
      this.#finished = resolve
      const limit = setTimeout(resolve, LAST_WORDS_MS)
      this.#socket?.send(END_OF_SOUND)
      await promise
      clearTimeout(limit)
    }
    const socket = this.#socket
    if (socket) {
      this.#forgetConnection({ code: 1000, reason: '' })
      if (socket.readyState === WebSocket.CONNECTING) socket.terminate()
      else socket.close(1000)
    }
    const missingSec = this.#gapSec + this.#sound.skipRest()
    console.log(`[STT-RT] ${this.#watch.summary()}; skipped ${this.#sound.skippedSec.toFixed(1)}s`)
    return missingSec > TOLD_GAP_SEC ? missingSec : 0
  }

  #stopTimers(): void {
    clearTimeout(this.#nextCheck)
    clearTimeout(this.#nextAttempt)
  }
}

function milliseconds(chunk: Uint8Array): number {
  return (chunk.length / BYTES_PER_SECOND) * 1000
}
