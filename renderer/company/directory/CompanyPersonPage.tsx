/*
 * Shows one employee: profile, activity, insights and meetings in the main column, with chat,
 * owned accounts and frequent collaborators beside them. The id comes from the open subject in the
 * store and feeds two queries for the same person, one without insights and one with them. The
 * first fills the whole page except the insights section, which alone takes the second. Activity
 * and CollaboratorList get their parts of the first answer as props and load nothing themselves.
 */
import type { Collaborator, CompanyPersonDetail } from '../../../common/company/directory.ts'
import { Card } from '../../kit/Card.tsx'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { formatShortDate } from '../../texts/short-date.ts'
import { ScopedChat } from '../chat/ScopedChat.tsx'
import { useCompanyStore } from '../company-store.ts'
import { Facts, ListRow, Note, Section, Stat } from '../controls/Blocks.tsx'
import { LabelledField } from '../controls/Fields.tsx'
import { oneDecimal } from '../controls/formatters.ts'
import { AccountStatusChip, BothNames, InitialsAvatar, SubjectLink, WeeklyBars } from '../controls/Marks.tsx'
import { useCompanyQuery } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'
import { PersonInsights } from './PersonInsights.tsx'
import { MeetingRefList, ProfileCard, SubjectLoadState, SubjectPage, useSubjectId } from './SubjectPage.tsx'

export function CompanyPersonPage() {
  const { t, lang, pick } = useCompanyTexts()
  const id = useSubjectId('person')
  // The two queries differ in the insights flag alone, so it has to be in the key as well as in
  // the request; without it both would have identical keys. The language is sent along too and is
  // part of the key for the same reason.
  const { data, error } = useCompanyQuery(['person', id, lang, false], company =>
    company.person(id, { lang, insights: false }),
  )
  // the insights take long, and the profile doesn't wait for them
  const withInsights = useCompanyQuery(['person', id, lang, true], company =>
    company.person(id, { lang, insights: true }),
  )
  // Only the first query decides whether the page can be shown. A failure of the second is left to
  // PersonInsights, so it costs that section and not the profile. Both hooks must run before this
  // return to keep their order between renders.
  if (!data) return <SubjectLoadState title={t('company.employees.title')} error={error} />

  const { person, manager, directReports, accountsOwned, collaborators } = data
  const name = pick(person.nameJa, person.nameEn)
  // The list has four fixed places, and a missing fact leaves a falsy entry instead of moving the
  // others up. That makes the index a stable React key: for somebody without a team or role,
  // places 1 and 2 stay blank and the last chip still has key 3. Filtering the list first would
  // break this.
  const chips = [
    pick(person.titleJa, person.titleEn),
    person.teamName,
    person.role && t(`company.roles.${person.role}`),
    !person.onTavrine && t('company.employees.directoryOnly'),
  ]
  // An empty array is truthy, so the length test on directReports gives the field false rather
  // than an empty list when nobody reports to this person. Owned accounts keep their heading even
  // when there are none, with a note below it.
  return (
    <SubjectPage
      title={
        <>
          <InitialsAvatar name={name} size={34} accent={person.onTavrine} />
          <BothNames of={person} />
        </>
      }
      chips={chips.map((chip, index) => chip && <Tag key={index}>{chip}</Tag>)}
      side={
        <>
          <ScopedChat scope={{ kind: 'person', id }} name={name} />
          <Section title={t('company.person.accounts')}>
            {accountsOwned.length === 0 && <Note>{t('company.dir.none')}</Note>}
            {accountsOwned.map(account => (
              <div key={account.id} className={layout.wrap}>
                <SubjectLink kind="account" to={account} />
                <AccountStatusChip status={account.status} />
              </div>
            ))}
          </Section>
          <CollaboratorList title={t('company.person.meetsColleagues')} list={collaborators.employees} />
          <CollaboratorList title={t('company.person.meetsCustomers')} list={collaborators.contacts} />
        </>
      }
    >
      <ProfileCard about={pick(person.bioJa, person.bioEn)}>
        <LabelledField label={t('company.person.manager')}>
          {manager && <SubjectLink kind="person" to={manager} />}
        </LabelledField>
        <LabelledField label={t('company.person.reports')}>
          {directReports.length > 0 &&
            directReports.map(report => <SubjectLink key={report.id} kind="person" to={report} />)}
        </LabelledField>
        <LabelledField label={t('company.person.location')}>
          {pick(person.locationJa, person.locationEn)}
        </LabelledField>
        <LabelledField label={t('company.person.started')}>
          {person.startDate && formatShortDate(person.startDate, lang)}
        </LabelledField>
        <LabelledField label={t('company.person.email')}>{person.email}</LabelledField>
        <LabelledField label={t('company.person.kana')}>{person.kana}</LabelledField>
      </ProfileCard>
      <Activity detail={data} />
      <Section title={t('company.person.insights')}>
        <PersonInsights query={withInsights} />
      </Section>
      <Section title={t('company.person.meetings', { n: data.readableMeetings })}>
        <MeetingRefList meetings={data.meetings} hidden={data.hiddenMeetings} />
      </Section>
    </SubjectPage>
  )
}

