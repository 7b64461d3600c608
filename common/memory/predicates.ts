import { localDay } from '../clock.ts'
import type { MemoryLanguage } from './records.ts'

const SINGLE_VALUED =
  /^(?:(?:role|title|employer|status|location|job_title|position)$|(?:deadline|price|fee|budget):)/
/** Of the facts that have one value, those that people have; the others are prices, deadlines and the like. */
const PERSONAL = /^(?:role|title|employer|location|job_title|position)$/
const PERSON_TARGETED = new Set([
  'reports_to',
  'friend_of',
  'colleague_of',
  'knows',
  'family_of',
  'introduced_by',
])

/** A person has at most one current relation of these types. */
export const SINGLE_CURRENT_RELATION_TYPES: ReadonlySet<string> = new Set(['works_at'])

const JOBS = ['role', 'job_title', 'position']
/** Under which a person's role is kept. */
export const ROLE_PREDICATES: readonly string[] = [...JOBS, 'title']

/** The predicate and the others by which a model may mean the same: one meeting's fee is the next one's price. */
export function likePredicates(predicate: string): readonly string[] {
  if (JOBS.includes(predicate)) return JOBS
  const [, thing] = /^(?:price|fee):(.+)$/.exec(predicate) ?? []
  return thing ? [`price:${thing}`, `fee:${thing}`] : [predicate]
}

/** A new value replaces the old one. */
export function isSingleValuedPredicate(predicate: string): boolean {
  return SINGLE_VALUED.test(predicate.toLowerCase())
}

export const isPersonalPredicate = (predicate: string) => PERSONAL.test(predicate)

export function isSingleValued(predicate: string, kind: string): boolean {
  return isSingleValuedPredicate(predicate) || kind === 'price' || kind === 'status'
}

export function relationTargetKind(type: string): 'person' | 'org' {
  return PERSON_TARGETED.has(type) ? 'person' : 'org'
}

/** The keys and states that models are asked for in English, whatever the language of the meeting. */
const JAPANESE_WORDS = new Map([
  ['active', '進行中'],
  ['on hold', '保留'],
  ['paused', '一時停止'],
  ['signed', '契約済み'],
  ['launched', '公開済み'],
  ['in maintenance', '保守中'],
  ['cancelled', '中止'],
  ['completed', '完了'],
  ['under negotiation', '交渉中'],
  ['role', '役職'],
  ['title', '役職'],
  ['job title', '役職'],
  ['position', '役職'],
  ['employer', '勤務先'],
  ['location', '所在地'],
  ['status', '状況'],
])

export function predicateLabel(predicate: string, lang: MemoryLanguage = 'en'): string {
  return wordIn(lang, predicate.replace(/[_:]+/g, ' ').trim())
}

export function wordIn(lang: MemoryLanguage, word: string): string {
  return (lang === 'ja' && JAPANESE_WORDS.get(word.toLowerCase())) || word
}

/** The confidence after two independent sources; never certainty. */
export function combineConfidence(a: number, b: number): number {
  const doubt = (confidence: number) => 1 - Math.min(1, Math.max(0, confidence))
  return Math.min(0.99, 1 - doubt(a) * doubt(b))
}

/** The day by which facts and relations are ordered in time. */
export function validityDate(validFrom: string | null | undefined, observedAt: string): string {
  return localDay(validFrom && /^\d{4}/.test(validFrom) ? validFrom : observedAt)
}
