import type { MemoryLanguage, RelationType } from './records.ts'

/** What the relations are called, in screens and in the texts that the memory writes. */
export const RELATION_NAMES = {
  en: {
    works_at: 'Works at',
    client_of: 'Client',
    partner_of: 'Business partner',
    investor_in: 'Investor',
    friend_of: 'Friend',
    colleague_of: 'Colleague',
    reports_to: 'Reports to',
    member_of: 'Member',
    owner_of: 'Owner',
    introduced_by: 'Introduced by',
    family_of: 'Family',
    knows: 'Knows',
    custom: 'Related',
  },
  ja: {
    works_at: '勤務先',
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
    custom: '関係',
  },
} satisfies Record<MemoryLanguage, Record<RelationType, string>>

/** What a newer version stored may have a type that this one doesn't know. */
export function relationName(type: string, lang: MemoryLanguage): string {
  const names: Partial<Record<string, string>> = RELATION_NAMES[lang]
  return names[type] ?? RELATION_NAMES[lang].custom
}
