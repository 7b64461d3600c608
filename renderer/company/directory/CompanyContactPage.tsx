/*
 * Shows one contact as a detail page. The open subject in the company store gives the id, a single
 * query by that id brings the contact with its colleagues, graph and meetings, and SubjectPage
 * lays them out in a main and a side column. Until there is data, the load state takes the place
 * of the page. Texts held in two languages go through pick, while BothNames and SubjectLink are
 * given both versions.
 */
import { Tag } from '../../kit/Chip.tsx'
import { ScopedChat } from '../chat/ScopedChat.tsx'
import { Section } from '../controls/Blocks.tsx'
import { LabelledField } from '../controls/Fields.tsx'
import { formatDate } from '../controls/formatters.ts'
import { BothNames, InitialsAvatar, RoleChips, StrengthBars, SubjectLink } from '../controls/Marks.tsx'
import { useCompanyQuery } from '../controls/requests.ts'
import { useCompanyTexts } from '../controls/texts.ts'
import {
  MeetingRefList,
  ownerLink,
  ProfileCard,
  SubjectContactRow,
  SubjectLoadState,
  SubjectPage,
  useSubjectId,
} from './SubjectPage.tsx'
import { SubjectRelationGraph } from './SubjectRelationGraph.tsx'

export function CompanyContactPage() {
  const { t, lang, pick } = useCompanyTexts()
  const id = useSubjectId('contact')
  const { data, error } = useCompanyQuery(['contact', id], company => company.contact(id))
  // The hooks stand above this return because React needs the same hooks in the same order on each
  // render. An error counts only without data: once there is data, the page is shown whatever
  // error holds.
  if (!data) return <SubjectLoadState title={t('company.contacts.tabs.contacts')} error={error} />

  const { contact, reportsTo, colleagues } = data
  const name = pick(contact.nameJa, contact.nameEn)
  const title = pick(contact.titleJa, contact.titleEn)
  // Built once and shown twice, as a chip and as the company field. The account comes as flat
  // fields of the contact, so the object for SubjectLink is put together here. Without an
  // accountId no link is made, and the falsy value is passed on in its place.
  const account = contact.accountId && (
    <SubjectLink
      kind="account"
      to={{ id: contact.accountId, nameJa: contact.accountNameJa, nameEn: contact.accountNameEn }}
    />
  )
  // With no colleagues their section is left out, heading included. The meeting counts come with
  // the data, not from the length of the list: with readableMeetings 12 and hiddenMeetings 3, the
  // heading gets 12 and the list gets 3 for its note, however many rows data.meetings has.
  return (
    <SubjectPage
      title={
        <>
          <InitialsAvatar name={name} size={34} />
          <BothNames of={contact} />
        </>
      }
      chips={
        <>
          {title && <Tag>{title}</Tag>}
          {account}
          <RoleChips roles={contact.roles} withUser />
          {contact.status === 'left' && <Tag tone="warn">{t('company.contact.left')}</Tag>}
        </>
      }
      side={
        <>
          <ScopedChat scope={{ kind: 'contact', id }} name={name} />
          {colleagues.length > 0 && (
            <Section title={t('company.contact.colleagues')}>
              {colleagues.map(colleague => (
                <SubjectContactRow key={colleague.id} contact={colleague} />
              ))}
            </Section>
          )}
        </>
      }
    >
      <ProfileCard about={pick(contact.notesJa, contact.notesEn)}>
        <LabelledField label={t('company.contact.company')}>{account}</LabelledField>
        <LabelledField label={t('company.contact.department')}>
          {pick(contact.departmentJa, contact.departmentEn)}
        </LabelledField>
        <LabelledField label={t('company.contact.kana')}>{contact.kana}</LabelledField>
        <LabelledField label={t('company.contact.owner')}>{ownerLink(contact)}</LabelledField>
        <LabelledField label={t('company.contact.strength')}>
          {contact.strength && <StrengthBars strength={contact.strength} />}
        </LabelledField>
        <LabelledField label={t('company.contact.firstMet')}>
          {formatDate(contact.firstMet, lang)}
        </LabelledField>
        <LabelledField label={t('company.contact.lastMet')}>
          {formatDate(contact.lastMet, lang)}
        </LabelledField>
        <LabelledField label={t('company.contact.email')}>{contact.email}</LabelledField>
        <LabelledField label={t('company.contact.phone')}>{contact.phone}</LabelledField>
        <LabelledField label={t('company.contact.reportsTo')}>
          {reportsTo && <SubjectLink kind="contact" to={reportsTo} />}
        </LabelledField>
      </ProfileCard>
      <SubjectRelationGraph graph={data.graph} subjectId={id} />
      <Section title={t('company.contact.meetings', { n: data.readableMeetings })}>
        <MeetingRefList meetings={data.meetings} hidden={data.hiddenMeetings} />
      </Section>
    </SubjectPage>
  )
}
