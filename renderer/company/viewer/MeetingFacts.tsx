/*
 * Lists the facts under a meeting's title: date, length, owner, team, company, contacts and who
 * may see it. Most come from the meeting itself, while the team's name and a fallback company are
 * looked up in separately loaded lists. Those parts stay out until their list has arrived and
 * holds a match.
 */
import { Building2, Eye, User } from 'lucide-react'
import { withAltName } from '../../../common/company/deals.ts'
import type { CompanyMeeting } from '../../../common/company/meetings.ts'
import { Chip, Tag } from '../../kit/Chip.tsx'
import { CompanyCategoryChip, VisibilityBadge } from '../access/Badges.tsx'
import { useCompanyStore } from '../company-store.ts'
import { formatDate, formatMinutesShort } from '../controls/formatters.ts'
import { useDealAccounts, useTeams } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'

export function MeetingFacts({ meeting, isMine }: { meeting: CompanyMeeting; isMine: boolean }) {
  const { t, lang, pick } = useCompanyTexts()
  const { openSubject } = useCompanyStore.getState()
  const team = useTeams().data?.find(({ id }) => id === meeting.teamId)
  // Finds the deal account that lists this meeting. It is drawn only when the meeting names no
  // account itself, and then as a plain tag, since no subject is opened from it.
  const dealAccount = useDealAccounts().data?.find(({ meetingIds }) => meetingIds.includes(meeting.id))
  // Just the first account is shown; an empty list gives undefined and so no chip.
  const [account] = meeting.accounts
  // The member's own meeting says "you" in place of the owner's name.
  const owner = isMine ? t('company.meetings.you') : t('company.meetings.owner', { name: meeting.ownerName })
  return (
    <>
      <span>
        {dotted(formatDate(meeting.date, lang), formatMinutesShort(meeting.durationSeconds, lang), owner)}
      </span>
      {team && <Tag>{t('company.review.team', { name: team.name })}</Tag>}
      {account && (
        <Chip icon={Building2} onClick={() => openSubject('account', account.id)}>
          {t('company.review.account', { name: pick(account.name_ja, account.name_en) })}
        </Chip>
      )}
      {meeting.contacts.map(contact => (
        <Chip
          key={contact.id}
          icon={User}
          title={pick(contact.title_ja, contact.title_en)}
          onClick={() => openSubject('contact', contact.id)}
        >
          {pick(contact.name_ja, contact.name_en)}
        </Chip>
      ))}
      {!account && dealAccount && (
        <Tag>{t('company.review.account', { name: withAltName(dealAccount.name, dealAccount.alt) })}</Tag>
      )}
      <VisibilityBadge visibility={meeting.visibility} />
      <CompanyCategoryChip category={meeting.category} />
      <Tag icon={Eye}>{t('company.viewer.readOnly')}</Tag>
    </>
  )
}
