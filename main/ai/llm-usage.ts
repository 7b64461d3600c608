import type { LlmTask } from '../../common/language-model/llm-task.ts'
import { isRecord } from '../../common/values.ts'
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

export interface ProviderUsage {
  prompt_tokens: number
  completion_tokens: number
  total_tokens: number
  cost: number
  cached_prompt_tokens?: number
  tier?: string
}

/** Providers leave out or misname what they don't count. */
export function normalizeUsage(value: unknown): ProviderUsage | null {
  if (!isRecord(value)) return null
  const details = isRecord(value.prompt_tokens_details) ? value.prompt_tokens_details : {}
  const cached =
    typeof value.cached_prompt_tokens === 'number'
      ? value.cached_prompt_tokens
      : numberOrZero(details.cached_tokens)
  return {
    prompt_tokens: numberOrZero(value.prompt_tokens),
    completion_tokens: numberOrZero(value.completion_tokens),
    total_tokens: numberOrZero(value.total_tokens),
    cost: numberOrZero(value.cost),
    ...(cached || typeof value.cached_prompt_tokens === 'number' ? { cached_prompt_tokens: cached } : {}),
    ...(typeof value.tier === 'string' ? { tier: value.tier } : {}),
  }
}

/** Of two calls for one answer. */
export function addUsage(a: ProviderUsage | null, b: ProviderUsage | null): ProviderUsage | null {
  if (!a || !b) return a ?? b
  return {
    ...b,
    prompt_tokens: a.prompt_tokens + b.prompt_tokens,
    completion_tokens: a.completion_tokens + b.completion_tokens,
    total_tokens: a.total_tokens + b.total_tokens,
    cost: a.cost + b.cost,
    cached_prompt_tokens: (a.cached_prompt_tokens ?? 0) + (b.cached_prompt_tokens ?? 0),
  }
}

export function usageOf(
  provider: ProviderUsage | null,
  measured: Pick<LlmUsage, 'ttftMs' | 'totalMs' | 'tier'>,
): LlmUsage {
  return {
    inputTokens: provider?.prompt_tokens ?? 0,
    outputTokens: provider?.completion_tokens ?? 0,
    cachedInputTokens: provider?.cached_prompt_tokens ?? 0,
    usd: provider?.cost ?? 0,
    ...measured,
  }
}

function numberOrZero(value: unknown): number {
  return Number.isFinite(value) ? (value as number) : 0
}
