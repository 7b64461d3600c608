/*
 * Draws the cells of one meeting row: title, people, upload badge, time, length and a last cell
 * for deleting. In merge mode the same row serves for selection: the title toggles it, names lose
 * their links and a check box replaces the delete button. The row holds no state of its own; it
 * reads the merge selection from its store and hands a deletion to its parent.
 */
import { Square, SquareCheck, Trash2 } from 'lucide-react'
import { Fragment, memo } from 'react'
import { formatElapsed } from '../../common/clock.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { TextLink } from '../memory/display/Links.tsx'
import { toggleForMerge, useMergeMode } from '../merge/merge-mode.ts'
import { shownName } from '../speakers/shown-name.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { type Translate, useLanguage, useTranslate } from '../texts/language.tsx'
import { shownTitle } from '../texts/shown-title.ts'
import { rowTitleId } from './kept-place.ts'
import styles from './MeetingRows.module.css'
import { isUploadedMeeting } from './meeting-filters.ts'
import type { PersonIdForName } from './people.ts'

interface MeetingListRowProps {
  meeting: MeetingIndexEntry
  /** The time of day or the date. */
  meta: string
  personIdForName: PersonIdForName | null
  onDelete: (meeting: MeetingIndexEntry) => void
}

/** The title's button reaches over the whole row; people and the delete button lie above it, not inside it. */
export const MeetingListRow = memo(function MeetingListRow({
  meeting,
  meta,
  personIdForName,
  onDelete,
}: MeetingListRowProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // Taken without subscribing, as these are actions to call; a change elsewhere in the store
  // doesn't draw the row again.
  const { openMeetingReview, openPerson } = useMeetingStore.getState()
  const title = shownTitle(meeting.title)
  // Three answers in one value: undefined outside merge mode, otherwise true or false. Undefined
  // also leaves out aria-pressed, so the title is then a plain button and not a toggle.
  const isSelected = useMergeMode(({ isOn, selection }) =>
    isOn ? selection.includes(meeting.id) : undefined,
  )
  const isSelecting = isSelected !== undefined
  const names = shownParticipants(meeting)
  // These ids tie the row together for screen readers: the time describes the title, and the title
  // tells which meeting a delete button belongs to.
  const [titleId, metaId] = [rowTitleId(meeting.id), `meeting-time-${meeting.id}`]

  return (
    <>
      <button
        type="button"
        id={titleId}
        aria-describedby={metaId}
        dir="auto"
        className={styles.title}
        aria-pressed={isSelected}
        onClick={() => (isSelecting ? toggleForMerge(meeting.id) : openMeetingReview(meeting.id))}
      >
        {title}
      </button>
      <span className={styles.people}>
        {names.map((name, i) => {
          // Without a person found, or before the contacts are loaded, the name is shown as text.
          const person = isSelecting ? null : personIdForName?.(name)
          return (
            <Fragment key={name}>
              {i > 0 && (lang === 'ja' ? '、' : ', ')}
              {person ? (
                <TextLink
                  title={shownName(name)}
                  className={styles.person}
                  onClick={() => openPerson(person)}
                >
                  {shownName(name)}
                </TextLink>
              ) : (
                shownName(name)
              )}
            </Fragment>
          )
        })}
        {names.length === 0 && unnamedSpeakers(meeting.speaker_count - meeting.participants.length, t)}
      </span>
      <span>
        {isUploadedMeeting(meeting) && <span className={styles.badge}>{t('sidebar.uploaded')}</span>}
      </span>
      <time id={metaId} dateTime={meeting.date} className={styles.figure}>
        {meta}
      </time>
      <span className={styles.figure}>{formatElapsed(meeting.duration_seconds)}</span>
      {isSelecting ? (
        <CheckBox isChecked={isSelected} />
      ) : (
        <IconButton
          icon={Trash2}
          label={t('common.delete')}
          aria-describedby={titleId}
          className={styles.delete}
          onClick={() => onDelete(meeting)}
        />
      )}
    </>
  )
})

/**
 * Hidden from screen readers and not clickable itself; the title's button carries the pressed
 * state.
 */
function CheckBox({ isChecked }: { isChecked: boolean }) {
  const Icon = isChecked ? SquareCheck : Square
  return <Icon size={17} className={isChecked ? layout.accent : styles.figure} aria-hidden />
}

/** That the user was there alone says nothing about a meeting. */
function shownParticipants({ participants }: MeetingIndexEntry): string[] {
  // Case and outer blanks don't matter, so " Me " counts too. With a second participant both names
  // are shown.
  const onlyMe = participants.length === 1 && participants[0]?.trim().toLowerCase() === 'me'
  return onlyMe ? [] : participants
}

/**
 * The caller subtracts all participants, including a lone "me": three speakers with just "me"
 * named leave two. A count of zero or below gives an empty text.
 */
function unnamedSpeakers(count: number, t: Translate): string {
  if (count < 1) return ''
  return count === 1 ? t('home.unnamedSpeakerOne') : t('home.unnamedSpeakers', { n: count })
}
