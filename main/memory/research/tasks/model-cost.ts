/*
 * Adds up model calls, tokens and dollars; each step returns a new object, so the shared zero
 * total stays unchanged.
 */
import type { LookupCost } from '../../../../common/memory/lookup.ts'
import type { LlmUsage } from '../../../ai/llm-usage.ts'

export const NO_COST: Readonly<LookupCost> = { calls: 0, inputTokens: 0, outputTokens: 0, usd: 0 }

/** The running total after one more model call. */
export function withCall<Cost extends LookupCost>(cost: Cost, usage: LlmUsage): Cost {
  // Fields of a wider cost type pass through unchanged.
  return {
    ...cost,
    calls: cost.calls + 1,
    inputTokens: cost.inputTokens + usage.inputTokens,
    outputTokens: cost.outputTokens + usage.outputTokens,
    usd: Number((cost.usd + usage.usd).toFixed(6)),
  }
}
