/** A language model whose replies the test writes, by task. */

import type { LlmTask } from '../../common/language-model/llm-task.ts'
import type { LlmRequest, LlmResult } from '../../main/ai/llm-client.ts'

export type Script = Partial<Record<LlmTask, (request: LlmRequest) => string | Promise<string>>>

const USAGE = {
  inputTokens: 100,
  outputTokens: 10,
  cachedInputTokens: 0,
  usd: 0.1,
  ttftMs: null,
  totalMs: 0,
  tier: 'memory',
} as const

/** A task without a script gets "{}". Streamed replies come one character at a time. */
export function scriptedModel(script: Script) {
  const requests: LlmRequest[] = []
  async function complete(request: LlmRequest & { onDelta?: (text: string) => void }): Promise<LlmResult> {
    requests.push(request)
    const text = (await script[request.task]?.(request)) ?? '{}'
    for (const character of text) request.onDelta?.(character)
    return { text, usage: USAGE }
  }
  return {
    llm: { complete, stream: complete },
    asked: (task: LlmTask) => requests.filter(request => request.task === task),
  }
}

/** A reply that never comes; the call ends only by being aborted. */
export function untilAborted({ signal }: LlmRequest): Promise<string> {
  return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
}
