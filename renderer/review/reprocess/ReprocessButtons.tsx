/*
 * Offers two ways to work out a meeting's transcript and speakers again from its sound: one that
 * starts directly and a multi-pass one that asks for names first. The store of speaker runs tells
 * whether something is under way for this meeting, which blocks both buttons. Two flags here open
 * the confirmation and the multi-pass dialog.
 */
import { RefreshCw, Sparkles } from 'lucide-react'
import { useState } from 'react'
import type { MeetingData } from '../../../common/meeting.ts'
import { isNamedSpeaker } from '../../../common/speakers/speaker-labels.ts'
import { isCorrected } from '../../../common/transcript/transcript-edit.ts'
import { Button } from '../../kit/Button.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { MultiPassDialog } from './MultiPassDialog.tsx'
import { reprocessFromAudio } from './reprocess-from-audio.ts'
import { useSpeakerRuns } from './speaker-runs.ts'

export function ReprocessButtons({ meetingId, meeting }: { meetingId: string; meeting: MeetingData }) {
  const t = useTranslate()
  // Can also be 'automatic': both buttons are then disabled, but neither shows a spinner.
  const running = useSpeakerRuns(runs => runs[meetingId]?.kind)
  const [isConfirming, setConfirming] = useState(false)
  const [isAsking, setAsking] = useState(false)
  // Kept here because the dialog is unmounted on closing; the names typed so far are there when it
  // opens again.
  const [roster, setRoster] = useState('')
  // Without a local recording or a cloud address there is nothing to process.
  const disabled = running !== undefined || !(meeting.audio_path || meeting.metadata.audio_url)
  const ask = () => {
    // Fills in names only when the text is blank, so the user's own list isn't overwritten. Two
    // named speakers, Ana and Ben, give one name on each line.
    if (!roster.trim())
      setRoster(
        meeting.metadata.speakers
          .filter(speaker => isNamedSpeaker(speaker, meeting.metadata))
          .map(({ label }) => label)
          .join('\n'),
      )
    setAsking(true)
  }
  return (
    <>
      <Button
        variant="ghost"
        title={t('review.reprocessTooltip')}
        disabled={disabled}
        onClick={() => {
          // One corrected line is enough to ask first, because the new transcript replaces it.
          if (meeting.utterances.some(isCorrected)) setConfirming(true)
          else void reprocessFromAudio(meetingId, meeting)
        }}
      >
        {running === 'reprocess' ? <Spinner /> : <RefreshCw size={16} aria-hidden />}
        {t('review.reprocess')}
      </Button>
      <Button variant="ghost" title={t('review.ultraTooltip')} disabled={disabled} onClick={ask}>
        {running === 'multiPass' ? <Spinner /> : <Sparkles size={16} aria-hidden />}
        {t('review.ultra')}
      </Button>
      {isConfirming && (
        <ConfirmDialog
          title={t('review.replaceCorrectedTitle')}
          body={t('review.replaceCorrected')}
          confirmLabel={t('review.reprocess')}
          onConfirm={() => {
            setConfirming(false)
            void reprocessFromAudio(meetingId, meeting)
          }}
          onClose={() => setConfirming(false)}
        />
      )}
      {isAsking && (
        <MultiPassDialog
          {...{ meetingId, meeting, roster }}
          onRosterChange={setRoster}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  )
}
