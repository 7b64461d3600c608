import type { LlmTask } from '../../common/language-model/llm-task.ts'
import { fieldsOf, isRecord } from '../../common/values.ts'
import type { LlmTier } from './llm-tasks.ts'

/** What one finished call took. Counts and cost are the provider's own, 0 where it names none. */
export interface LlmUsage {
  inputTokens: number
  outputTokens: number
  cachedInputTokens: number
  usd: number
  /** Until the first streamed piece; null for whole answers and embeddings. */
  ttftMs: number | null
  totalMs: number
  /** "legacy" when the relay didn't say which tier it served. */
  tier: LlmTier | 'legacy'
}

export interface UsageReport {
  task: LlmTask
  /** What the call was about, such as a meeting id. */
  ref: string | null
  usage: LlmUsage
}

/** What the provider counted. */
export type ProviderUsage = Omit<LlmUsage, 'ttftMs' | 'totalMs' | 'tier'>

/** Providers leave out or misname what they don't count. */
export function normalizeUsage(value: unknown): ProviderUsage | null {
  if (!isRecord(value)) return null
  const { cached_tokens } = fieldsOf(value.prompt_tokens_details)
  return {
    inputTokens: Number(value.prompt_tokens) || 0,
    outputTokens: Number(value.completion_tokens) || 0,
    cachedInputTokens: Number(value.cached_prompt_tokens ?? cached_tokens) || 0,
    usd: Number(value.cost) || 0,
  }
}

/** Of two calls for one answer. */
export function addUsage(a: ProviderUsage | null, b: ProviderUsage | null): ProviderUsage | null {
  if (!a || !b) return a ?? b
  return {
    inputTokens: a.inputTokens + b.inputTokens,
    outputTokens: a.outputTokens + b.outputTokens,
    cachedInputTokens: a.cachedInputTokens + b.cachedInputTokens,
    usd: a.usd + b.usd,
  }
}

export function usageOf(
  counted: ProviderUsage | null,
  measured: Pick<LlmUsage, 'ttftMs' | 'totalMs' | 'tier'>,
): LlmUsage {
  return { inputTokens: 0, outputTokens: 0, cachedInputTokens: 0, usd: 0, ...counted, ...measured }
}
