/*
 * Turns a company notice into a title and the lines below it, in the user's language. The raw kind
 * is first reduced to a known one, which picks the title and decides which details are worth a
 * line.
 */
import { emergencyReasonTypes } from '../../../common/company/administration.ts'
import { categoryLabel, findCategory, type RestrictedCategory } from '../../../common/company/categories.ts'
import type { CompanyNotice } from '../../../common/company/identity.ts'
import type { UiLanguage } from '../../../common/text-lookup.ts'
import type { Translate } from '../../texts/language.tsx'
import { formatDateTime } from '../../texts/short-date.ts'

const noticeKinds = ['granted', 'opened', 'approval_needed', 'approved', 'denied'] as const

/**
 * 'emergency.approved' becomes 'approved'. A kind outside the list becomes 'other', so that it
 * still has a title text.
 */
export const noticeKind = ({ kind }: CompanyNotice) =>
  noticeKinds.find(known => kind === `emergency.${known}`) ?? 'other'

export function noticeText(
  notice: CompanyNotice,
  t: Translate,
  language: UiLanguage,
  categories: RestrictedCategory[],
): { title: string; lines: string[] } {
  const { detail } = notice
  const kind = noticeKind(notice)
  // An unknown reason type stays undefined, which drops the whole reason line, free text included.
  const reasonType = emergencyReasonTypes.find(type => type === detail.reason_type)
  // Entries stand in display order, and those whose condition fails are falsy and filtered out
  // below. CompanyNotices uses the line's text as its React key, so two lines of a notice must not
  // read the same.
  const lines = [
    reasonType &&
      t('company.notices.reason', {
        reason: [t(`company.reasons.${reasonType}`), detail.reason_text].filter(Boolean).join(': '),
      }),
    detail.category &&
      t('company.notices.category', {
        name: categoryLabel(findCategory(categories, detail.category), detail.category, language),
      }),
    detail.meeting_owner_name &&
      ['approval_needed', 'approved', 'denied'].includes(kind) &&
      t('company.notices.owner', { name: detail.meeting_owner_name }),
    detail.expires_at &&
      ['granted', 'approved'].includes(kind) &&
      t('company.notices.until', { time: formatDateTime(detail.expires_at, language) }),
    ['no_mail_path', 'test_address'].includes(notice.email_status) && t('company.notices.inAppOnly'),
  ]
  return {
    title: t(`company.notices.${kind}`, {
      who: detail.requester_name,
      date: formatDateTime(detail.meeting_date, language),
    }),
    lines: lines.flatMap(line => line || []),
  }
}
