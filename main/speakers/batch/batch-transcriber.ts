/*
 * Takes a recording to utterances and speakers by one of two routes. With a key of the user's own
 * the samples go through `transcribeFile`; otherwise they are cut into chunks, encoded as MP3 and
 * posted one after another to the backend. Both routes yield raw tokens, which `tokensToResult`
 * groups into lines with a speaker list. `transcribeBytes` stands apart: its reply already holds
 * utterances, which are only tidied and sorted. Each call takes the account's signal before it
 * sends audio.
 */
import { randomUUID } from 'node:crypto'
import type { Utterance } from '../../../common/meeting.ts'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import { AUDIO_TOO_LARGE, type Transcription } from '../../../common/speakers/diarization.ts'
import { CodedError } from '../../basics/requests.ts'
import type { ServiceEndpoints } from '../../settings/service-endpoints.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'
import { groupBatchTokens } from '../../speech/batch-lines.ts'
import type { SttToken } from '../../speech/tokens.ts'
import { speakersOf } from '../roster.ts'
import { type BatchBackend, backendPoster, recordOf, recordsIn, retryOnce } from './backend-requests.ts'
import { MAX_RELAY_BYTES, mergeChunkTokens, planChunks, RELAY_KBPS } from './chunks.ts'
import { encodeMp3 } from './encode-mp3.ts'
import { transcribeFile } from './file-api.ts'

const RETRY_MS = 1000

interface BatchDeps extends BatchBackend {
  endpoints: Pick<ServiceEndpoints, 'sttBatchApi' | 'sttDiarizePath' | 'modelSttFile'>
  settings: Pick<SettingsStore, 'getApiKey'>
  languageHints: () => string[] | null | undefined
}

/** Tells the backend that the audio is an imported file, which it counts separately. */
export interface ImportUsage {
  /**
   * In seconds; sent rounded up to a whole number, so 1.2 goes out as 2.
   */
  fileSec: number
  locale: 'en' | 'ja'
}

interface BatchOptions {
  language?: string
  /**
   * When false, speaker id 0 is taken for the user in the speaker list.
   */
  inPerson: boolean
  import?: ImportUsage
}

interface BatchResult extends Transcription<Utterance> {
  /** It went in several chunks, so one voice may have several ids. */
  needsSpeakerMerge?: boolean
}

export class AudioTooLargeForProxyError extends CodedError {
  override readonly name = 'AudioTooLargeForProxyError'
  readonly encodedBytes: number
  readonly maxBytes: number

  constructor(encodedBytes: number, maxBytes: number) {
    const [size, limit] = [encodedBytes, maxBytes].map(bytes => (bytes / 2 ** 20).toFixed(1))
    super(
      AUDIO_TOO_LARGE,
      `Audio too large for the online re-process relay (${size} MB > ${limit} MB even after MP3 compression).`,
    )
    this.encodedBytes = encodedBytes
    this.maxBytes = maxBytes
  }
}

/**
 * Transcribes a whole recording (mono, 16 kHz) and separates its speakers. Every call returns null when nothing
 * was said, throws on failure, and stops when the account changes.
 */
export class BatchTranscriber {
  readonly #deps: BatchDeps

  constructor(deps: BatchDeps) {
    this.#deps = deps
  }

