import { readAnswer, readAnswerStream } from '../../ai/llm-answer.ts'
import { type LlmGateway, LlmReplyError, relayHeaders } from '../../ai/llm-gateway.ts'
import { type LlmTier, purposeForTier } from '../../ai/llm-tasks.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'

export interface StreamRequest {
  system: string
  history: ReadonlyArray<{ role: string; content: string }>
  question: string
  onDelta: (text: string) => void
  signal: AbortSignal
}

/** The identity store's own model calls. They work without the memory database, so no usage is recorded. */
export interface VaultModel {
  complete(system: string, user: string, signal: AbortSignal, tier?: LlmTier): Promise<string>
  stream(request: StreamRequest): Promise<string>
}

export function createVaultModel(gateway: LlmGateway, settings: Pick<SettingsStore, 'get'>): VaultModel {
  async function post(tier: LlmTier, signal: AbortSignal, body: object): Promise<Response> {
    const endpoint = await gateway.resolveLlmEndpoint(signal)
    try {
      return await gateway.post({
        url: endpoint.url,
        authHeader: endpoint.authHeader,
        title: 'Tavrine Vault',
        headers: relayHeaders(endpoint, purposeForTier(tier), tier),
        body: { ...body, provider: { sort: 'throughput' }, reasoning: { effort: 'high' } },
        signal,
      })
    } catch (error) {
      throw error instanceof LlmReplyError
        ? new Error(`LLM error ${error.status}: ${error.body.slice(0, 300)}`)
        : error
    }
  }

  return {
    async complete(system, user, signal, tier = 'live') {
      const reply = await post(tier, signal, {
        model: settings.get('chatLlmModel') || gateway.endpoints.modelChat,
        stream: false,
        messages: [
          { role: 'system', content: system },
          { role: 'user', content: user },
        ],
        max_tokens: 2_000,
        temperature: 0.2,
      })
      return (await readAnswer(reply)).text
    },

    async stream({ system, history, question, onDelta, signal }) {
      const reply = await post('live', signal, {
        model: settings.get('homeChatModel') || gateway.endpoints.modelHome,
        stream: true,
        messages: [{ role: 'system', content: system }, ...history, { role: 'user', content: question }],
        max_tokens: 8_000,
        temperature: 0.3,
      })
      if (!reply.body) throw new Error(`LLM error ${reply.status}`)
      return (await readAnswerStream(reply.body, onDelta, { signal })).text
    },
  }
}
