/*
 * Tells the user about a meeting's speaker run: a status line while it goes on, and a choice when
 * its result was refused. Each component looks up the meeting's entry in its own store and draws
 * nothing without one.
 */
import type { UltraProgress } from '../../../common/speakers/diarization.ts'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import styles from './Reprocess.module.css'
import { useRefusedRuns, useSpeakerRuns } from './speaker-runs.ts'

/**
 * Being a `Record` over the stage keys, this stops compiling when a stage is added without a text.
 */
const ultraStageTexts: Record<UltraProgress['key'], TextKey> = {
  transcribe: 'review.ultraStageTranscribe',
  profile: 'review.ultraStageProfile',
  consensus: 'review.ultraStageConsensus',
  attribute: 'review.ultraStageAttribute',
  qa: 'review.ultraStageQa',
}
/**
 * Used until a run has reported progress, so a multi-pass run opens at step 1 of 5 with the
 * 'transcribe' text. The other kinds don't show these numbers.
 */
const FIRST_STEP: UltraProgress = { step: 1, total: 5, key: 'transcribe' }

export function RunProgress({ meetingId }: { meetingId: string }) {
  const t = useTranslate()
  const run = useSpeakerRuns(runs => runs[meetingId])
  if (!run) return null
  const { step, total, key } = run.progress ?? FIRST_STEP
  return (
    <p role="status" className={`${layout.fields} ${layout.soft} ${styles.ownLine}`}>
      <Spinner />
      {run.kind === 'automatic' && t('review.improvingSpeakers')}
      {run.kind === 'reprocess' && t('review.reprocessing')}
      {run.kind === 'multiPass' && t('review.ultraRunning', { step, total, stage: t(ultraStageTexts[key]) })}
    </p>
  )
}

/** What a run found may be worse than what is there, so the user decides. */
export function RefusedRun({ meetingId }: { meetingId: string }) {
  const t = useTranslate()
  // The entry carries the reason and an `accept` function that the first button calls. Keeping the
  // present transcript just sets the entry to undefined, and the check below then removes the
  // notice.
  const refused = useRefusedRuns(runs => runs[meetingId])
  if (!refused) return null
  return (
    <div className={`${layout.wrap} ${styles.ownLine}`}>
      <Message kind="error">{`${t('failures.newTranscript')} ${t(refused.reason)}`}</Message>
      <Button variant="secondary" size="sm" onClick={refused.accept}>
        {t('review.useAnyway')}
      </Button>
      <Button variant="ghost" size="sm" onClick={() => useRefusedRuns.setState({ [meetingId]: undefined })}>
        {t('review.keepPresent')}
      </Button>
    </div>
  )
}
