/*
 * Heads a meeting's page with its title, date, length, chips and the export and share controls,
 * and lets the user rename it in place. While `renaming` is true, a text field replaces the title;
 * the field does its own saving and reports back only that it is done. Whether there is a video or
 * an exportable line isn't in the metadata, so the header reads that from the store of the
 * reviewed meeting.
 */
import { Pencil } from 'lucide-react'
import { useState } from 'react'
import { formatElapsed } from '../../common/clock.ts'
import type { MeetingMetadata } from '../../common/meeting.ts'
import { isExportableLine } from '../../common/minutes.ts'
import { VisibilityChip } from '../company/access/VisibilityChip.tsx'
import { isComposing } from '../kit/behaviour/composing.ts'
import { useFocusBack } from '../kit/behaviour/focus-back.ts'
import { inputClass } from '../kit/fields.ts'
import { BackIconButton, IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { MeetingProjectChip } from '../memory/projects/MeetingProjectChip.tsx'
import { MinutesExportMenu } from '../minutes/MinutesExportMenu.tsx'
import { ShareButton } from '../sharing/ShareButton.tsx'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'
import styles from './ReviewHeader.module.css'
import { useReview } from './reviewed-meeting.ts'
import { saveTitle } from './transcript/corrections.ts'

interface ReviewHeaderProps {
  metadata: MeetingMetadata
  onBack: () => void
}

export function ReviewHeader({ metadata, onBack }: ReviewHeaderProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [renaming, setRenaming] = useState(false)
  // Its two refs sit on elements that are never drawn together: the wrapper of the field and the
  // rename button.
  const focusBack = useFocusBack()
  const { title, date, duration_seconds } = metadata
  // This and the next selector reduce the meeting to a boolean, and both give false while no
  // meeting is loaded.
  const hasVideo = useReview(review => Boolean(review.meeting?.video_path))
  const hasTranscript = useReview(review => review.meeting?.utterances.some(isExportableLine) ?? false)
  // An unreadable date gives a Date whose time is NaN. The check below then leaves the date out
  // and shows the length alone.
  const day = new Date(date)
  // The keys on the export menu and the share button contain the meeting's id, so another meeting
  // mounts them anew and no state is carried over. The prefix keeps the keys of the two siblings
  // apart.
  return (
    <header className={`${layout.row} ${styles.header}`}>
      <BackIconButton label={t('common.back')} onClick={onBack} />
      <div className={layout.grow}>
        {renaming ? (
          <div key="field" ref={focusBack.field}>
            <TitleField title={title} onEnd={() => setRenaming(false)} />
          </div>
        ) : (
          <div className={styles.titleRow}>
            <h1 dir="auto" className={`${layout.twoLines} ${styles.title}`}>
              {shownTitle(title)}
            </h1>
            <IconButton
              ref={focusBack.text}
              icon={Pencil}
              label={t('review.renameMeeting')}
              onClick={() => setRenaming(true)}
            />
          </div>
        )}
        <div className={styles.chips}>
          <p className={styles.facts}>
            {!Number.isNaN(day.getTime()) && <time dateTime={date}>{formatShortDate(day, lang)}</time>}
            <span>{formatElapsed(duration_seconds)}</span>
          </p>
          <VisibilityChip meetingId={metadata.meeting_id} />
          <MeetingProjectChip meetingId={metadata.meeting_id} />
        </div>
      </div>
      <MinutesExportMenu
        key={`minutes-${metadata.meeting_id}`}
        meetingId={metadata.meeting_id}
        hasTranscript={hasTranscript}
      />
      <ShareButton key={metadata.meeting_id} meetingId={metadata.meeting_id} hasVideo={hasVideo} />
    </header>
  )
}

/** Leaving the field saves, Escape doesn't. */
function TitleField({ title, onEnd }: { title: string; onEnd: () => void }) {
  const t = useTranslate()
  // the automatic title may arrive meanwhile
  const [opened] = useState(title)
  // Enter and leaving the field both end here. `onEnd` doesn't wait for the save, so the field
  // closes at once.
  const save = (field: HTMLInputElement) => {
    // Compares with the title at opening, not the present one. If the field opened with "Weekly"
    // and the title became "Budget" meanwhile, leaving it untouched saves nothing and "Budget"
    // stays.
    if (field.value.trim() !== opened) void saveTitle(field.value)
    onEnd()
  }
  // The input is uncontrolled, so a title that arrives later doesn't overwrite what is being
  // typed. When the whole window loses focus, the browser fires blur but the input remains the
  // document's active element; the check in `onBlur` uses that to keep the field open.
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: the user has just asked for it
      autoFocus
      dir="auto"
      className={`${inputClass} ${styles.field}`}
      placeholder={t('review.meetingTitle')}
      aria-label={t('review.meetingTitle')}
      defaultValue={title}
      onFocus={event => event.target.select()}
      onBlur={({ currentTarget: field }) => {
        // the user only looked into another window
        if (document.activeElement !== field) save(field)
      }}
      onKeyDown={event => {
        // While an input method is composing, Enter and Escape belong to it: they confirm or drop
        // a candidate and must not end the renaming.
        if (isComposing(event)) return
        // Other keys return before `preventDefault`, otherwise nothing could be typed.
        if (event.key === 'Enter') save(event.currentTarget)
        else if (event.key === 'Escape') onEnd()
        else return
        // the button that comes back must not be pressed by the same key
        event.preventDefault()
      }}
    />
  )
}
