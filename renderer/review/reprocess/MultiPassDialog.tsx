/*
 * Collects the names and the number of speakers for a multi-pass run, finds the meeting's sound
 * and starts the run. The names belong to the parent and outlast the dialog; the count and the
 * state of the search for sound live here. A click first resolves the recording while the dialog
 * is locked, and only then closes it and begins. If no recording can be had, the dialog stays open
 * with a message.
 */
import { useRef, useState } from 'react'
import type { MeetingData } from '../../../common/meeting.ts'
import { isCorrected } from '../../../common/transcript/transcript-edit.ts'
import { Button } from '../../kit/Button.tsx'
import { inputClass, textareaClass } from '../../kit/fields.ts'
import { Labelled } from '../../kit/Labelled.tsx'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { meetingAudioUrl } from '../meeting-audio.ts'
import { runMultiPassDiarization } from './multi-pass.ts'
import { parseRoster } from './parse-roster.ts'
import styles from './Reprocess.module.css'

interface MultiPassDialogProps {
  meetingId: string
  meeting: MeetingData
  roster: string
  onRosterChange: (text: string) => void
  onClose: () => void
}

/** Asks who was there, and closes when the run begins. */
export function MultiPassDialog({
  meetingId,
  meeting,
  roster,
  onRosterChange,
  onClose,
}: MultiPassDialogProps) {
  const t = useTranslate()
  const rosterField = useRef<HTMLTextAreaElement>(null)
  // 0 stands for no number given: the field shows it as empty, and the run gets undefined. Typing
  // is reduced to a whole number from 0 up, so "4.7" becomes 4 and "-3" becomes 0.
  const [count, setCount] = useState(0)
  const [audio, setAudio] = useState<'fetching' | 'missing' | null>(null)
  // Disables the fields and buttons and turns the dialog's own closing into a no-op, so it can't
  // go away, or start a second run, while the recording is being fetched.
  const busy = audio === 'fetching'

  const run = async () => {
    setAudio('fetching')
    // May take a while, since a recording that is only in the cloud is downloaded first.
    const audioUrl = await meetingAudioUrl(meetingId, meeting)
    // Returning before `onClose` keeps what was entered, and 'missing' unlocks the dialog for
    // another try.
    if (!audioUrl) return setAudio('missing')
    // Has to come before the await, or the dialog would stay up for the whole run. What follows
    // uses the values from the click and doesn't need the dialog any more.
    onClose()
    await runMultiPassDiarization(meetingId, meeting, audioUrl, {
      roster: parseRoster(roster),
      numSpeakers: count || undefined,
    })
  }

  return (
    <ModalDialog
      open
      title={t('review.ultraTitle')}
      description={t('review.ultraDesc')}
      onClose={() => busy || onClose()}
      initialFocusRef={rosterField}
      panelClassName={styles.panel}
    >
      <Labelled label={t('review.ultraRosterLabel')}>
        <textarea
          ref={rosterField}
          className={textareaClass}
          rows={5}
          placeholder={t('review.ultraRosterPlaceholder')}
          disabled={busy}
          value={roster}
          onChange={event => onRosterChange(event.target.value)}
        />
      </Labelled>
      <Labelled label={t('review.ultraSpeakers')}>
        <input
          className={`${inputClass} ${styles.count}`}
          type="number"
          min={0}
          max={30}
          disabled={busy}
          value={count || ''}
          onChange={event => setCount(Math.max(0, Number.parseInt(event.target.value, 10) || 0))}
        />
      </Labelled>
      {meeting.utterances.some(isCorrected) && <p>{t('review.replaceCorrected')}</p>}
      {audio === 'missing' && <Message kind="error">{t('review.reprocessNoAudio')}</Message>}
      <div className={layout.buttons}>
        <Button variant="ghost" disabled={busy} onClick={onClose}>
          {t('review.ultraCancel')}
        </Button>
        <Button disabled={busy} onClick={() => void run()}>
          {busy && <Spinner />}
          {t('review.ultraRun')}
        </Button>
      </div>
    </ModalDialog>
  )
}
