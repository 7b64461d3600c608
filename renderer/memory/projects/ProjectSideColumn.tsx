/*
 * Draws the column beside a project: its people, organisations, recent changes and meetings. It
 * only reads the detail it is given; clicks go to the meeting store to open a person or a meeting,
 * and each change carries the token that its undo button needs.
 */
import type { ProjectDetail } from '../../../common/memory/views.ts'
import layout from '../../kit/layout.module.css'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { shownTitle } from '../../texts/shown-title.ts'
import { TextLink, UndoButton, useShortDate } from '../display/Links.tsx'
import { MemorySection } from '../display/Sections.tsx'
import { changeText } from '../hub/hub-texts.ts'

export function ProjectSideColumn({
  project: { people, orgs, recentChanges, meetings },
}: {
  project: ProjectDetail
}) {
  const t = useTranslate()
  const shortDate = useShortDate()
  // Only actions are taken from the store, and without subscribing, so changes in it don't render
  // this column again.
  const { openPerson, openMeetingReview } = useMeetingStore.getState()
  // Shared by the sections that stay visible when empty. Organisations have no such note: their
  // section is left out altogether.
  const nothing = t('memory.projects.nothing')
  // People who are not active stay in the list, dimmed. A missing role or organisation is filtered
  // out before joining, so no stray dot is left. Meetings are sorted newest first on a copy, by
  // comparing dates as text, which needs a format that sorts that way.
  return (
    <div className={layout.sheet}>
      <MemorySection title={t('memory.projects.people')} empty={people.length === 0 && nothing}>
        {people.map(({ entityId, name, role, orgName, active }) => (
          <div key={entityId} className={active ? undefined : layout.dimmed}>
            <TextLink onClick={() => openPerson(entityId)}>{name}</TextLink>
            <p className={layout.meta}>{[role, orgName].filter(Boolean).join(' · ')}</p>
          </div>
        ))}
      </MemorySection>
      {orgs.length > 0 && (
        <MemorySection title={t('memory.projects.orgs')}>
          {orgs.map(({ entityId, name }) => (
            <p key={entityId}>{name}</p>
          ))}
        </MemorySection>
      )}
      <MemorySection title={t('memory.projects.changes')} empty={recentChanges.length === 0 && nothing}>
        {recentChanges.map(change => (
          <div key={change.id} className={layout.row}>
            <div className={layout.grow}>
              {changeText(change, t)}
              <p className={layout.meta}>{shortDate(change.at)}</p>
            </div>
            <UndoButton undoToken={change.undoToken} />
          </div>
        ))}
      </MemorySection>
      <MemorySection title={t('memory.projects.meetingsTitle')} empty={meetings.length === 0 && nothing}>
        {meetings
          .toSorted((a, b) => b.date.localeCompare(a.date))
          .map(meeting => (
            <TextLink
              key={meeting.meetingId}
              dir={undefined}
              className={layout.row}
              onClick={() => openMeetingReview(meeting.meetingId)}
            >
              {shownTitle(meeting.title)}
              <span className={layout.date}>{shortDate(meeting.date)}</span>
            </TextLink>
          ))}
      </MemorySection>
    </div>
  )
}
