export interface ItemRelevanceFacts {
  kind: string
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

const HALF_LIFE_DAYS = 120

/** How much an item deserves a place in the briefing of a live meeting. */
export function itemRelevance(facts: ItemRelevanceFacts): number {
  const { topicSimilarity, lexicalOverlap = 0, projectScope } = facts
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
  if (kind === 'commitment') return status === 'active' ? 1 : 0.4
  if (kind === 'open_question') return 0.9
  if (['objection', 'decision', 'price'].includes(kind) || /^(?:price|fee)/.test(predicate)) return 0.8
  if (kind === 'goal') return 0.7
  return kind === 'preference' || kind === 'status' ? 0.6 : 0.5
}
