import type { WebSocket } from 'ws'
import { isRecord, parseJson } from '../../common/values.ts'
import type { SpeechFault } from './faults.ts'
import { BYTES_PER_MS, type Heard, type Recogniser } from './recognition.ts'

/** The service can't go on, and the application may come back at once. */
const SERVICE_RESTART = 1012
const POLICY_VIOLATION = 1008
/** The answer to a dictation's "finalize". The real service would go on listening; this one ends there. */
const END_OF_DICTATION = { text: '<fin>', is_final: true }

const SOUND = { audio_format: 'pcm_s16le', sample_rate: 16_000, num_channels: 1 }

/** The first frame of every connection; the service takes more than these. */
interface Configuration {
  language_hints?: string[]
}

type StartRecogniser = (
  configuration: Configuration,
  report: (heard: Heard) => void,
  lost: () => void,
) => Recogniser

/**
 * One connection to the real-time service: a configuration, then sound, at the end an empty text. It answers with
 * tokens and with how far it is, and with the last words once the sound is over.
 */
export class LiveConnection {
  /** What came in, for tests. */
  readonly received = {
    at: new Date().toISOString(),
    configuration: null as Configuration | null,
    audioBytes: 0,
    keepalives: 0,
    isEnded: false,
    /** When the last words went out. */
    finishedAt: 0,
  }
  readonly #socket: WebSocket
  readonly #startRecogniser: StartRecogniser
  #recogniser?: Recogniser
  #fault: SpeechFault = {}
  /** Reports that a service which has fallen behind hasn't sent yet. */
  #waiting: Heard[] = []

  constructor(socket: WebSocket, startRecogniser: StartRecogniser) {
    this.#socket = socket
    this.#startRecogniser = startRecogniser
    socket.on('message', (frame: Buffer, isBinary) => this.#receive(frame, isBinary))
    socket.on('error', error => console.error('[Speech]', error.message))
    socket.on('close', () => this.#recogniser?.close())
  }

  fail(fault: SpeechFault): void {
    const { error, close } = fault
    if (error) this.#send({ error_code: error.code, error_message: error.message })
    if (close) this.#socket.close(close.code, close.reason)
    this.#fault = fault
  }

  #receive(frame: Buffer, isBinary: boolean): void {
    if (this.received.isEnded) return
    if (!this.#recogniser) this.#configure(isBinary ? '' : frame.toString())
    else if (isBinary) this.#feed(this.#recogniser, frame)
    else if (frame.length === 0) this.#finish(this.#recogniser)
    else if (frame.includes('"finalize"')) this.#finish(this.#recogniser, [END_OF_DICTATION])
    else this.received.keepalives++
  }

  #configure(frame: string): void {
    const configuration = readConfiguration(frame)
    if ('error' in configuration) {
      this.received.isEnded = true
      this.#send({ error_code: 400, error_message: configuration.error })
      this.#socket.close(POLICY_VIOLATION, configuration.error)
      return
    }
    this.received.configuration = configuration
    this.#recogniser = this.#startRecogniser(
      configuration,
      heard => {
        this.#waiting.push(heard)
        const receivedMs = this.received.audioBytes / BYTES_PER_MS
        this.#sendDue(receivedMs - (this.#fault.behindSec ?? 0) * 1000)
      },
      () => this.#socket.close(SERVICE_RESTART, 'Recognition has to start again.'),
    )
  }

  #feed(recogniser: Recogniser, sound: Buffer): void {
    this.received.audioBytes += sound.length
    recogniser.feed(sound)
  }

  async #finish(recogniser: Recogniser, tokens: object[] = []): Promise<void> {
    this.received.isEnded = true
    await recogniser.finish()
    this.#sendDue(Number.POSITIVE_INFINITY)
    this.received.finishedAt = Date.now()
    this.#send({ tokens, finished: true })
    this.#socket.close(1000)
  }

  #sendDue(untilMs: number): void {
    while (this.#waiting[0] && this.#waiting[0].heardMs <= untilMs) {
      const { tokens, heardMs, settledMs } = this.#waiting.shift()!
      this.#send({ tokens, total_audio_proc_ms: heardMs, final_audio_proc_ms: settledMs })
    }
  }

  #send(reply: object): void {
    if (!this.#fault.silent) this.#socket.send(JSON.stringify(reply))
  }
}

function readConfiguration(frame: string): Configuration | { error: string } {
  const given = parseJson(frame)
  if (!isRecord(given)) return { error: 'The first frame must be the configuration.' }
  if ('api_key' in given) return { error: 'The key belongs in the Authorization header.' }
  const wrong = Object.entries(SOUND).find(([name, value]) => given[name] !== value)
  if (wrong) return { error: `${wrong[0]} must be ${wrong[1]}.` }
  return given as unknown as Configuration
}
