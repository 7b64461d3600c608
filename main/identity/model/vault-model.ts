/*
 * Sends the identity store's prompts to the language model and returns the answer's text. Both
 * ways in, a one-off completion and a streamed answer with history, end in the shared ask, which
 * resolves the endpoint, adds the common request fields and translates reply errors. The model
 * name is read from the settings at each call, so a changed setting counts from the next request
 * on.
 */
import type { LlmTask } from '../../../common/language-model/llm-task.ts'
import { askModel } from '../../ai/llm-answer.ts'
import { type LlmGateway, LlmReplyError, relayHeaders } from '../../ai/llm-gateway.ts'
import { chatModelName } from '../../ai/meeting-request.ts'
import { CodedError } from '../../basics/requests.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'

interface StreamRequest {
  system: string
  history: ReadonlyArray<{ role: string; content: string }>
  question: string
  onDelta: (text: string) => void
  signal: AbortSignal
}

export type VaultModel = ReturnType<typeof createVaultModel>

/** The identity store's own model calls, which work without the memory database. */
export function createVaultModel(gateway: LlmGateway, settings: Pick<SettingsStore, 'get'>) {
  async function ask(
    task: LlmTask,
    signal: AbortSignal,
    body: { max_tokens: number; [field: string]: unknown },
    onDelta?: (text: string) => void,
  ): Promise<string> {
    // Resolved for each request under the caller's signal, and needed before the headers, which
    // depend on it.
    const endpoint = await gateway.resolveLlmEndpoint(signal)
    // In the body the shared fields follow the spread, so they win over fields of the same name
    // from a caller. Whether the answer is streamed depends on onDelta alone.
    const post = {
      ...endpoint,
      task,
      title: 'Tavrine Vault',
      // somebody waits for all but what is learned from a meeting
      headers: relayHeaders(endpoint, task === 'extraction' ? 'memory' : 'live'),
      body: {
        ...body,
        stream: Boolean(onDelta),
        provider: { sort: 'throughput' },
        reasoning: { effort: 'high' },
      },
      signal,
    }
    try {
      return (await askModel(gateway, post, { onDelta })).text
    } catch (error) {
      // Keeps the code for callers that tell errors apart, and at most 300 characters of the
      // reply's body. Other errors pass through unchanged.
      throw error instanceof LlmReplyError
        ? new CodedError(error.code, `LLM error ${error.status}: ${error.body.slice(0, 300)}`)
        : error
    }
  }

  return {
    complete: (system: string, user: string, signal: AbortSignal, task: LlmTask = 'note_extraction') =>
      ask(task, signal, {
        model: chatModelName(settings, gateway),
        messages: [
          { role: 'system', content: system },
          { role: 'user', content: user },
        ],
        max_tokens: 2_000,
        temperature: 0.2,
      }),

    stream: ({ system, history, question, onDelta, signal }: StreamRequest) =>
      ask(
        'home_answer',
        signal,
        {
          model: settings.get('homeChatModel') || gateway.endpoints.modelHome,
          messages: [{ role: 'system', content: system }, ...history, { role: 'user', content: question }],
          max_tokens: 8_000,
          temperature: 0.3,
        },
        onDelta,
      ),
  }
}
