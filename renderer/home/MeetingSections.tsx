/*
 * Shows the meetings of the home page, either as search results or split into today and earlier.
 * Both forms work on the list they are given, memoize what they derive from it and leave the rows
 * to a shared component. The origin filter touches the earlier meetings alone, so today's are
 * shown whatever is chosen.
 */
import { useLayoutEffect, useMemo, useRef } from 'react'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { useAccountId } from '../bridge/account.ts'
import layout from '../kit/layout.module.css'
import { useStoredChoice } from '../kit/page-storage.ts'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { BulkMinutesExport } from '../minutes/BulkMinutesExport.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { formatTimeOfDay } from '../texts/meeting-dates.ts'
import { formatShortDate } from '../texts/short-date.ts'
import { useKeptPlace } from './kept-place.ts'
import { MeetingRows } from './MeetingRows.tsx'
import styles from './MeetingSections.module.css'
import { filterByOrigin, type OriginFilter, searchMeetings, splitTodayAndEarlier } from './meeting-filters.ts'
import type { PersonIdForName } from './people.ts'
import { useSearchReport } from './search-report.ts'

interface MeetingSectionsProps {
  /** Newest first, and so they stay. */
  meetings: MeetingIndexEntry[]
  personIdForName: PersonIdForName | null
  onDelete: (meeting: MeetingIndexEntry) => void
}

/**
 * What remains in rows, the person lookup and the delete handler, goes through to the rows
 * untouched.
 */
export function SearchResults({ meetings, query, ...rows }: MeetingSectionsProps & { query: string }) {
  const t = useTranslate()
  const found = useMemo(() => searchMeetings(meetings, query), [meetings, query])
  useSearchReport(query, found.length)
  const section = useRef<HTMLElement>(null)
  // other words, other results: they are read from the first one
  useLayoutEffect(() => void section.current?.closest('main')?.scrollTo(0, 0), [query])
  return (
    <section ref={section} className={styles.section}>
      <h2 className={`${layout.label} ${styles.heading}`}>{t('home.results')}</h2>
      {found.length > 0 ? (
        <MeetingRows label={t('home.results')} meetings={found} formatDate={formatShortDate} {...rows} />
      ) : (
        <p className={styles.none}>{t('sidebar.noMatch')}</p>
      )}
    </section>
  )
}

export function AllMeetings(props: MeetingSectionsProps & { now: Date }) {
  const t = useTranslate()
  // An empty list means "no meetings" just when it was loaded for the current account. Until then
  // nothing is shown, rather than a wrong claim that the history is empty.
  const isListed = useMeetingStore(store => store.meetingsOf) === useAccountId()
  if (props.meetings.length === 0) return isListed && <p className={styles.none}>{t('home.emptyHistory')}</p>
  // A component of its own, so that its hooks, the kept place among them, start when there are
  // meetings to show.
  return <TodayAndEarlier {...props} />
}

function TodayAndEarlier({ meetings, now, ...rows }: MeetingSectionsProps & { now: Date }) {
  const t = useTranslate()
  const [filter, setFilter] = useStoredChoice<OriginFilter>(
    'tavrine.meetingFilter',
    ['recorded', 'uploaded'],
    'all',
  )
  // Depends on the day as well as the list: after midnight a new date moves yesterday's meetings
  // down, even if none was added.
  const { today, earlier } = useMemo(() => splitTodayAndEarlier(meetings, now), [meetings, now])
  // An empty result has two texts. With five recorded meetings and "uploaded" chosen, it says that
  // nothing matches; with no earlier meeting at all, that there are none yet.
  const shown = useMemo(() => filterByOrigin(earlier, filter), [earlier, filter])
  const place = useKeptPlace()
  return (
    <div ref={place}>
      <section className={styles.section}>
        <div className={`${layout.between} ${styles.headingRow}`}>
          <h2 className={`${layout.label} ${styles.heading}`}>{t('home.today')}</h2>
          <BulkMinutesExport />
        </div>
        {today.length > 0 ? (
          <MeetingRows label={t('home.today')} meetings={today} formatDate={formatTimeOfDay} {...rows} />
        ) : (
          <p className={styles.none}>{t('home.noneToday')}</p>
        )}
      </section>
      <section className={styles.section}>
        <div className={`${layout.between} ${styles.headingRow}`}>
          <h2 className={`${layout.label} ${styles.heading}`}>{t('home.earlier')}</h2>
          <SegmentedControl
            label={t('home.earlier')}
            options={[
              ['all', t('sidebar.filterAll')],
              ['recorded', t('sidebar.filterRecorded')],
              ['uploaded', t('sidebar.filterUploaded')],
            ]}
            value={filter}
            onChange={setFilter}
          />
        </div>
        {shown.length > 0 ? (
          <MeetingRows label={t('home.earlier')} meetings={shown} formatDate={formatShortDate} {...rows} />
        ) : (
          <p className={styles.none}>{t(earlier.length > 0 ? 'sidebar.noMatch' : 'home.emptyEarlier')}</p>
        )}
      </section>
    </div>
  )
}
