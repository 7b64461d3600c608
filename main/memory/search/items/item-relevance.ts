/*
 * Scores an item by multiplying weights for kind, age, topic, project, confidence and origin, so a
 * weak factor lowers the score but none brings it to zero outright.
 */
import type { ItemKind } from '../../../../common/memory/records.ts'

interface ItemRelevanceFacts {
  kind: ItemKind
  status: string
  predicate: string
  ageDays: number
  topicSimilarity: number | null
  /** Whether the item belongs to the meeting's project or to another. */
  projectScope?: 'active' | 'other' | null
  confidence: number
  userStated: boolean
  lexicalOverlap?: number
}

/**
 * An item of 240 days keeps a quarter of its weight; a date in the future counts as today.
 */
const HALF_LIFE_DAYS = 120

const KIND_WEIGHTS: Record<ItemKind, number> = {
  commitment: 1,
  open_question: 0.9,
  objection: 0.8,
  decision: 0.8,
  price: 0.8,
  goal: 0.7,
  preference: 0.6,
  status: 0.6,
  fact: 0.5,
  event: 0.5,
}

/** How much an item deserves a place in the briefing of a live meeting. */
export function itemRelevance(facts: ItemRelevanceFacts): number {
  const { topicSimilarity, lexicalOverlap = 0, projectScope } = facts
  // Word overlap stands in only when there is no similarity. A similarity of 0.8 gives 0.5, and so
  // a factor of 1.4; 0.3 or less adds nothing.
  const topic = topicSimilarity === null ? Math.min(1, lexicalOverlap) : Math.max(0, topicSimilarity - 0.3)
  return (
    kindWeight(facts) *
    0.5 ** (Math.max(0, facts.ageDays) / HALF_LIFE_DAYS) *
    (1 + 0.8 * topic) *
    (projectScope === 'active' ? 1.5 : projectScope === 'other' ? 0.6 : 1) *
    Math.max(0.05, facts.confidence) *
    (facts.userStated ? 1.2 : 1)
  )
}

function kindWeight({ kind, status, predicate }: ItemRelevanceFacts): number {
  // Comes before the predicate check, so a closed commitment about a price stays at 0.4.
  if (kind === 'commitment' && status !== 'active') return 0.4
  const weight = KIND_WEIGHTS[kind] ?? 0.5
  return /^(?:price|fee)/.test(predicate) ? Math.max(0.8, weight) : weight
}
