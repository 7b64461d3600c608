/*
 * Holds the building blocks shared by the subject detail pages. A page asks useSubjectId for its
 * id, shows SubjectLoadState while its query has no data, and then fills SubjectPage with a
 * profile card, meetings and side content. The store is the link between them: it names the open
 * subject, and its actions lead back or on to a meeting.
 */
import { EyeOff } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ContactBrief } from '../../../common/company/directory.ts'
import type { SubjectKind } from '../../../common/company/ids.ts'
import type { CompanyMeetingSummary } from '../../../common/company/meetings.ts'
import { Card } from '../../kit/Card.tsx'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { MeetingTitle } from '../access/Badges.tsx'
import { useCompanyStore } from '../company-store.ts'
import { ErrorLine, Facts, ListRow, Note, PageHeader, Progress } from '../controls/Blocks.tsx'
import { formatDate, formatMinutesShort } from '../controls/formatters.ts'
import frame from '../controls/frame.module.css'
import { InitialsAvatar, RoleChips, SubjectLink } from '../controls/Marks.tsx'
import { dotted, useCompanyTexts } from '../controls/texts.ts'

/** The id of the open subject, or an empty one when it is of another kind. */
export function useSubjectId(kind: SubjectKind): string {
  // With contact c7 open, asking for 'contact' gives c7, while asking for 'person' doesn't, so a
  // page can't query with the id of another kind. The selector returns a plain string, which
  // compares equal between store changes as long as the id stays the same.
  return useCompanyStore(({ subject }) => (subject?.kind === kind ? subject.id : ''))
}

/** What the pages of a person, a contact and an account have in common. */
export function SubjectPage({
  title,
  chips,
  side,
  children,
}: Record<'title' | 'chips' | 'side' | 'children', ReactNode>) {
  return (
    <div className={frame.page}>
      <PageHeader title={title} subtitle={chips} onBack={useCompanyStore.getState().backFromSubject} />
      <div className={frame.withSide}>
        <div className={frame.sections}>{children}</div>
        <div className={frame.sections}>{side}</div>
      </div>
    </div>
  )
}

/**
 * Stands in for a page that has no data yet. The way back is offered here too, so a slow or failed
 * load doesn't hold the user on the page.
 */
export function SubjectLoadState({ title, error }: { title: string; error: string | undefined }) {
  const t = useTranslate()
  return (
    <div className={frame.page}>
      <PageHeader title={title} onBack={useCompanyStore.getState().backFromSubject} />
      {error ? <ErrorLine code={error} /> : <Progress>{t('common.loading')}</Progress>}
    </div>
  )
}

export function ProfileCard({ about, children }: { about: string; children: ReactNode }) {
  return (
    <Card className={layout.stack}>
      <div className={frame.fields}>{children}</div>
      {about && <Note>{about}</Note>}
    </Card>
  )
}

export function HiddenNote({ children }: { children: string }) {
  return (
    <span className={`${layout.row} ${layout.small}`}>
      <EyeOff size={13} aria-hidden style={{ flex: 'none' }} />
      {children}
    </span>
  )
}

/**
 * The hidden meetings come as a number only. Both notes can appear together: no meetings and
 * hidden 4 show that there are none to list and that 4 are hidden.
 */
export function MeetingRefList({ meetings, hidden }: { meetings: CompanyMeetingSummary[]; hidden: number }) {
  const { t, lang, counted } = useCompanyTexts()
  return (
    <div className={layout.lines}>
      {meetings.length === 0 && <Note>{t('company.dir.noMeetings')}</Note>}
      {meetings.map(meeting => (
        <ListRow
          key={meeting.id}
          title={<MeetingTitle meeting={meeting} />}
          onOpen={() => useCompanyStore.getState().openMeeting(meeting.id)}
        >
          <Facts>
            {dotted(
              t('company.meetings.owner', { name: meeting.ownerName }),
              formatDate(meeting.date, lang),
              formatMinutesShort(meeting.durationSeconds, lang),
            )}
          </Facts>
          <span className={`${layout.oneLine} ${layout.soft}`}>{meeting.summaryPreview}</span>
        </ListRow>
      ))}
      {hidden > 0 && (
        <HiddenNote>{counted(hidden, 'company.dir.hiddenOne', 'company.dir.hidden')}</HiddenNote>
      )}
    </div>
  )
}

/**
 * The row gets no onOpen of its own; the link in its title is what leads to the contact. Callers
 * can add a fact after the job title through extra.
 */
export function SubjectContactRow({ contact, extra }: { contact: ContactBrief; extra?: string }) {
  const { pick } = useCompanyTexts()
  return (
    <ListRow
      lead={<InitialsAvatar name={pick(contact.nameJa, contact.nameEn)} size={28} />}
      title={
        <>
          <SubjectLink kind="contact" to={contact} />
          <RoleChips roles={contact.roles} />
        </>
      }
    >
      <Facts>{dotted(pick(contact.titleJa, contact.titleEn), extra)}</Facts>
    </ListRow>
  )
}

/** The colleague who looks after a contact or an account; nothing without one. */
export function ownerLink({
  ownerPersonId,
  ownerNameJa,
  ownerNameEn,
}: Record<'ownerPersonId' | 'ownerNameJa' | 'ownerNameEn', string>): ReactNode {
  // One name in either language is enough for a link. The id isn't tested, so callers must supply
  // it whenever they supply a name.
  return (
    (ownerNameJa || ownerNameEn) && (
      <SubjectLink kind="person" to={{ id: ownerPersonId, nameJa: ownerNameJa, nameEn: ownerNameEn }} />
    )
  )
}