function Activity({ detail: { activity, lastActive } }: { detail: CompanyPersonDetail }) {
  const { t, lang, lastMeeting } = useCompanyTexts()
  // Adds up one figure over all the weeks in activity, so the period is set by the data and not
  // here. Weeks with 3, 0 and 5 meetings give 8. The initial 0 is needed, because reduce throws on
  // an empty array without one.
  const total = (figure: 'meetings' | 'hours') => activity.reduce((sum, week) => sum + week[figure], 0)
  // In the label, `week` is the date field of an entry, while in total above it is the entire
  // entry. Hours are added up first and formatted afterwards: 1.25 and 0.5 reach oneDecimal as
  // 1.75.
  return (
    <Section title={t('company.person.activity')}>
      <div className={layout.columns}>
        <Card className={layout.lines}>
          <Facts>{t('company.person.perWeek')}</Facts>
          <WeeklyBars
            weeks={activity}
            label={({ week, meetings }) => `${formatShortDate(week, lang)}: ${meetings}`}
          />
        </Card>
        <Card className={layout.lines}>
          <Stat label={t('company.person.meetings8')} value={total('meetings')} />
          <Stat label={t('company.person.hours8')} value={oneDecimal(total('hours'))} />
          <Facts>{lastMeeting(lastActive)}</Facts>
        </Card>
      </div>
    </Section>
  )
}

/**
 * Serves colleagues and customers alike, since each entry's own type decides which kind of page a
 * click opens and whether the avatar is accented. Entries keep the order they come in. Their
 * fields are in snake_case, unlike those of the person above, so an entry can't be handed to
 * BothNames here in the way a person is.
 */
function CollaboratorList({ title, list }: { title: string; list: Collaborator[] }) {
  const { t, lang, pick, meetings } = useCompanyTexts()
  return (
    <Section title={title}>
      {list.length === 0 && <Note>{t('company.dir.none')}</Note>}
      <div>
        {list.map(other => (
          <ListRow
            key={other.id}
            lead={
              <InitialsAvatar
                name={pick(other.name_ja, other.name_en)}
                size={28}
                accent={other.type === 'person'}
              />
            }
            title={pick(other.name_ja, other.name_en)}
            aside={<Facts>{dotted(meetings(other.meetings), formatShortDate(other.lastMet, lang))}</Facts>}
            onOpen={() => useCompanyStore.getState().openSubject(other.type, other.id)}
          >
            <Facts>
              {dotted(pick(other.title_ja, other.title_en), pick(other.company_ja, other.company_en))}
            </Facts>
          </ListRow>
        ))}
      </div>
    </Section>
  )
}
