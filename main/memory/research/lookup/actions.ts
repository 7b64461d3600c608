/*
 * Turns the model's raw reply into one typed action, or null when it isn't usable, on which the
 * agent asks again. Fields arrive untyped, so they are narrowed one by one and a missing required
 * field rejects the whole action.
 */
import { parseLlmJson } from '../../../../common/language-model/model-json.ts'

/** One reply of the model. An answer of null says that the quick answer was complete. */
export type LookupAction =
  | { action: 'meetings'; person?: string; title?: string; from?: string; to?: string }
  | { action: 'search'; query: string; meeting?: string }
  | { action: 'read'; meeting: string; at?: string; spanMinutes?: number }
  | { action: 'answer'; answer: LookupAnswer | null }

export interface LookupAnswer {
  text: string
  /** What it lists as its sources, besides those that it cites: "M3 1:02:05". */
  sources: string[]
}

export function parseLookupAction(reply: string): LookupAction | null {
  const value = parseLlmJson(reply)
  if (!value) return null
  // Gives the trimmed text; blank strings and other types become undefined, so one truthiness test
  // covers them.
  const text = (field: unknown) => (typeof field === 'string' && field.trim()) || undefined
  const [query, meeting, answer] = [value.query, value.meeting, value.answer].map(text)
  switch (text(value.action)?.toLowerCase()) {
    case 'meetings':
      return {
        action: 'meetings',
        person: text(value.person),
        title: text(value.title),
        from: text(value.from),
        to: text(value.to),
      }
    case 'search':
      return query ? { action: 'search', query, meeting } : null
    case 'read': {
      // "10" becomes 10; a missing, zero or non-numeric value becomes undefined, and the reader's
      // default span applies.
      const spanMinutes = Number(value.span_minutes) || undefined
      return meeting ? { action: 'read', meeting, at: text(value.at), spanMinutes } : null
    }
    case 'answer':
      // Accepts true and "true", and wins over any answer text beside it.
      if (String(value.nothing_new) === 'true') return { action: 'answer', answer: null }
      return answer ? { action: 'answer', answer: { text: answer, sources: sourcesOf(value.sources) } } : null
    default:
      return null
  }
}

function sourcesOf(list: unknown): string[] {
  // Wrapping and flattening takes a lone string as well as a list.
  return [list].flat().filter(source => typeof source === 'string')
}
