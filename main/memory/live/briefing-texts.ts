/** The briefing's sentences, in the interface's two languages. Months arrive as labels, empty when unknown. */

import type { MemoryLanguage, RelationType } from '../../../common/memory/records.ts'
import { capitalised } from '../../../common/values.ts'

interface Period {
  from: string
  to: string
}

const en = {
  relations: {
    client_of: 'client',
    partner_of: 'business partner',
    investor_in: 'investor',
    friend_of: 'friend',
    colleague_of: 'colleague',
    reports_to: 'manager',
    member_of: 'member',
    owner_of: 'owner',
    introduced_by: 'introduced you',
    family_of: 'family',
    knows: 'acquaintance',
    works_at: 'works with you',
    custom: 'related',
  } satisfies Record<RelationType, string>,
  month: (date: Date) =>
    date.toLocaleDateString('en-US', { month: 'short', year: 'numeric', timeZone: 'UTC' }),
  employment: (org: string, role: string | null, since: string) =>
    `${role ? `${role} at ` : ''}${org}${since && ` (since ${since})`}`,
  pending: (employment: string) => `Newer meeting: ${employment}, waiting for your review`,
  beforePending: ' · ',
  relation: (phrase: string, ended: boolean, context: string, { from, to }: Period) =>
    `${ended ? `Former ${phrase}` : capitalised(phrase)}${context && ` on ${context}`}${(from || to) && ` (${from}${to && ` to ${to}`})`}`,
  until: (phrase: string, month: string) => `${capitalised(phrase)} until ${month}`,
  since: (phrase: string, month: string) => `${capitalised(phrase)} since ${month}`,
  now: (phrase: string) => `${phrase} now`,
  at: (org: string) => `At ${org}`,
  bothOn: (projects: string[]) => `Both on ${projects.join(', ')}`,
  sharedMeetings: (count: number) => `${count} shared meetings`,
}

const ja: typeof en = {
  relations: {
    client_of: '顧客',
    partner_of: 'ビジネスパートナー',
    investor_in: '投資家',
    friend_of: '友人',
    colleague_of: '同僚',
    reports_to: '上司',
    member_of: 'メンバー',
    owner_of: 'オーナー',
    introduced_by: '紹介者',
    family_of: '家族',
    knows: '知人',
    works_at: '仕事仲間',
    custom: '関係',
  },
  month: date => `${date.getUTCFullYear()}年${date.getUTCMonth() + 1}月`,
  employment: (org, role, since) => `${org}${role ? `の${role}` : ''}${since && `（${since}から）`}`,
  pending: employment => `新しい会議では${employment}、確認待ち`,
  beforePending: '・',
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
  const parsed = new Date(date && /^\d{4}-\d{2}/.test(date) ? date : Number.NaN)
  return Number.isNaN(parsed.getTime()) ? (date ?? '') : briefingTexts[lang].month(parsed)
}