  /** Whether the user has a key of their own. */
  async available(): Promise<boolean> {
    return Boolean(await this.#deps.settings.getApiKey('sttApiKey'))
  }

  get languageHints(): string[] {
    // An empty list falls back like a missing one, so a request never goes out without hints.
    const hints = this.#deps.languageHints()
    return hints?.length ? hints : ['en', 'ja']
  }

  /** With the user's own key if there is one, else through the backend; null when there is neither. */
  async transcribe(samples: Float32Array, options: BatchOptions): Promise<BatchResult | null> {
    // `diarize` reads the key again; if it has gone by then, the result is null and the backend is
    // not tried.
    if (await this.available()) return this.diarize(samples, options)
    return this.#deps.backend.proxyAvailable() ? this.diarizeViaProxy(samples, options) : null
  }

  async diarize(samples: Float32Array, options: BatchOptions): Promise<BatchResult | null> {
    const { settings, endpoints, account } = this.#deps
    // Taken before the first wait, so an account change while the key is being read still aborts
    // the upload.
    const { signal } = account()
    const key = await settings.getApiKey('sttApiKey')
    if (!key || samples.length === 0) return null
    const request = {
      api: endpoints.sttBatchApi,
      key,
      model: endpoints.modelSttFile,
      languageHints: this.languageHints,
      signal,
    }
    return tokensToResult(tokensIn(await transcribeFile(samples, request)), options)
  }

  async diarizeViaProxy(samples: Float32Array, options: BatchOptions): Promise<BatchResult | null> {
    if (samples.length === 0) return null
    const { signal } = this.#deps.account()
    // fails at once when signed out
    await this.#deps.backend.getSupabaseBearer()
    // A chunk owns 838 s, so 1800 s of audio make three, the last one shorter. If one chunk fails
    // for good, the whole call fails.
    const plan = planChunks(samples.length)
    const chunks: SttToken[][] = []
    for (const { sliceStart, sliceEnd } of plan) {
      const mp3 = await encodeMp3(samples.subarray(sliceStart, sliceEnd), SAMPLE_RATE, RELAY_KBPS, signal)
      // Normally out of reach: 838 s plus 8 s of overlap on either side is 854 s, which at 4000
      // bytes a second is about 3.4 million bytes. The check stands outside the retry, since a
      // second try would be just as large.
      if (mp3.length > MAX_RELAY_BYTES) throw new AudioTooLargeForProxyError(mp3.length, MAX_RELAY_BYTES)
      const reply = await this.#postDiarChunk(mp3, options.import, signal)
      chunks.push(tokensIn(reply.tokens))
    }
    // Shifts the times to the whole recording and drops what a neighbour owns. Speaker 2 of the
    // second chunk becomes 102, even if it is a voice from the first, hence the flag below.
    const result = await tokensToResult(mergeChunkTokens(plan, chunks), options)
    return result && { ...result, needsSpeakerMerge: plan.length > 1 }
  }

  /** For an audio file as it is. */
  async transcribeBytes(audio: Uint8Array): Promise<BatchResult | null> {
    if (audio.length === 0) return null
    const post = backendPoster(this.#deps, this.#deps.account().signal)
    const response = await post('/api/transcribe', 'application/octet-stream', audio)
    // A missing or malformed list counts as empty and gives null, as does one whose lines are all
    // blank after trimming.
    const utterances = recordsIn((await recordOf(response, 'transcribe-bytes failed')).utterances)
      .map(toUtterance)
      .filter(({ text }) => text)
      .sort((a, b) => a.start - b.start)
    return utterances.length ? { utterances, speakers: speakersOf(utterances) } : null
  }

  #postDiarChunk(mp3: Uint8Array, usage: ImportUsage | undefined, signal: AbortSignal) {
    const path = `${this.#deps.endpoints.sttDiarizePath}?${diarizeQuery(this.languageHints, usage)}`
    // `recordOf` sits inside the attempt, so a refusal is retried like a broken connection. The
    // second failure is the one the caller sees.
    return retryOnce(RETRY_MS, signal, async () => {
      const response = await backendPoster(this.#deps, signal)(path, 'audio/mpeg', mp3)
      return recordOf(response, 'STT diar proxy failed')
    })
  }
}

function diarizeQuery(hints: string[], usage: ImportUsage | undefined): URLSearchParams {
  return new URLSearchParams({
    language_hints: hints.join(','),
    format: 'mp3',
    ...(usage && { purpose: 'import', import_sec: String(Math.ceil(usage.fileSec)), locale: usage.locale }),
  })
}

function tokensIn(list: unknown): SttToken[] {
  // Only `text` is checked; the other fields keep whatever the reply held.
  return recordsIn(list).filter((token): token is typeof token & SttToken => typeof token.text === 'string')
}

async function tokensToResult(
  tokens: SttToken[],
  { language, inPerson }: BatchOptions,
): Promise<BatchResult | null> {
  const lines = await groupBatchTokens(tokens, {
    language: language || 'en',
    inPerson,
    id: () => randomUUID(),
  })
  if (lines.length === 0) return null
  return {
    utterances: lines.map(line => ({ ...line, channel: 1 })),
    speakers: speakersOf(lines, { zeroIsUser: !inPerson }),
  }
}

function toUtterance(line: Record<string, unknown>): Utterance {
  // Fields of the wrong type become 0 or an empty string instead of failing the whole reply; a
  // line left without text is then dropped by the caller.
  const number = (value: unknown) => (typeof value === 'number' ? value : 0)
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  return {
    id: randomUUID(),
    speaker_id: number(line.speaker),
    channel: 1,
    text: text(line.transcript),
    start: number(line.start),
    end: number(line.end),
    language: text(line.language),
    confidence: number(line.confidence),
    is_final: true,
    words: [],
  }
}
