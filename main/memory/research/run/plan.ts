/*
 * Builds the search plan of a research run, first from the question alone and then from a model's
 * JSON reply laid over it. The reply is taken field by field, and title and intent fall back to
 * the question's own plan where the reply has nothing usable. The plan's time is turned into a
 * search range separately.
 */
import { trimClip } from '../../../../common/language-model/model-json.ts'
import type { QueryIntent, TimeRange } from '../../../../common/memory/search.ts'
import { distinctValues, isRecord, listOf } from '../../../../common/values.ts'
import { classifyIntent } from '../../search/question/intents.ts'
import { quotedPhrases } from '../../search/question/terms.ts'

export interface ResearchPlan {
  title: string
  /** The same search words in English and in Japanese. */
  subqueries: Array<{ en?: string; ja?: string }>
  phrases: string[]
  entities: string[]
  time: { from: string | null; to: string | null } | null
  intent: QueryIntent
  /** What the answer should contain. */
  shape: string | null
}

export const RESEARCH_INTENTS: readonly QueryIntent[] = [
  'lookup',
  'quote',
  'first_time',
  'last_time',
  'change_over_time',
  'commitments',
  'objections',
  'decisions',
  'summary',
  'who',
  'price',
]

/** What the question alone tells. */
export function fallbackResearchPlan(question: string): ResearchPlan {
  return {
    title: question.replace(/\s+/g, ' ').trim().slice(0, 80),
    subqueries: [],
    phrases: quotedPhrases(question),
    entities: [],
    time: null,
    intent: classifyIntent(question),
    shape: null,
  }
}

export function parseResearchPlan(
  fallback: ResearchPlan,
  reply: Record<string, unknown> | null,
): ResearchPlan {
  if (!reply) return fallback
  const texts = (value: unknown) => distinctValues(listOf(value).map(entry => trimClip(entry)))
  // An entry may be an object with `en` and `ja` or bare words, which count as English. Empty
  // pairs go before the cut to four, so they take no place.
  const subqueries = listOf(reply.subqueries)
    .map(words => (isRecord(words) ? words : { en: words }))
    .map(({ en, ja }: { en?: unknown; ja?: unknown }) => ({
      en: trimClip(en) ?? undefined,
      ja: trimClip(ja) ?? undefined,
    }))
    .filter(({ en, ja }) => en || ja)
  // Phrases quoted in the question come first and are not capped; at most four of the model's join
  // them.
  return {
    title: trimClip(reply.title, 120) ?? fallback.title,
    subqueries: subqueries.slice(0, 4),
    phrases: distinctValues([...fallback.phrases, ...texts(reply.phrases).slice(0, 4)]),
    entities: texts(reply.entities).slice(0, 10),
    time: isRecord(reply.time) ? { from: exactDay(reply.time.from), to: exactDay(reply.time.to) } : null,
    intent: RESEARCH_INTENTS.find(intent => intent === reply.intent) ?? fallback.intent,
    shape: trimClip(reply.shape),
  }
}

export function planTimeRange({ time }: ResearchPlan): TimeRange | null {
  // One known end is enough and leaves the other side open.
  return time?.from || time?.to
    ? { from: time.from ?? undefined, to: time.to ?? undefined, source: 'parsed' }
    : null
}

export function exactDay(value: unknown): string | null {
  // A longer timestamp is cut to its day; a third digit after the day gives null.
  return (typeof value === 'string' && /^\d{4}-\d{2}-\d{2}(?!\d)/.exec(value)?.[0]) || null
}
