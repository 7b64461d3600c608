import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { WebSocket } from 'ws'
import type { Utterance } from '../../../common/meeting.ts'
import { messageOf } from '../../../common/values.ts'
import type { SttBackupAuth } from '../../accounts/backend-api.ts'
import { withdrawn } from '../tokens.ts'
import { AudioRing } from './audio-ring.ts'
import {
  backupSttQuery,
  CLOSE_STREAM,
  FINALIZE,
  KEEP_ALIVE,
  mapBackupResults,
  readBackupResult,
} from './backup-protocol.ts'

const KEEP_ALIVE_MS = 5000
const HANDSHAKE_MS = 10_000
const STOP_MS = 8000
const RETRY_STEP_MS = 5000
const RETRY_MAX_MS = 30_000
/** A shorter gap in the text is not worth a mark. */
const MARKED_GAP_SEC = 1

interface BackupSttOptions {
  model: string
  resolveAuth: () => Promise<SttBackupAuth>
  languageHints: () => string[]
  openSocket?: (url: string, headers: Record<string, string>) => WebSocket
}

interface Connection {
  socket: WebSocket
  /** The meeting's second at its first byte. */
  offsetSec: number
  /** By lane: earlier words have been written already. */
  fromSec: [number, number]
  /** Later words are the main engine's again. */
  untilSec: number
  keepAlive?: NodeJS.Timeout
}

/**
 * Transcribes one meeting through a second provider while the main service refuses. It is fed from the first batch
 * on, so that it can begin where the main engine's text ends.
 */
export class BackupSttEngine extends EventEmitter<{ live: []; transcript: [Utterance] }> {
  readonly #options: BackupSttOptions
  readonly #ring = new AudioRing()
  /** By lane: the interim line that the page shows. */
  readonly #openLines = new Map<number, Utterance>()
  /** Stands for one stretch from `start` to `stop`, so that late credentials of an earlier one open nothing. */
  #run: { hasLines: boolean } | null = null
  #connection: Connection | null = null
  #stopped = Promise.resolve()
  #inPerson = false
  /** By lane, and never lowered: what was written must not be sent again. */
  #writtenUntilSec: [number, number] = [0, 0]
  /** Up to here the audio has reached some engine. */
  #sentUntilSec = 0
  #gapSec = 0
  #attempts = 0
  #retryTimer?: NodeJS.Timeout

  constructor(options: BackupSttOptions) {
    super()
    this.#options = options
  }

  get active(): boolean {
    return this.#run !== null
  }

  /** Whether it has written a line since its last start. */
  get isLive(): boolean {
    return this.#run?.hasLines ?? false
  }

  get isStreaming(): boolean {
    return this.active && this.#connection?.socket.readyState === WebSocket.OPEN
  }

