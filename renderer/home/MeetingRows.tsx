import { useState } from 'react'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage } from '../texts/language.tsx'
import { keptMeeting } from './kept-place.ts'
import { MeetingListRow } from './MeetingListRow.tsx'
import styles from './MeetingRows.module.css'
import type { PersonIdForName } from './people.ts'
import { ROW_HEIGHT, useVisibleRows } from './visible-rows.ts'

interface MeetingRowsProps {
  label: string
  meetings: MeetingIndexEntry[]
  formatDate: (date: Date, lang: UiLanguage) => string
  /** Null where no page could show a person. */
  personIdForName: PersonIdForName | null
  onDelete: (meeting: MeetingIndexEntry) => void
}

export function MeetingRows({ label, meetings, formatDate, personIdForName, onDelete }: MeetingRowsProps) {
  const { lang } = useLanguage()
  const { openMeetingReview, openPerson } = useMeetingStore.getState()
  const { list, from, to } = useVisibleRows()
  const [focusedId, setFocusedId] = useState(keptMeeting)

  const rows = meetings.slice(from, to).map((meeting, i) => ({ meeting, index: from + i }))
  // the keyboard stays where it is when its row scrolls out of sight
  const focused = focusedId === null ? -1 : meetings.findIndex(meeting => meeting.id === focusedId)
  const focusedRow = { meeting: meetings[focused] as MeetingIndexEntry, index: focused }
  if (focused >= to) rows.push(focusedRow)
  else if (focused >= 0 && focused < from) rows.unshift(focusedRow)

  return (
    <ul
      ref={list}
      aria-label={label}
      className={styles.rows}
      style={{ height: meetings.length * ROW_HEIGHT }}
      onBlur={() => setFocusedId(null)}
    >
      {rows.map(({ meeting, index }) => (
        <li
          key={meeting.id}
          aria-posinset={index + 1}
          aria-setsize={meetings.length}
          className={styles.row}
          style={{ top: index * ROW_HEIGHT, height: ROW_HEIGHT }}
          onFocus={() => setFocusedId(meeting.id)}
        >
          <MeetingListRow
            meeting={meeting}
            meta={formatDate(new Date(meeting.date), lang)}
            personIdForName={personIdForName}
            onOpen={openMeetingReview}
            onOpenPerson={openPerson}
            onDelete={onDelete}
          />
        </li>
      ))}
    </ul>
  )
}
