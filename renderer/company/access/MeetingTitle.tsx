/*
 * Renders a meeting's title, category chip and visibility badge as a fragment, so the parent's
 * layout decides how the three sit together.
 */
import type { CompanyMeetingSummary } from '../../../common/company/meetings.ts'
import { shownTitle } from '../../texts/shown-title.ts'
import { CompanyCategoryChip, VisibilityBadge } from './Badges.tsx'

export function MeetingTitle({ meeting }: { meeting: CompanyMeetingSummary }) {
  return (
    <>
      <span dir="auto">{shownTitle(meeting.title)}</span>
      <CompanyCategoryChip category={meeting.category} />
      <VisibilityBadge visibility={meeting.visibility} />
    </>
  )
}