  feed(batch: Uint8Array): void {
    this.#ring.add(batch)
    if (this.#connection && this.isStreaming) this.#send(this.#connection, [batch])
  }

  start(fromSec: number, { inPerson }: { inPerson: boolean }): void {
    this.#inPerson = inPerson
    this.#writtenUntilSec = [
      Math.max(this.#writtenUntilSec[0], fromSec),
      Math.max(this.#writtenUntilSec[1], fromSec),
    ]
    if (this.#run) return
    this.#sentUntilSec = fromSec
    this.#run = { hasLines: false }
    this.#attempts = 0
    console.log('[STT-B] backup live engine starting')
    void this.#connect()
  }

  /** The last words before `untilSec` come as lines before this resolves. */
  stop(untilSec = Number.POSITIVE_INFINITY): Promise<void> {
    if (this.#run) this.#stopped = this.#finish(untilSec)
    return this.#stopped
  }

  /** Drops everything at once; nothing is emitted any more. */
  abandon(): void {
    this.removeAllListeners()
    void this.stop()
    this.#connection?.socket.terminate()
  }

  async #finish(untilSec: number): Promise<void> {
    this.#run = null
    clearTimeout(this.#retryTimer)
    const connection = this.#connection
    if (connection) {
      const { socket } = connection
      connection.untilSec = untilSec
      const closed = new Promise(resolve => socket.once('close', resolve))
      const limit = setTimeout(() => socket.terminate(), STOP_MS)
      if (socket.readyState === WebSocket.OPEN)
        for (const frame of [FINALIZE, CLOSE_STREAM]) socket.send(frame)
      else socket.terminate()
      await closed
      clearTimeout(limit)
    }
    console.log('[STT-B] backup live engine stopped')
  }

  async #connect(): Promise<void> {
    const { resolveAuth, model, languageHints, openSocket = openBackupSocket } = this.#options
    const run = this.#run
    try {
      const { url, headers } = await resolveAuth()
      await this.#stopped
      if (run === this.#run)
        this.#listen(openSocket(`${url}?${backupSttQuery(model, languageHints())}`, headers))
    } catch (error) {
      console.warn('[STT-B] no backup credential:', messageOf(error).slice(0, 120))
      if (run === this.#run) this.#retry()
    }
  }

  #listen(socket: WebSocket): void {
    const run = this.#run
    const connection: Connection = {
      socket,
      offsetSec: 0,
      fromSec: [0, 0],
      untilSec: Number.POSITIVE_INFINITY,
    }
    this.#connection = connection
    socket.on('open', () => this.#begin(connection))
    socket.on('message', frame => this.#receive(connection, frame.toString()))
    socket.on('error', error =>
      console.warn('[STT-B] backup live engine error:', error.message.slice(0, 120)),
    )
    socket.on('close', code => {
      clearInterval(connection.keepAlive)
      this.#connection = null
      // at the meeting's end nobody hears them again, and the page keeps what is left
      if (this.#run || connection.untilSec < Number.POSITIVE_INFINITY) this.#withdrawOpenLines()
      if (run !== this.#run) return
      console.warn(`[STT-B] backup live engine closed (${code})`)
      this.#retry()
    })
  }

  #begin(connection: Connection): void {
    this.#attempts = 0
    // from the lane that is further behind; the other one's repeated words are dropped when they come
    const { batches, startSec } = this.#ring.since(Math.min(...this.#writtenUntilSec))
    connection.offsetSec = startSec
    connection.fromSec = [...this.#writtenUntilSec]
    this.#gapSec += Math.max(0, startSec - this.#sentUntilSec)
    this.#send(connection, batches)
    connection.keepAlive = setInterval(() => connection.socket.send(KEEP_ALIVE), KEEP_ALIVE_MS)
    console.log('[STT-B] backup live engine connected')
  }

  #send({ socket }: Connection, batches: Uint8Array[]): void {
    for (const batch of batches) socket.send(batch)
    this.#sentUntilSec = this.#ring.deliveredSec
  }

  #receive({ offsetSec, fromSec, untilSec }: Connection, frame: string): void {
    const result = readBackupResult(frame)
    if (!result) return
    const { lane } = result
    const line = mapBackupResults(result, {
      id: this.#openLines.get(lane)?.id ?? randomUUID(),
      inPerson: this.#inPerson,
      language: this.#options.languageHints()[0] ?? 'en',
      offsetSec,
      fromSec: fromSec[lane],
      untilSec,
    })
    if (!line) return
    if (line.is_final) {
      this.#openLines.delete(lane)
      this.#writtenUntilSec[lane] = Math.max(this.#writtenUntilSec[lane], line.end)
      if (this.#gapSec > MARKED_GAP_SEC) line.gapBefore = this.#gapSec
      this.#gapSec = 0
    } else this.#openLines.set(lane, line)
    if (this.#run && !this.#run.hasLines) {
      this.#run.hasLines = true
      this.emit('live')
    }
    this.emit('transcript', line)
  }

  /** Nobody will confirm these guesses. */
  #withdrawOpenLines(): void {
    for (const line of this.#openLines.values()) {
      this.emit('transcript', withdrawn(line))
    }
    this.#openLines.clear()
  }

  #retry(): void {
    this.#attempts += 1
    const delayMs = Math.min(RETRY_STEP_MS * this.#attempts, RETRY_MAX_MS)
    this.#retryTimer = setTimeout(() => void this.#connect(), delayMs)
  }
}

function openBackupSocket(url: string, headers: Record<string, string>): WebSocket {
  return new WebSocket(url, { headers, perMessageDeflate: false, handshakeTimeout: HANDSHAKE_MS })
}
