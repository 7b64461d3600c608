/*
 * Puts a list of meetings into a virtual list with rows of one fixed height. The caller chooses
 * the date format, so the same component serves for today's times and for earlier dates.
 */
import { useState } from 'react'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import { VirtualList } from '../kit/VirtualList.tsx'
import { useLanguage } from '../texts/language.tsx'
import { keptMeeting } from './kept-place.ts'
import { MeetingListRow } from './MeetingListRow.tsx'
import styles from './MeetingRows.module.css'
import type { PersonIdForName } from './people.ts'

const ROW_HEIGHT = 40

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
  // The function itself is passed, so React calls it at the first render and keeps the answer. The
  // row of that meeting stays mounted even when scrolled out of the rendered range.
  const [returnedFrom] = useState(keptMeeting)

  return (
    <VirtualList
      label={label}
      items={meetings}
      itemKey={meeting => meeting.id}
      height={ROW_HEIGHT}
      overscan={10}
      keepMounted={meeting => meeting.id === returnedFrom}
      rowClassName={styles.row}
    >
      {meeting => (
        <MeetingListRow
          meeting={meeting}
          meta={formatDate(new Date(meeting.date), lang)}
          personIdForName={personIdForName}
          onDelete={onDelete}
        />
      )}
    </VirtualList>
  )
}
