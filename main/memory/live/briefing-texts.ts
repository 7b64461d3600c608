/** The briefing's sentences, in the interface's two languages. Months arrive as labels, empty when unknown. */

import type { MemoryLanguage, RelationType } from '../../../common/memory/records.ts'
import { capitalised } from '../../../common/values.ts'

/**
 * Month labels; either may be empty.
 */
interface Period {
  from: string
  to: string
}

/**
 * Also sets the shape that the Japanese texts have to match.
 */
const en = {
  /** Where the name of the relation doesn't say what the other is to the user. */
  relations: {
    reports_to: 'manager',
    introduced_by: 'introduced you',
    knows: 'acquaintance',
    works_at: 'works with you',
  } as Partial<Record<RelationType, string>>,
  directReport: 'direct report',
  // A date such as "2026-03" is parsed as midnight UTC. In a time zone west of that it would show
  // as February.
  month: (date: Date) =>
    date.toLocaleDateString('en-US', { month: 'short', year: 'numeric', timeZone: 'UTC' }),
  // An empty `since` drops the whole bracket. In full it reads "Engineer at Acme (since Mar
  // 2026)".
  employment: (org: string, role: string | null, since: string) =>
    `${role ? `${role} at ` : ''}${org}${since && ` (since ${since})`}`,
  pending: (employment: string) => `Newer meeting: ${employment}, waiting for your review`,
  beforePending: ' · ',
  // With every part given: "Former manager on Apollo (Mar 2025 to Jan 2026)".
  relation: (phrase: string, ended: boolean, context: string, { from, to }: Period) =>
    `${ended ? `Former ${phrase}` : capitalised(phrase)}${context && ` on ${context}`}${(from || to) && ` (${from}${to && ` to ${to}`})`}`,
  until: (phrase: string, month: string) => `${capitalised(phrase)} until ${month}`,
  since: (phrase: string, month: string) => `${capitalised(phrase)} since ${month}`,
  now: (phrase: string) => `${phrase} now`,
  at: (org: string) => `At ${org}`,
  bothOn: (projects: string[]) => `Both on ${projects.join(', ')}`,
  sharedMeetings: (count: number) => `${count} shared meetings`,
}

/**
 * The type demands every text with the same parameters. Only `relations` may be partial, in either
 * language.
 */
const ja: typeof en = {
  relations: { works_at: '仕事仲間' },
  directReport: '部下',
  // `getUTCMonth` counts from 0, hence the 1 added: March 2026 gives 2026年3月.
  month: date => `${date.getUTCFullYear()}年${date.getUTCMonth() + 1}月`,
  employment: (org, role, since) => `${org}${role ? `の${role}` : ''}${since && `（${since}から）`}`,
  pending: employment => `新しい会議では${employment}、確認待ち`,
  beforePending: '・',
  // The wave dash stays when `to` is empty, so a period still running reads 2025年3月〜.
  relation: (phrase, ended, context, { from, to }) =>
    `${ended ? '元' : ''}${phrase}${context && `（${context}）`}${(from || to) && `（${from}〜${to}）`}`,
  until: (phrase, month) => `${month}まで${phrase}`,
  since: (phrase, month) => `${month}から${phrase}`,
  now: phrase => `現在${phrase}`,
  at: org => org,
  bothOn: projects => `${projects.join('、')}で一緒`,
  sharedMeetings: count => `共通の会議${count}件`,
}

export const briefingTexts: Record<MemoryLanguage, typeof en> = { en, ja }

/** "Mar 2026". What is no date, or only a year, stays as it is. */
export function monthLabel(date: string | null | undefined, lang: MemoryLanguage): string {
  // The pattern asks for year and month, since a bare "2026" would parse as January. Anything
  // else, and an impossible month such as "2026-13", becomes an invalid date and is returned
  // unchanged, null as an empty string.
  const parsed = new Date(date && /^\d{4}-\d{2}/.test(date) ? date : Number.NaN)
  return Number.isNaN(parsed.getTime()) ? (date ?? '') : briefingTexts[lang].month(parsed)
}
