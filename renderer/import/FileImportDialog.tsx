/*
 * Imports one picked file as a meeting, after letting the user say how many speakers to expect.
 * `start` has the file transcribed, settles its length, has the meeting made from the transcript
 * and passes the new id to the caller. `progress` is both what is shown and the sign that an
 * import runs: while it is set, the buttons are disabled and the dialog can't be closed. A failure
 * clears it and leaves a message, so the user can try again.
 */
import { FileAudio, Minus, Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ImportProgress, ImportStage } from '../../bridge/import.ts'
import { localFileAddress } from '../bridge/local-file.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { dataOf, type RequestError } from '../bridge/result.ts'
import { recordingSeconds } from '../capture/sound-files/decode-in-pieces.ts'
import { Button } from '../kit/Button.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { ProgressBar } from '../kit/ProgressBar.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import type { TextKey } from '../texts/dictionary.ts'
import { useTranslate } from '../texts/language.tsx'
import { speechProblem } from '../texts/refusal.ts'
import styles from './FileImportDialog.module.css'

const MAX_SPEAKERS = 10
/**
 * Being a `Record` over `ImportStage`, this fails to compile when a stage has no text.
 */
const importStageKeys: Record<ImportStage, TextKey> = {
  decoding: 'fileImport.stageDecoding',
  transcribing: 'fileImport.stageTranscribing',
  diarizing: 'fileImport.stageDiarizing',
  saving: 'fileImport.stageSaving',
  summarizing: 'fileImport.stageSummarizing',
  complete: 'fileImport.stageComplete',
}

interface FileImportDialogProps {
  path: string
  onClose: () => void
  /**
   * Awaited while the dialog is still busy; if it rejects, the dialog shows a failed import.
   */
  onImported: (meetingId: string) => Promise<void>
}

export function FileImportDialog({ path, onClose, onImported }: FileImportDialogProps) {
  const t = useTranslate()
  /** 0 leaves it to the transcription. */
  const [expected, setExpected] = useState(0)
  // Null while no import runs.
  const [progress, setProgress] = useState<ImportProgress | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const isBusy = progress !== null
  // A pushed step replaces only a step already shown, so one that arrives after a failure can't
  // make the dialog busy again. What `onProgress` returns is the effect's clean-up.
  useEffect(() => bridge()?.import.onProgress(pushed => setProgress(shown => shown && pushed)), [])

  async function start(): Promise<void> {
    setProblem(null)
    // Set before the first await, so that the buttons lock at once and pushed progress is let in.
    setProgress({ stage: 'transcribing', percent: 10 })
    try {
      const transcript = await dataOf(bridge()?.import.transcribe(path))
      setProgress({ stage: 'saving', percent: 66 })
      // the last word may be long before the end
      const seconds = Math.max(transcript.durationSec, (await recordingSeconds(localFileAddress(path))) ?? 0)
      // The longer length wins: a transcript of 50 seconds from a file of 60 gives 60. If the
      // file's length can't be told, the transcript's stands, and if both are 0 the meeting gets 1
      // second.
      const input = { ...transcript, filePath: path, durationSec: seconds || 1 }
      const { meetingId } = await dataOf(
        bridge()?.import.run(expected ? { ...input, expectedSpeakers: expected } : input),
      )
      // Success doesn't clear `progress`: the dialog stays locked until the caller takes it away.
      await onImported(meetingId)
    } catch (error) {
      const { code, message } = error as RequestError
      // Failures of any step above end here. One that `speechProblem` has no words for gets the
      // general message.
      setProblem(speechProblem({ code, error: message }) ?? t('fileImport.importFailed'))
      setProgress(null)
    }
  }

  // The file is shown by the last part of its path, split at both kinds of slash. Plus goes from 0
  // (automatic) straight to 2, then by ones up to `MAX_SPEAKERS`; minus goes down by ones to 0.
  return (
    <ModalDialog
      open
      title={t('fileImport.title')}
      description={t('fileImport.description')}
      onClose={() => isBusy || onClose()}
    >
      <p className={`${layout.box} ${styles.file}`}>
        <FileAudio size={18} aria-hidden />
        {path.split(/[\\/]/).at(-1) || path}
      </p>
      <div className={layout.buttons}>
        <span className={layout.grow}>{t('fileImport.expectedSpeakers')}</span>
        <IconButton
          icon={Minus}
          label={t('fileImport.fewerSpeakers')}
          disabled={isBusy || expected === 0}
          onClick={() => setExpected(expected - 1)}
        />
        <output className={styles.count}>{expected || t('fileImport.auto')}</output>
        <IconButton
          icon={Plus}
          label={t('fileImport.moreSpeakers')}
          disabled={isBusy || expected === MAX_SPEAKERS}
          onClick={() => setExpected(Math.max(2, expected + 1))}
        />
      </div>
      {progress && (
        <div>
          <p className={layout.buttons} role="status">
            <Spinner />
            <span className={layout.grow}>{t(importStageKeys[progress.stage])}</span>
            {Math.round(progress.percent)}%
          </p>
          <ProgressBar percent={progress.percent} label={t(importStageKeys[progress.stage])} />
        </div>
      )}
      {problem && <Message kind="error">{problem}</Message>}
      <div className={layout.buttons}>
        <Button variant="secondary" disabled={isBusy} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button disabled={isBusy} onClick={() => void start()}>
          {isBusy && <Spinner />}
          {t('fileImport.start')}
        </Button>
      </div>
    </ModalDialog>
  )
}
