/*
 * Shows one customer account: its profile, deal, relations and meetings, with a chat and the
 * contacts at the side. The id comes from the open subject, one query fetches everything, and the
 * parts below only lay out that answer. Following a contact or a meeting goes through the company
 * store, which remembers the way back.
 */
import { Building2 } from 'lucide-react'
import type { CompanyAccountDetail } from '../../../common/company/directory.ts'
import { Button } from '../../kit/Button.tsx'
import { Card } from '../../kit/Card.tsx'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { localeOf } from '../../texts/date-format.ts'
import { ScopedChat } from '../chat/ScopedChat.tsx'
import { useCompanyStore } from '../company-store.ts'
import { Facts, Note, Section } from '../controls/Blocks.tsx'
import { LabelledField } from '../controls/Fields.tsx'
import { AccountStatusChip, BothNames } from '../controls/Marks.tsx'
import { useCompanyQuery } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'
import {
  HiddenNote,
  MeetingRefList,
  ownerLink,
  ProfileCard,
  SubjectContactRow,
  SubjectLoadState,
  SubjectPage,
  useSubjectId,
} from './SubjectPage.tsx'
import { SubjectRelationGraph } from './SubjectRelationGraph.tsx'

/**
 * Names and descriptions come in Japanese and English, and `pick` chooses by the interface
 * language. Fields without a value vanish, because LabelledField draws nothing for empty content.
 */
export function CompanyAccountPage() {
  const { t, lang, pick, meetings } = useCompanyTexts()
  const id = useSubjectId('account')
  // The id is part of the key, so moving from one account to another never shows the first one's
  // data under the second.
  const { data, error } = useCompanyQuery(['directoryAccount', id], company => company.directoryAccount(id))
  // Covers both loading and failure; the title is a general one, as the name isn't known yet. Once
  // there is data, a failed reload leaves the page standing.
  if (!data) return <SubjectLoadState title={t('company.contacts.tabs.contacts')} error={error} />

  // The two counts treat zero differently below: an employee number of 0 hides its field, while
  // contactCount is made a string so that 0 is shown.
  const { account, deal, contacts } = data
  return (
    <SubjectPage
      title={
        <>
          <Building2 size={22} strokeWidth={1.5} aria-hidden />
          <BothNames of={account} />
        </>
      }
      chips={
        <>
          <AccountStatusChip status={account.status} />
          {dotted(pick(account.industryJa, account.industryEn), pick(account.hqCityJa, account.hqCityEn))}
        </>
      }
      side={
        <>
          <ScopedChat scope={{ kind: 'account', id }} name={pick(account.nameJa, account.nameEn)} />
          <Section title={t('company.account.contactsTitle')}>
            {contacts.length === 0 && <Note>{t('company.dir.none')}</Note>}
            {contacts.map(contact => (
              <SubjectContactRow
                key={contact.id}
                contact={contact}
                extra={meetings(contact.readableMeetings)}
              />
            ))}
          </Section>
        </>
      }
    >
      <ProfileCard about={pick(account.summaryJa, account.summaryEn)}>
        <LabelledField label={t('company.account.owner')}>{ownerLink(account)}</LabelledField>
        <LabelledField label={t('company.account.employees')}>
          {account.employees > 0 && account.employees.toLocaleString(localeOf(lang))}
        </LabelledField>
        <LabelledField label={t('company.account.domain')}>{account.domain}</LabelledField>
        <LabelledField label={t('company.account.customerSince')}>{account.customerSince}</LabelledField>
        <LabelledField label={t('company.account.kana')}>{account.kana}</LabelledField>
        <LabelledField label={t('company.account.contacts')}>{String(account.contactCount)}</LabelledField>
      </ProfileCard>
      <Section title={t('company.account.deal')}>
        {deal ? <DealCard deal={deal} /> : <Note>{t('company.account.noDeal')}</Note>}
      </Section>
      <SubjectRelationGraph graph={data.graph} subjectId={id} />
      <Section title={t('company.account.timeline', { n: data.readableMeetings })}>
        <MeetingRefList meetings={data.timeline} hidden={data.hiddenMeetings} />
      </Section>
    </SubjectPage>
  )
}

/**
 * Shows what is known of the deal. A redacted one keeps its stage, confidence, owner and date, but
 * a note takes the place of the summary, next step and risks. The button for the last meeting
 * appears only when that meeting is among the deal's meeting_ids. It opens without a line or
 * summary, and since the subject stays set in the store, closing the meeting returns to this
 * account.
 */
function DealCard({ deal }: { deal: NonNullable<CompanyAccountDetail['deal']> }) {
  const { t, lastMeeting } = useCompanyTexts()
  // Confidence is compared with null because 0 is a real value and must be shown. An empty owner
  // or date is dropped by `dotted`: confidence 40, no owner and a date give two facts with one dot
  // between them.
  const { stage, confidence, owner_name, last_meeting_id } = deal
  return (
    <Card className={layout.stack} style={{ gap: 8 }}>
      <p className={layout.wrap}>
        {stage && <Tag tone="accent">{t(`company.admin.stages.${stage}`)}</Tag>}
        <Facts>
          {dotted(
            confidence !== null && t('company.admin.confidence', { n: confidence }),
            owner_name && t('company.admin.owner', { name: owner_name }),
            lastMeeting(deal.last_meeting_at),
          )}
        </Facts>
      </p>
      {deal.redacted ? (
        <HiddenNote>{t('company.admin.redacted')}</HiddenNote>
      ) : (
        <>
          {deal.summary && <p>{deal.summary}</p>}
          {deal.next_step && <Note>{t('company.admin.next', { text: deal.next_step })}</Note>}
          {deal.risks.length > 0 && (
            <ul className={`${layout.lines} ${layout.warning}`}>
              {deal.risks.map((risk, index) => (
                <li key={index}>{risk}</li>
              ))}
            </ul>
          )}
        </>
      )}
      {deal.meeting_ids.includes(last_meeting_id) && (
        <div>
          <Button
            variant="secondary"
            size="sm"
            onClick={() => useCompanyStore.getState().openMeeting(last_meeting_id)}
          >
            {t('company.admin.openMeeting')}
          </Button>
        </div>
      )}
    </Card>
  )
}
