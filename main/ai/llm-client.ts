/*
 * Sends chat and embedding requests through the shared gateway and turns the replies into results
 * with usage figures. Each call resolves its endpoint first, and that choice shapes the rest: with
 * the user's own key the model is picked here by tier, while the relay gets the user's chat model
 * plus headers that name the task and tier. Chat calls hand their finished post to `askModel`;
 * embeddings are posted and decoded here, and their usage is reported here. Refusals of the
 * service become coded errors, except a few statuses that mean no embeddings are offered.
 */
import type { LlmTask } from '../../common/language-model/llm-task.ts'
import { CodedError } from '../basics/requests.ts'
import { askModel, incomplete } from './llm-answer.ts'
import { type LlmEndpoint, type LlmGateway, LlmReplyError, relayHeaders } from './llm-gateway.ts'
import { LLM_TASK_TIERS, type LlmTier, modelForTier } from './llm-tasks.ts'
import { type LlmUsage, normalizeUsage, usageOf } from './llm-usage.ts'

interface SystemPart {
  text: string
  /** Stays the same from call to call, so that the provider may keep it. */
  cache?: boolean
}

export interface LlmRequest {
  task: LlmTask
  /** What the call is about (a meeting id, a request id), for the usage record only. */
  ref?: string | null
  system: string | SystemPart[]
  history?: Array<{ role: string; content: string }>
  user: string
  /**
   * Defaults to 2000 and is clamped to 1 to 16000 before sending: 20000 goes out as 16000, and 0
   * as 1.
   */
  maxTokens?: number
  effort?: 'low' | 'medium' | 'high'
  signal?: AbortSignal
}

export interface LlmResult {
  text: string
  usage: LlmUsage
}

export interface EmbedResult {
  model: string
  dims: number
  /** One for each text, in their order. */
  vectors: Float32Array[]
}

/** The account's share of background work is used up; it comes back at midnight UTC. */
export class DailyBackgroundLimitError extends Error {
  override readonly name = 'DailyBackgroundLimitError'

  constructor() {
    super('daily_background')
  }
}

const DEFAULT_TOKENS = 2_000
const MOST_TOKENS = 16_000
/**
 * Counted in UTF-16 units for each text. Whatever lies beyond is cut off, so a longer text is
 * represented by its beginning alone.
 */
const EMBEDDED_CHARACTERS = 8_000
const RELAY_EMBED_MODEL = 'tvr-embed-1'
const TITLE = 'Tavrine'

/** Asks the language model for memory, research, home chat and live translation; keeps nothing between calls. */
export class LlmClient {
  readonly #gateway: LlmGateway
  readonly #defaultModel: () => string

  /** `defaultModel` tells the user's chat model. */
  constructor(gateway: LlmGateway, defaultModel: () => string) {
    this.#gateway = gateway
    this.#defaultModel = defaultModel
  }

  complete(request: LlmRequest): Promise<LlmResult> {
    return this.#ask(request, false)
  }

  /**
   * Settles with the same whole result as `complete`; `onDelta` is handed on to `askModel`.
   */
  stream(request: LlmRequest & { onDelta?: (text: string) => void }): Promise<LlmResult> {
    return this.#ask(request, true)
  }

