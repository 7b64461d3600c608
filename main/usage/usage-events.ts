/*
 * Defines which usage events exist and reduces loose input to one of them or to null. The builders
 * gather more than may be reported and leave the selection to the validator, which copies only the
 * properties named in the event's schema. The queue runs the same validator on added and on stored
 * entries, so a changed schema also applies to what still waits on disk.
 */
import { UNSPACED } from '../../common/scripts.ts'
import { isRecord } from '../../common/values.ts'

// Only these properties with these values can leave the computer, so no event can hold anybody's words.

const appCategories = ['chat', 'email', 'code', 'terminal', 'notes', 'docs', 'other']

/**
 * Durations are whole milliseconds, a maximum bounds a number kept to three decimals, and a list
 * admits exactly its own strings.
 */
type PropType = 'bool' | 'ms' | { max: number } | readonly string[]

const MAX_MS = 600_000
const session = { speechSec: { max: 420 }, attempts: { max: 20 } }
const suggestion = { kind: ['title', 'tag', 'project', 'person', 'meeting', 'task'] }

const usageEventSchemas = {
  dictation_completed: {
    latencyMs: 'ms',
    connectMs: 'ms',
    finalizeMs: 'ms',
    llmMs: 'ms',
    insertMs: 'ms',
    words: { max: 20_000 },
    speechSec: session.speechSec,
    language: ['ja', 'en', 'mixed', 'other'],
    llmUsed: 'bool',
    outcome: ['inserted', 'fallback'],
    appCategory: appCategories,
    attempts: session.attempts,
    asyncFallback: 'bool',
  },
  dictation_failed: {
    reason: ['failed', 'empty', 'offline'],
    appCategory: appCategories,
    ...session,
    asyncFallback: 'bool',
  },
  note_created: { source: ['typed', 'dictation', 'voice', 'meeting', 'memory'] },
  suggestion_accepted: suggestion,
  suggestion_dismissed: suggestion,
} satisfies Record<string, Record<string, PropType>>

export interface UsageEvent {
  event: keyof typeof usageEventSchemas
  at: string
  props: Record<string, string | number | boolean>
}

/** Queues an event for the signed-in account; null is ignored. */
export type AddUsageEvent = (event: UsageEvent | null) => void

/**
 * Only UTC with a final Z fits; an offset such as +01:00 is refused.
 */
const MOMENT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{1,3})?Z$/

export function validateUsageEvent(candidate: unknown): UsageEvent | null {
  if (!isRecord(candidate)) return null
  const { event, at, props } = candidate
  // An own-property check, because a name like "constructor" would otherwise be found on the
  // prototype.
  if (typeof event !== 'string' || !Object.hasOwn(usageEventSchemas, event)) return null
  // The pattern checks the shape alone; the parse then refuses a month 13.
  if (typeof at !== 'string' || !MOMENT.test(at) || Number.isNaN(Date.parse(at))) return null
  const name = event as UsageEvent['event']
  // Walks the schema, not the input, so unlisted properties are never copied. A bad value costs
  // only its own property, and the event survives.
  const kept = Object.entries<PropType>(usageEventSchemas[name]).flatMap(([key, type]) => {
    const value = validateUsageProp(type, isRecord(props) ? props[key] : undefined)
    return value === undefined ? [] : [[key, value]]
  })
  return { event: name, at, props: Object.fromEntries(kept) }
}

function validateUsageProp(type: PropType, value: unknown): string | number | boolean | undefined {
  if (type === 'bool') return typeof value === 'boolean' ? value : undefined
  // The test for 'ms' must come first, since the in operator throws on a string.
  if (type !== 'ms' && !('max' in type)) return type.find(allowed => allowed === value)
  // Written as a negated range so that NaN fails too. The check precedes rounding: 600000.2 ms is
  // dropped, not rounded down to the limit.
  if (typeof value !== 'number' || !(value >= 0 && value <= (type === 'ms' ? MAX_MS : type.max)))
    return undefined
  // For example, 0.5 ms becomes 1 and 12.34567 seconds become 12.346.
  return type === 'ms' ? Math.round(value) : Math.round(value * 1000) / 1000
}

interface DictationOutcome {
  outcome: string
  text?: string | null
  words?: number
  speechSec?: number
  llmUsed?: boolean
  latencyMs?: number | null
  stages?: object
  attempts?: number
  asyncFallback?: boolean
}

export function dictationUsageEvent(
  record: DictationOutcome,
  { category, at, reason }: { category: string; at: Date; reason?: 'offline' },
): UsageEvent | null {
  const { outcome } = record
  // The stage timings are lifted to the top level, where the schema looks for them. The text comes
  // along here, but no schema names it, so the validator leaves it out.
  const props = {
    ...record,
    ...record.stages,
    appCategory: appCategories.includes(category) ? category : 'other',
  }
  // A given reason takes precedence over the outcome.
  if (reason || outcome === 'failed' || outcome === 'empty')
    return usageEvent('dictation_failed', at, { ...props, reason: reason ?? outcome })
  // Other outcomes, such as "cancelled", produce no event.
  if (!['inserted', 'savedToNotes', 'notInserted'].includes(outcome)) return null
  return usageEvent('dictation_completed', at, {
    ...props,
    language: usageLanguageOf(record.text ?? ''),
    outcome: outcome === 'inserted' ? 'inserted' : 'fallback',
  })
}

/**
 * A source outside the schema's list is left out, yet the event still counts.
 */
export function noteCreatedEvent(source: string, at: Date): UsageEvent | null {
  return usageEvent('note_created', at, { source })
}

export function suggestionEvent(accepted: boolean, kind: string, at: Date): UsageEvent | null {
  return usageEvent(accepted ? 'suggestion_accepted' : 'suggestion_dismissed', at, { kind })
}

function usageLanguageOf(text = ''): 'mixed' | 'ja' | 'en' | 'other' {
  // Two Latin letters in a row are needed, so a lone letter does not turn a text into "mixed" or
  // "en".
  const hasLatin = /[A-Za-z]{2}/.test(text)
  if (UNSPACED.test(text)) return hasLatin ? 'mixed' : 'ja'
  return hasLatin ? 'en' : 'other'
}

/**
 * The date must be valid: toISOString throws on an invalid one instead of giving null.
 */
function usageEvent(event: UsageEvent['event'], at: Date, props: object): UsageEvent | null {
  return validateUsageEvent({ event, at: at.toISOString(), props })
}
