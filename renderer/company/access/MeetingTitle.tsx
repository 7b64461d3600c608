import type { CompanyMeetingSummary } from '../../../common/company/meetings.ts'
import { useTranslate } from '../../texts/language.tsx'
import { CompanyCategoryChip, VisibilityBadge } from './Badges.tsx'

export function MeetingTitle({ meeting }: { meeting: CompanyMeetingSummary }) {
  const t = useTranslate()
  return (
    <>
      <span dir="auto">{meeting.title || t('company.meetings.untitled')}</span>
      <CompanyCategoryChip category={meeting.category} />
      <VisibilityBadge visibility={meeting.visibility} />
    </>
  )
}
