/*
 * Lays out the home page and holds what its parts share: the search text, the meeting waiting for
 * its deletion to be confirmed, and the current day. The search text decides between results and
 * the full list, while merge mode swaps the start section for the merge bar. Both lists get the
 * same meetings, person lookup and delete handler; a row's delete button merely sets the state
 * that opens the dialog here.
 */
import { useEffect, useMemo, useState } from 'react'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { MeetingsScope, useCompanyScope } from '../company/workspace/MeetingsScope.tsx'
import { pageClass } from '../kit/fields.ts'
import layout from '../kit/layout.module.css'
import { reloadMemory } from '../memory/client/query.ts'
import { MemoryHubStrip } from '../memory/hub/MemoryHubStrip.tsx'
import { MergeBar } from '../merge/MergeBar.tsx'
import { useMergeRequests } from '../merge/merge-mode.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useVault } from '../store/vault.ts'
import { useLanguage } from '../texts/language.tsx'
import { formatWeekdayHeading } from '../texts/meeting-dates.ts'
import { DeleteMeetingDialog } from './DeleteMeetingDialog.tsx'
import styles from './HomeScreen.module.css'
import { MeetingSearchBox } from './MeetingSearchBox.tsx'
import { AllMeetings, SearchResults } from './MeetingSections.tsx'
import { type PersonIdForName, personFinder } from './people.ts'
import { StartSection } from './StartSection.tsx'
import { parseShareLink } from './share-link.ts'

/** Where a meeting starts, and where every earlier one is found again. */
export function HomeScreen() {
  const { lang } = useLanguage()
  const meetings = useMeetingStore(store => store.meetings)
  const [query, setQuery] = useState('')
  const [deleting, setDeleting] = useState<MeetingIndexEntry | null>(null)
  const personIdForName = usePeople()
  const today = useToday()
  const isMergeMode = useMergeRequests()
  const isCompanyScope = useCompanyScope()

  // A share link is no search: while one stands in the box, the full list stays below it. Blanks
  // alone don't count as a search either.
  const isSearching = query.trim() !== '' && !parseShareLink(query)
  const list = { meetings, personIdForName, onDelete: setDeleting }
  return (
    <div className={pageClass}>
      <div className={styles.top}>
        <header className={`${layout.between} ${styles.header}`}>
          <h1 className={styles.title}>{formatWeekdayHeading(today, lang)}</h1>
          {!isCompanyScope && <MeetingSearchBox value={query} onChange={setQuery} />}
        </header>
        {isMergeMode ? <MergeBar /> : <StartSection />}
      </div>
      {!isSearching && !isCompanyScope && !isMergeMode && <MemoryHubStrip />}
      <MeetingsScope>
        {isSearching ? <SearchResults query={query} {...list} /> : <AllMeetings now={today} {...list} />}
      </MeetingsScope>
      {deleting && <DeleteMeetingDialog meeting={deleting} onClose={() => setDeleting(null)} />}
    </div>
  )
}

/** Null until the contacts are loaded. */
function usePeople(): PersonIdForName | null {
  const { data: store, isPending } = useVault()
  // Rows take null as "no links yet" and show the names as plain text.
  return useMemo(() => (isPending ? null : personFinder(store)), [store, isPending])
}

/** The first moment of the current day; the window may well stay open over midnight, or on a flight. */
function useToday(): Date {
  // Kept as text, so that an unchanged day compares equal. The text includes the offset from UTC,
  // so a new time zone is noticed as well as a new date.
  const [today, setToday] = useState(() => String(lastMidnight()))
  useEffect(() => {
    const timer = setInterval(() => {
      const midnight = String(lastMidnight())
      if (midnight === today) return
      setToday(midnight)
      // promises may be overdue now; the main process follows a new time zone within half a minute
      setTimeout(reloadMemory, 35_000)
    }, 60_000)
    // Clears the interval but not the 35-second timeout. Setting the new day runs this cleanup,
    // which would otherwise cancel the reload just planned.
    return () => clearInterval(timer)
  }, [today])
  // The same Date object lasts until the day changes, so lists memoized on it aren't split again
  // at each render.
  return useMemo(() => new Date(today), [today])
}

const lastMidnight = () => new Date(new Date().setHours(0, 0, 0, 0))