  /** Null when the service offers no embeddings. */
  async embed(texts: string[], ref: string, signal?: AbortSignal): Promise<EmbedResult | null> {
    // Returns before an endpoint is resolved, so an empty list needs neither key nor sign-in and
    // reports no usage.
    if (texts.length === 0) return { model: RELAY_EMBED_MODEL, dims: 0, vectors: [] }
    // A missing text becomes an empty string instead of being dropped, because the vectors are
    // matched to the texts by position.
    const inputs = texts.map(text => (text ?? '').slice(0, EMBEDDED_CHARACTERS))
    const endpoint = await this.#gateway.resolveLlmEndpoint(signal)
    // Taken after the endpoint is resolved, so that a wait for the sign-in doesn't count as the
    // service's time.
    const start = Date.now()
    const answer = await (endpoint.byo
      ? this.#embedAtGateway(inputs, endpoint, signal)
      : this.#embedAtRelay(inputs, endpoint, signal))
    if (!answer) return null
    // a provider may fail after it has sent the status 200, and a text without a vector would count as indexed
    if (answer.vectors.length !== inputs.length || answer.vectors.some(({ length }) => length === 0))
      throw incomplete('The service gave no vector for some texts.')
    const measured = { ttftMs: null, totalMs: Math.max(0, Date.now() - start), tier: 'embed' } as const
    const usage = usageOf(normalizeUsage(answer.usage), measured)
    this.#gateway.used.tell({ task: 'embedding', ref, usage })
    // The own-key path leaves `dims` undefined, and the length of the first vector stands in. The
    // check above has made sure that this vector isn't empty.
    const { model, vectors, dims = vectors[0]?.length ?? 0 } = answer
    return { model, dims, vectors }
  }

  async #ask(
    request: LlmRequest & { onDelta?: (text: string) => void },
    stream: boolean,
  ): Promise<LlmResult> {
    const { task, history = [], user, maxTokens = DEFAULT_TOKENS, effort, signal, onDelta } = request
    const tier: LlmTier = LLM_TASK_TIERS[task]
    const endpoint = await this.#gateway.resolveLlmEndpoint(signal)
    const defaultModel = this.#defaultModel()
    // Turns of other roles are dropped, so system text comes from `request.system` alone. Blank
    // turns go too.
    const turns = history.filter(
      ({ role, content }) => (role === 'user' || role === 'assistant') && content.trim(),
    )
    // The order of the messages matters: system parts, then earlier turns, then the new question
    // last.
    const body = {
      model: endpoint.byo ? modelForTier(tier, this.#gateway.endpoints, defaultModel) : defaultModel,
      stream,
      messages: [
        ...systemMessages(request.system, !endpoint.byo),
        ...turns.map(({ role, content }) => ({ role, content })),
        { role: 'user', content: user },
      ],
      max_tokens: Math.min(MOST_TOKENS, Math.max(1, maxTokens)),
      ...(effort ? { reasoning: { effort } } : {}),
    }
    const about = { task, ref: request.ref, byo: endpoint.byo }
    const post = { ...this.#request(endpoint, endpoint.url, task, signal), ...about, body }
    return askModel(this.#gateway, post, { onDelta }).catch(asLlmError)
  }

  #request(endpoint: LlmEndpoint, url: string, task: LlmTask, signal: AbortSignal | undefined) {
    const tier = LLM_TASK_TIERS[task]
    // The gateway of an own key gets no extra headers; the task name and the wish not to store are
    // told to the relay alone.
    const headers = endpoint.byo
      ? {}
      : {
          ...relayHeaders(endpoint, tier),
          'X-Tavrine-Task': task,
          'X-Tavrine-No-Store': '1',
        }
    return { url, token: endpoint.token, title: TITLE, headers, signal }
  }

  async #embedAtGateway(input: string[], { token }: LlmEndpoint, signal?: AbortSignal) {
    const { llmEmbedUrl, modelEmbed } = this.#gateway.endpoints
    // texts of meetings go only to providers that keep nothing
    const body = { model: modelEmbed, input, provider: { zdr: true } }
    // 400 and 404 are read as a service without embeddings and give null; any other refusal is
    // thrown.
    const reply = await this.#gateway.post({ url: llmEmbedUrl, token, body, signal }).catch(nullOn(400, 404))
    if (!reply) return null
    const { data = [], usage } = (await reply.json()) as {
      data?: Array<{ embedding?: number[] }>
      usage?: unknown
    }
    // An entry without an embedding becomes an empty vector, which `embed` then rejects instead of
    // returning it as a result.
    const vectors = data.map(({ embedding = [] }) => Float32Array.from(embedding))
    // The prefix keeps the model name of own-key vectors apart from an unprefixed relay name.
    return { model: `byo:${modelEmbed}`, vectors, dims: undefined, usage }
  }

  async #embedAtRelay(inputs: string[], endpoint: LlmEndpoint, signal?: AbortSignal) {
    const url = this.#gateway.embedUrl()
    if (!url) return null
    const reply = await this.#gateway
      .post({ ...this.#request(endpoint, url, 'embedding', signal), body: { inputs } })
      .catch(nullOn(404, 405))
    if (!reply) return null
    const {
      model = RELAY_EMBED_MODEL,
      dims,
      vectors = [],
      usage,
    } = (await reply.json()) as { model?: string; dims?: number; vectors?: string[]; usage?: unknown }
    return { model, dims, vectors: vectors.map(decodeEmbedding), usage }
  }
}

/**
 * Blank parts are left out, and the `cache` mark is passed on only to the relay.
 */
function systemMessages(system: string | SystemPart[], viaRelay: boolean) {
  const parts: SystemPart[] = typeof system === 'string' ? [{ text: system }] : system
  return parts
    .filter(({ text }) => text.trim())
    .map(({ text, cache }) => ({
      role: 'system',
      content: text,
      ...(cache && viaRelay ? { cache: true } : {}),
    }))
}

/** Little-endian 32-bit floats in base64. */
export function decodeEmbedding(base64: string): Float32Array {
  const bytes = Buffer.from(base64, 'base64')
  // Reads value by value, since a Buffer may start at an offset that a Float32Array view can't
  // take. Trailing bytes short of a float are ignored: 10 bytes give 2 floats. "AACAPw==" holds
  // the bytes 00 00 80 3F and gives 1.
  return Float32Array.from({ length: Math.floor(bytes.length / 4) }, (_, i) => bytes.readFloatLE(i * 4))
}

/**
 * Errors that aren't replies of the service, such as an abort, pass through unchanged. Other
 * refusals keep their code, with at most 300 characters of the body in the message.
 */
function asLlmError(error: unknown): never {
  if (!(error instanceof LlmReplyError)) throw error
  // Both parts must match: a 402 without this limit stays an ordinary coded error.
  if (error.status === 402 && error.limit === 'daily_background') throw new DailyBackgroundLimitError()
  throw new CodedError(error.code, `LLM error ${error.status}: ${error.body.slice(0, 300)}`)
}

/**
 * Builds a catch handler that turns the listed statuses into null and sends everything else
 * through `asLlmError`, which always throws.
 */
function nullOn(...statuses: number[]) {
  return (error: unknown): null => {
    if (error instanceof LlmReplyError && statuses.includes(error.status)) return null
    return asLlmError(error)
  }
}
