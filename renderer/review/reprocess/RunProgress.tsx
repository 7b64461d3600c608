import type { UltraProgress } from '../../../common/speakers/diarization.ts'
import { Spinner } from '../../kit/Spinner.tsx'
import type { TextKey } from '../../texts/dictionary.ts'
import { useTranslate } from '../../texts/language.tsx'
import styles from './Reprocess.module.css'
import { useSpeakerRuns } from './speaker-runs.ts'

const ultraStageTexts: Record<UltraProgress['key'], TextKey> = {
  transcribe: 'review.ultraStageTranscribe',
  profile: 'review.ultraStageProfile',
  consensus: 'review.ultraStageConsensus',
  attribute: 'review.ultraStageAttribute',
  qa: 'review.ultraStageQa',
}
const FIRST_STEP: UltraProgress = { step: 1, total: 5, key: 'transcribe' }

export function RunProgress({ meetingId }: { meetingId: string }) {
  const t = useTranslate()
  const run = useSpeakerRuns(runs => runs[meetingId])
  if (!run) return null
  const { step, total, key } = run.progress ?? FIRST_STEP
  return (
    <p role="status" className={styles.progress}>
      <Spinner />
      {run.kind === 'automatic' && t('review.improvingSpeakers')}
      {run.kind === 'reprocess' && t('review.reprocessing')}
      {run.kind === 'multiPass' && t('review.ultraRunning', { step, total, stage: t(ultraStageTexts[key]) })}
    </p>
  )
}
