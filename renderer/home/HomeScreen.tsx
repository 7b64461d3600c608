import { AudioLines } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { answerIfOffered } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { pageClass } from '../kit/fields.ts'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { DeleteMeetingDialog } from './DeleteMeetingDialog.tsx'
import styles from './HomeScreen.module.css'
import { MeetingRows } from './MeetingRows.tsx'
import { MeetingSearchBox } from './MeetingSearchBox.tsx'
import { formatListDate, formatTimeOfDay, formatWeekdayHeading } from './meeting-dates.ts'
import {
  filterByOrigin,
  searchMeetings,
  splitTodayAndEarlier,
  storedOriginFilter,
  storeOriginFilter,
} from './meeting-filters.ts'
import { type PersonIdForName, personFinder } from './people.ts'
import { StartSection } from './StartSection.tsx'
import { useSearchReport } from './search-report.ts'
import { parseShareLink } from './share-link.ts'

/** Where a meeting starts, and where every earlier one is found again. */
export function HomeScreen() {
  const { lang } = useLanguage()
  const meetings = useMeetingStore(store => store.meetings)
  const [query, setQuery] = useState('')
  const [deleting, setDeleting] = useState<MeetingIndexEntry | null>(null)
  const personIdForName = usePeople()
  const today = useToday()
  const rows = { personIdForName, onDelete: setDeleting }
  const isSearching = query.trim() !== '' && !parseShareLink(query)

  return (
    <div className={pageClass}>
      <header className={styles.header}>
        <h1 className={styles.title}>{formatWeekdayHeading(today, lang)}</h1>
        <MeetingSearchBox value={query} onChange={setQuery} />
      </header>
      <StartSection />
      {isSearching ? (
        <Results meetings={meetings} query={query} rows={rows} />
      ) : (
        <Meetings meetings={meetings} today={today} rows={rows} />
      )}
      {deleting && <DeleteMeetingDialog meeting={deleting} onClose={() => setDeleting(null)} />}
    </div>
  )
}

interface ListProps {
  meetings: MeetingIndexEntry[]
  rows: { personIdForName: PersonIdForName | null; onDelete: (meeting: MeetingIndexEntry) => void }
}

function Results({ meetings, query, rows }: ListProps & { query: string }) {
  const t = useTranslate()
  const found = useMemo(() => searchMeetings(meetings, query), [meetings, query])
  useSearchReport(query, found.length)
  return (
    <section className={styles.group}>
      <h2 className={styles.heading}>{t('home.results')}</h2>
      {found.length > 0 ? (
        <MeetingRows label={t('home.results')} meetings={found} formatDate={formatListDate} {...rows} />
      ) : (
        <p className={styles.none}>{t('sidebar.noMatch')}</p>
      )}
    </section>
  )
}

function Meetings({ meetings, today: now, rows }: ListProps & { today: Date }) {
  const t = useTranslate()
  const [filter, setFilter] = useState(storedOriginFilter)
  const { today, earlier } = useMemo(() => splitTodayAndEarlier(meetings, now), [meetings, now])
  const shown = useMemo(() => filterByOrigin(earlier, filter), [earlier, filter])
  if (meetings.length === 0) return <NothingYet />
  return (
    <>
      <section className={styles.group}>
        <h2 className={styles.heading}>{t('home.today')}</h2>
        {today.length > 0 ? (
          <MeetingRows label={t('home.today')} meetings={today} formatDate={formatTimeOfDay} {...rows} />
        ) : (
          <p className={styles.none}>{t('home.noneToday')}</p>
        )}
      </section>
      {earlier.length > 0 && (
        <section className={styles.group}>
          <div className={styles.headingRow}>
            <h2 className={styles.heading}>{t('home.earlier')}</h2>
            <SegmentedControl
              label={t('home.earlier')}
              options={[
                ['all', t('sidebar.filterAll')],
                ['recorded', t('sidebar.filterRecorded')],
                ['uploaded', t('sidebar.filterUploaded')],
              ]}
              value={filter}
              onChange={choice => {
                setFilter(choice)
                storeOriginFilter(choice)
              }}
            />
          </div>
          {shown.length > 0 ? (
            <MeetingRows label={t('home.earlier')} meetings={shown} formatDate={formatListDate} {...rows} />
          ) : (
            <p className={styles.none}>{t('sidebar.noMatch')}</p>
          )}
        </section>
      )}
    </>
  )
}

/** What a new user sees below the button that begins it all. */
function NothingYet() {
  const t = useTranslate()
  return (
    <div className={styles.nothingYet}>
      <AudioLines size={28} strokeWidth={1.5} aria-hidden />
      <p>{t('home.emptyHistory')}</p>
    </div>
  )
}

/** Null where the application knows nobody: then no page could show them either. */
function usePeople(): PersonIdForName | null {
  const [people, setPeople] = useState<{ find: PersonIdForName } | null>(null)
  useEffect(() => {
    void answerIfOffered(bridge()?.vault.get()).then(answer => {
      if (answer) setPeople({ find: personFinder(answer.success ? answer.data : undefined) })
    })
  }, [])
  return people?.find ?? null
}

/** A moment of the current day; the window may well stay open over midnight. */
function useToday(): Date {
  const [day, setDay] = useState(() => new Date().toDateString())
  useEffect(() => {
    const timer = setInterval(() => setDay(new Date().toDateString()), 60_000)
    return () => clearInterval(timer)
  }, [])
  return useMemo(() => new Date(day), [day])
}
