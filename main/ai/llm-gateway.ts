import type { FailureCode } from '../../common/failure-codes.ts'
import { unhurried } from '../../platform/unhurried.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import { Listeners } from '../basics/listeners.ts'
import { CodedError } from '../basics/requests.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { type LlmTier, purposeForTier } from './llm-tasks.ts'
import type { UsageReport } from './llm-usage.ts'

/** Where a chat request goes, and its credentials. */
export interface LlmEndpoint {
  url: string
  /** The user's own key or the account's token. */
  token: string
  /** The user's own key, straight to the gateway; else the product's relay. */
  byo: boolean
}

interface LlmGatewayDeps {
  endpoints: ServiceEndpoints
  webBase: string
  settings: Pick<SettingsStore, 'getApiKey'>
  backend: Pick<BackendApi, 'proxyAvailable' | 'getSupabaseBearer'>
}

export interface LlmPost {
  url: string
  token: string
  body: unknown
  /** Names the sender to the gateway. */
  title?: string
  headers?: Record<string, string>
  signal?: AbortSignal
}

/** A refusal of the service. The message suits most callers; the others word their own from its parts. */
export class LlmReplyError extends CodedError {
  readonly status: number
  /** Which of the account's limits was reached, when the relay names one. */
  readonly limit: string | null
  readonly body: string

  constructor(status: number, limit: string | null, reply: string) {
    // a refusal by moderation quotes what was said, and logs are exported
    const body = reply.replace(/("flagged_input"\s*:\s*")(?:[^"\\]|\\.)*/g, '$1…')
    super(failureCodeOf(status, limit, body), `LLM API error (${status}): ${body.slice(0, 500)}`)
    this.status = status
    this.limit = limit
    this.body = body
  }
}

function failureCodeOf(status: number, limit: string | null, body: string): FailureCode {
  if (limit) return 'llm_limit'
  if (status === 401) return 'llm_key_refused'
  if (status === 402) return 'llm_no_credit'
  if (body.includes('"needs_model"')) return 'llm_needs_model'
  if (status === 429 || status >= 500) return 'llm_unavailable'
  return /model/i.test(body) && /not (found|exist|a valid)|unknown|no endpoints/i.test(body)
    ? 'llm_unknown_model'
    : 'llm_refused'
}

/**
 * The way of every language-model request: with the user's own key to the gateway, else through the product's
 * relay in the name of the signed-in account. No error that leaves here holds the key or the token.
 */
export class LlmGateway {
  readonly endpoints: ServiceEndpoints
  /** Hears what each answer took. */
  readonly used = new Listeners<[UsageReport]>('llm')
  readonly #deps: LlmGatewayDeps

  constructor(deps: LlmGatewayDeps) {
    this.endpoints = deps.endpoints
    this.#deps = deps
  }

  /** Chosen afresh for every request, so that a new key counts from the next one on. */
  async resolveLlmEndpoint(signal?: AbortSignal): Promise<LlmEndpoint> {
    return unlessAborted(this.#resolve(), signal)
  }

  async #resolve(): Promise<LlmEndpoint> {
    const { settings, endpoints, webBase, backend } = this.#deps
    const ownKey = (await settings.getApiKey('llmApiKey'))?.trim()
    if (ownKey) return { url: endpoints.llmChatUrl, token: ownKey, byo: true }
    if (!backend.proxyAvailable())
      throw new CodedError('llm_needs_model' satisfies FailureCode, 'LLM API key not configured')
    return {
      url: `${webBase}/api/llm/chat`,
      token: await backend.getSupabaseBearer(),
      byo: false,
    }
  }

  /** The relay's address for embeddings, or null without a relay. */
  embedUrl(): string | null {
    return this.#deps.backend.proxyAvailable() ? `${this.#deps.webBase}/api/llm/embed` : null
  }

  /** Returns a successful reply whose body is still to be read; fails with `LlmReplyError` on any other. */
  async post({ url, token, body, title, headers, signal }: LlmPost): Promise<Response> {
    let reply: Response
    try {
      reply = await fetch(url, {
        method: 'POST',
        headers: {
          Authorization: `Bearer ${token}`,
          'Content-Type': 'application/json',
          ...(title ? { 'HTTP-Referer': this.#deps.webBase, 'X-Title': title } : {}),
          ...headers,
        },
        body: JSON.stringify(body),
        signal,
        ...unhurried,
      })
    } catch (error) {
      // a header that can't be sent is quoted in the platform's message
      const message = error instanceof Error ? withoutSecret(error.message, token) : ''
      throw error instanceof Error && message !== error.message ? new Error(message) : error
    }
    if (reply.ok) return reply
    const text = await reply.text().catch(() => '')
    signal?.throwIfAborted()
    throw new LlmReplyError(reply.status, reply.headers.get('X-Tavrine-Limit'), withoutSecret(text, token))
  }
}

/** No message may quote the key or the token of its request. */
export function withoutSecret(text: string, token: string): string {
  return token ? text.replaceAll(token, '…') : text
}

/** What only the relay is told; the gateway of an own key gets none of it. */
export function relayHeaders({ byo }: LlmEndpoint, tier: LlmTier): Record<string, string> {
  return byo ? {} : { 'X-Tavrine-Purpose': purposeForTier(tier), 'X-Tavrine-Tier': tier }
}

/** Renewing a sign-in can't be stopped, but nobody who gave up has to wait for it. */
function unlessAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason)
    if (signal.aborted) abort()
    signal.addEventListener('abort', abort, { once: true })
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort))
  })
}
