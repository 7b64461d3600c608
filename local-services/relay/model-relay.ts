import { readCompletion, withoutThoughts } from '../../common/language-model/chat-completion.ts'
import { DEFAULT_MODELS } from '../../common/providers.ts'
import { fieldsOf, parseJson } from '../../common/values.ts'
import { HttpError } from '../router.ts'
import { jsonPost, providerRequest } from './provider-request.ts'

interface ModelServer {
  /** The address before "/chat/completions". */
  api: string
  /** A server on this computer may need none. */
  key: string | undefined
  /** Used for every request in place of the model that was asked for. */
  model: string | undefined
  embedModel: string
}

interface ChatRequest {
  model?: string
  messages: Array<{ role: string; content: string }>
  stream?: boolean
  max_tokens?: number
}

const TIER_MODELS = new Map([
  ['memory', DEFAULT_MODELS.modelTierFast],
  ['background', DEFAULT_MODELS.modelTierFast],
  ['research', DEFAULT_MODELS.modelTierResearch],
])

/** Any server that speaks the chat-completions protocol. */
export class ModelRelay {
  readonly #server: ModelServer

  constructor(server: ModelServer) {
    this.#server = server
  }

  /** Returns the server's reply, streamed or whole. */
  async chat(request: ChatRequest, tier = '', signal?: AbortSignal): Promise<Response> {
    const model = this.#server.model || TIER_MODELS.get(tier) || request.model || DEFAULT_MODELS.modelChat
    // the application's cache marks are meant for the backend, and strict servers refuse them
    const messages = request.messages.map(({ role, content }) => ({ role, content }))
    const usage = request.stream ? { stream_options: { include_usage: true } } : {}
    return this.#post('/chat/completions', { ...request, ...usage, model, messages }, signal)
  }

  /** For backend routes that ask the model themselves. */
  async complete(system: string, user: string, signal?: AbortSignal): Promise<string> {
    const messages = [
      { role: 'system', content: system },
      { role: 'user', content: user },
    ]
    const reply = await this.chat({ messages }, '', signal)
    const answer = parseJson(await reply.text())
    const { text: written, finish, error } = readCompletion(fieldsOf(answer))
    const text = withoutThoughts(written)
    if (error || !text.trim() || finish === 'length' || finish === 'content_filter')
      throw new HttpError(502, { error: 'The model gave no complete answer.' })
    return text
  }

  async embed(input: string[]): Promise<{ model: string; vectors: number[][]; usage: unknown }> {
    const model = this.#server.embedModel
    // texts of meetings go only to providers that keep nothing
    const reply = await this.#post('/embeddings', { model, input, provider: { zdr: true } })
    const { data, usage } = (await reply.json()) as { data: Array<{ embedding: number[] }>; usage: unknown }
    return { model: `relay:${model}`, vectors: data.map(({ embedding }) => embedding), usage }
  }

  #post(path: string, body: unknown, signal?: AbortSignal): Promise<Response> {
    const { api, key } = this.#server
    return providerRequest(api.replace(/\/$/, '') + path, { scheme: 'Bearer', key }, jsonPost(body, signal))
  }
}
