/*
 * Lists the meetings of a contact, each with its date, length and a line from its summary, and
 * lets the user say which ones a person attended. The list is the timeline from the insights; in
 * editing mode a second list offers the known meetings with checkboxes. Ticking one writes to the
 * vault, and the tick follows once the timeline has changed. Both lists are virtual, so the work
 * depends on what is on screen.
 */
import { useId, useMemo, useState } from 'react'
import { formatElapsed } from '../../../common/clock.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { withNamedOwners } from '../../../common/summary/summary-owners.ts'
import { useBridgeQuery } from '../../bridge/query.ts'
import { Button } from '../../kit/Button.tsx'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { MemorySection, MutedNote } from '../../memory/display/Sections.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { openMeeting } from '../../store/navigation.ts'
import { useSummaries } from '../../store/summaries.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatRelativeDay } from '../../texts/relative-day.ts'
import { shownTitle } from '../../texts/shown-title.ts'
import { saveVaultEdit } from '../change-vault.ts'
import type { ContactInsights } from '../model/insights.ts'
import { orderMeetings, withoutExcludedMeetings } from '../model/vault-reading.ts'
import styles from './PersonPage.module.css'
import { SUMMARY_PENDING, summaryExcerpt } from './summary-excerpt.ts'

interface MeetingsProps {
  store: VaultStore
  insights: ContactInsights
}

/**
 * Editing is offered for people alone. While it is on, the note for an empty timeline is held
 * back, since the checkboxes then fill the section.
 */
export function PersonMeetingsSection(data: MeetingsProps) {
  const t = useTranslate()
  const [editing, setEditing] = useState(false)
  const { timeline, entity } = data.insights
  return (
    <MemorySection
      title={t('person.timelineTitle')}
      help={entity.kind === 'person' && entity.id !== SELF_ID && t('person.derivedStatsHelp')}
      empty={timeline.length === 0 && !editing && t('person.timelineEmpty', { name: entity.name })}
      action={
        entity.kind === 'person' && (
          <Button variant="secondary" size="sm" aria-expanded={editing} onClick={() => setEditing(!editing)}>
            {t(editing ? 'person.doneEditing' : 'person.editMeetings')}
          </Button>
        )
      }
    >
      {editing && <MeetingLinks {...data} />}
      {timeline.length > 0 && (
        <div className={styles.longList}>
          <VirtualList items={timeline} itemKey={({ meeting }) => meeting.id} height={52} overscan={2}>
            {({ meeting }) => <MeetingRow meeting={meeting} />}
          </VirtualList>
        </div>
      )}
    </MemorySection>
  )
}

/**
 * Each change of a checkbox is saved at once as its own edit; there is no common save step.
 */
function MeetingLinks({ store, insights: { entity, timeline } }: MeetingsProps) {
  const t = useTranslate()
  const meetings = useMeetingStore(state => state.meetings)
  const { lang } = useLanguage()
  // Memoised because it goes through all the meetings. It stands above the early return, as hooks
  // must run on every render.
  const offered = useMemo(() => orderMeetings(withoutExcludedMeetings(store, meetings)), [store, meetings])
  // The ticks come from the timeline and not from state kept here, so a failed save leaves the box
  // as it was.
  const linked = new Set(timeline.map(({ meeting }) => meeting.id))
  if (offered.length === 0) return <MutedNote>{t('person.noMeetingsAvailable')}</MutedNote>
  return (
    <div className={styles.meetingLinks}>
      <VirtualList items={offered} itemKey={({ id }) => id} height={28}>
        {meeting => (
          <label className={layout.checkRow}>
            <input
              type="checkbox"
              checked={linked.has(meeting.id)}
              onChange={({ target }) =>
                saveVaultEdit([
                  {
                    op: 'setPersonMeetingAttendance',
                    person: entity.id,
                    meetingId: meeting.id,
                    attending: target.checked,
                  },
                ])
              }
            />
            <span dir="auto" className={layout.oneLine}>
              {shownTitle(meeting.title)}
            </span>
            <span className={layout.date}>{formatRelativeDay(meeting.date, lang, t)}</span>
          </label>
        )}
      </VirtualList>
    </div>
  )
}

/** Reads its own summary, so that a person with a thousand meetings costs only the visible ones. */
function MeetingRow({ meeting }: { meeting: MeetingIndexEntry }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // The button's label is the same in every row, so this id makes the title and date its
  // description, which tells the rows apart.
  const id = useId()
  const isWriting = useSummaries(summaries => summaries[meeting.id]?.writing)
  // The key holds the whole meeting entry and the writing flag, so a changed entry or the end of
  // writing leads to a fresh read instead of the old excerpt.
  const { data: excerpt, isPending } = useBridgeQuery(
    ['files', 'summaryExcerpt', meeting, isWriting],
    async ({ files }) => {
      const result = await files.getMeetingText(meeting.id)
      // A failure is passed on unchanged, for the query to handle.
      if (!result.success) return result
      // A successful read may bring no data; summary then becomes null and metadata undefined.
      const { summary = null, metadata } = result.data ?? {}
      // Owners are filled in from the speakers before the excerpt is taken, not after.
      return { success: true, data: summaryExcerpt(withNamedOwners(summary, metadata?.speakers)) }
    },
  )
  // The excerpt line stays blank while the read is pending. A missing excerpt reads as
  // unavailable, and so does SUMMARY_PENDING unless a summary is being written right now.
  return (
    <button
      type="button"
      className={`${layout.opener} ${styles.meeting}`}
      aria-label={t('person.openMeeting')}
      aria-describedby={id}
      onClick={() => openMeeting(meeting.id)}
    >
      <span id={id} className={layout.row}>
        <span dir="auto" className={classNames(layout.oneLine, layout.strong)}>
          {shownTitle(meeting.title)}
        </span>
        <span className={layout.date}>
          {formatRelativeDay(meeting.date, lang, t)} · {formatElapsed(meeting.duration_seconds)}
        </span>
      </span>
      <span className={classNames(layout.oneLine, styles.excerpt)}>
        {!isPending &&
          (excerpt !== SUMMARY_PENDING
            ? (excerpt ?? t('person.summaryUnavailable'))
            : t(isWriting ? 'review.generatingSummary' : 'person.summaryUnavailable'))}
      </span>
    </button>
  )
}
