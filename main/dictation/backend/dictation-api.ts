/*
 * Sends dictation requests to the backend and turns its answers into checked values or typed
 * errors. Requests go through #send, which picks the HTTP method, maps lost connections to
 * OfflineError and bad statuses to RouteError. Where the answer matters, #call parses it as JSON
 * on top of that, and each method then checks the fields it needs. Only warm() goes around this
 * path, because its results are not used.
 */
import type { CleanRequest } from '../../../common/dictation/text/model-cleanup.ts'
import type { DictationOutcomeRecord } from '../../../common/dictation/types.ts'
import { fieldsOf } from '../../../common/values.ts'
import { type BackendApi, type BackendRequest, SignInEndedError } from '../../accounts/backend-api.ts'
import { isSttModelName } from '../session/stt-config.ts'

export type DictationUsageItem = Pick<
  DictationOutcomeRecord,
  'words' | 'speechSec' | 'llmUsed' | 'latencyMs' | 'outcome'
>

interface CommandRequest extends Pick<CleanRequest, 'lang' | 'appCategory'> {
  instruction: string
  selection: string
}

export interface Transcript {
  text: string
  /** Those recognised in it, if the service tells. */
  languages: string[]
}

export class OfflineError extends Error {
  override readonly name = 'OfflineError'

  constructor() {
    super('offline')
  }
}

/** The backend asks us to keep our own text. */
export class CleanRejectedError extends Error {
  override readonly name = 'CleanRejectedError'
  readonly reason?: string

  constructor(reason: unknown) {
    super('cleanup rejected')
    // Keeps only a short code of 1 to 16 lower-case letters: 'toolong' passes, while 'too long' or
    // a whole sentence leaves reason undefined.
    if (typeof reason === 'string' && /^[a-z]{1,16}$/.test(reason)) this.reason = reason
  }
}

export class RouteError extends Error {
  readonly status: number

  constructor(what: string, status: number) {
    super(`dictation ${what} failed (${status})`)
    this.status = status
  }
}

interface Options {
  /** Empty when no backend is configured. */
  webBase: string
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>
}

const CLEAN_PATH = '/api/dictate/clean'

/** The backend's dictation routes. Nothing is retried here. */
export class DictationApi {
  /**
   * Null until status() has received a name that isSttModelName accepts. A name it rejects leaves
   * the earlier value in place.
   */
  remoteSttModel: string | null = null
  readonly #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  async status(): Promise<void> {
    const { sttModel } = await this.#call('/api/dictate/status')
    if (isSttModelName(sttModel)) this.remoteSttModel = sttModel
  }

  async mintKey(): Promise<{ key: string; expiresAt: number | null }> {
    // The empty object matters: without a body #send would make this a GET.
    const { key, expiresAt } = await this.#call('/api/dictate/token', {})
    if (typeof key !== 'string' || !key) throw new Error('no key')
    // Date.parse gives NaN for an unreadable date, which || turns into null, as it does for a
    // missing one. SttKeyPool then assumes a lifetime of its own.
    return { key, expiresAt: (typeof expiresAt === 'string' && Date.parse(expiresAt)) || null }
  }

  async clean(request: CleanRequest, signal?: AbortSignal): Promise<string> {
    const { text, fallback, reason } = await this.#call(CLEAN_PATH, request, signal)
    // Comes before the fallback check, so an answer of {} fails as 'no text', while an empty text
    // with fallback true is a CleanRejectedError.
    if (typeof text !== 'string') throw new Error('no text')
    if (fallback === true) throw new CleanRejectedError(reason)
    return text
  }

  async command(request: CommandRequest, signal?: AbortSignal): Promise<string> {
    const { text } = await this.#call(CLEAN_PATH, { mode: 'command', ...request }, signal)
    if (typeof text !== 'string') throw new Error('no text')
    return text
  }

  async transcribe(
    mp3: Uint8Array,
    languageHints: readonly string[],
    signal?: AbortSignal,
  ): Promise<Transcript> {
    // The comma is encoded too, so ['en', 'de'] becomes '?lang=en%2Cde'.
    const query = languageHints.length > 0 ? `?lang=${encodeURIComponent(languageHints.join(','))}` : ''
    const { text, languages } = await this.#call(`/api/dictate/transcribe${query}`, mp3, signal)
    const known = Array.isArray(languages) ? languages.filter(each => typeof each === 'string') : []
    // JSON without a text counts as silence and gives ''.
    return { text: typeof text === 'string' ? text : '', languages: known }
  }

  async usage(items: DictationUsageItem[]): Promise<void> {
    // The answer isn't needed; cancelling the unread body releases its connection.
    await (await this.#send('/api/dictate/usage', { items })).body?.cancel()
  }

  /** Wakes the clean route while the user is still speaking. */
  warm(): void {
    const { webBase, backend } = this.#options
    if (!webBase) return
    // Neither call is awaited and both failures are swallowed, since a missed head start must not
    // disturb the dictation.
    backend.getSupabaseBearer().catch(() => {})
    fetch(webBase + CLEAN_PATH, { method: 'HEAD' }).catch(() => {})
  }

  /** An answer that is no JSON fails: a captive portal's page must not count as silence. */
  async #call(path: string, body?: object, signal?: AbortSignal): Promise<Record<string, unknown>> {
    const answer = await (await this.#send(path, body, signal)).json()
    return fieldsOf(answer)
  }

  async #send(path: string, body?: object, signal?: AbortSignal): Promise<Response> {
    const { webBase, backend } = this.#options
    if (!webBase) throw new Error('dictation is not configured')
    const request: BackendRequest = {
      method: body ? 'POST' : 'GET',
      body,
      headers: body instanceof Uint8Array ? { 'Content-Type': 'audio/mpeg' } : {},
      signal,
      withDevice: true,
    }
    // An abort by the caller and an ended sign-in keep their own error, so that they aren't taken
    // for a lost connection. Any other rejection becomes OfflineError; a response with a bad
    // status is no rejection and is handled below.
    const response = await backend.request(path, request).catch(error => {
      throw signal?.aborted || error instanceof SignInEndedError ? error : new OfflineError()
    })
    if (response.ok) return response
    await response.body?.cancel()
    throw new RouteError(body ? `route ${path}` : 'status', response.status)
  }
}
