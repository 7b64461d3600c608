/*
 * Sorts every task into a tier and derives from the tier what a request needs: the purpose told to
 * the relay, or the model used with an own key. The `satisfies` clause makes a task without a tier
 * a compile error.
 */
import type { LlmTask } from '../../common/language-model/llm-task.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'

export type LlmTier = 'live' | 'background' | 'memory' | 'research' | 'embed'

/** The tier of a task decides which model answers it. */
export const LLM_TASK_TIERS = {
  live_chat: 'live',
  meeting_chat: 'live',
  home_answer: 'live',
  notes: 'background',
  chips: 'background',
  title: 'background',
  summary: 'background',
  note_suggestions: 'background',
  live_translation: 'background',
  extraction: 'memory',
  note_extraction: 'memory',
  consolidation: 'memory',
  project_detection: 'memory',
  disambiguation: 'memory',
  research_plan: 'memory',
  research_read: 'memory',
  lookup: 'memory',
  embedding: 'embed',
  research_synthesis: 'research',
} satisfies Record<LlmTask, LlmTier>

/**
 * Memory and embedding work counts as background too; only live and research are interactive.
 */
export function purposeForTier(tier: LlmTier): 'interactive' | 'background' {
  return tier === 'live' || tier === 'research' ? 'interactive' : 'background'
}

/** With the user's own key the application chooses; the relay chooses by itself. */
export function modelForTier(
  tier: LlmTier,
  models: Pick<ServiceEndpoints, 'modelTierFast' | 'modelTierResearch'>,
  defaultModel: string,
): string {
  if (tier === 'research') return models.modelTierResearch
  if (tier === 'memory' || tier === 'background') return models.modelTierFast
  // Reached by `live` and `embed`, so a `live_chat` request uses the model that the caller passes
  // in.
  return defaultModel
}
