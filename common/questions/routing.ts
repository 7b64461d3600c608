import {
  historyCuePatterns,
  matchesAny,
  meetingHistoryPatterns,
  oldDetailPatterns,
  pastCuePatterns,
  presentCuePatterns,
  presentMomentPatterns,
  recapPattern,
  researchCuePatterns,
} from './cue-patterns.ts'
import { parseTimePhrase } from './time-phrases.ts'

/** From what the chat already has; with some passages of earlier meetings; or worth a research task. */
type QuestionRoute = 'fast' | 'fast_with_history' | 'research'

export interface RoutingOptions {
  nowIso?: string
  knownNames?: readonly string[]
}

const OLD_AFTER_DAYS = 14

const normalized = (question: string) => question.normalize('NFKC').trim()
const timeOf = (question: string, { nowIso = new Date().toISOString() }: RoutingOptions) =>
  parseTimePhrase(question, nowIso)

export function routeQuestion(question: string, options: RoutingOptions = {}): QuestionRoute {
  const text = normalized(question)
  const time = timeOf(text, options)
  const old = (time.ageDays ?? 0) > OLD_AFTER_DAYS
  const history = time.lastTime || matchesAny(historyCuePatterns, text)
  if (matchesAny(researchCuePatterns, text)) {
    return matchesAny(presentCuePatterns, text) && !old && !history ? 'fast' : 'research'
  }
  if (old) return matchesAny(oldDetailPatterns, text) ? 'research' : 'fast_with_history'
  if (!history) return 'fast'
  return countKnownNames(text, options.knownNames ?? []) >= 2 ? 'research' : 'fast_with_history'
}

function countKnownNames(question: string, names: readonly string[]): number {
  const text = question.toLowerCase()
  const distinct = new Set(names.map(name => name.trim().toLowerCase()))
  return [...distinct].filter(name => name.length >= 3 && text.includes(name)).length
}

/** A question that routes to research only because it asks for a summary doesn't count. */
export function shouldSuggestResearch(question: string, options: RoutingOptions = {}): boolean {
  const text = normalized(question)
  return [text, text.replace(recapPattern, ' ')].every(form => routeQuestion(form, options) === 'research')
}

export function needsMeetingHistory(question: string, options: RoutingOptions = {}): boolean {
  const text = normalized(question)
  if (matchesAny(meetingHistoryPatterns, text) || shouldSuggestResearch(text, options)) return true
  const time = timeOf(text, options)
  return time.lastTime || (time.ageDays ?? 0) >= 1
}

export function isPresentMomentQuestion(question: string): boolean {
  const text = normalized(question)
  return matchesAny(presentMomentPatterns, text) && !matchesAny(pastCuePatterns, text)
}
