/*
 * Chooses by the store's state between a waiting line and the running meeting. The running view
 * owns which pane is open and whether the translation shows, and passes both down to the header
 * and the panes. Between those stand bars for silence, sound problems, notices and a failed
 * translation, each drawn only while there is something to tell.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { formatElapsed } from '../../common/clock.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOrNull } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { CameraPreview } from '../screen/CameraPreview.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './LiveMeetingView.module.css'
import { MeetingHeader } from './MeetingHeader.tsx'
import { type LivePane, MeetingPanes } from './MeetingPanes.tsx'
import { keepRecording, useSilence } from './silence-stop.ts'

/** The main window while a meeting is recorded. */
export function LiveMeetingView() {
  // Any state other than these two gets the running view.
  const state = useMeetingStore(store => store.state)
  if (state === 'starting') return <Waiting text="meeting.starting" />
  if (state === 'stopping') return <Waiting text="meeting.saving" />
  return <RunningMeeting />
}

function Waiting({ text }: { text: TextKey }) {
  const t = useTranslate()
  return (
    <div className={styles.view}>
      <div className={styles.strip} />
      <p className={styles.waiting} role="status">
        <Spinner size={20} />
        {t(text)}
      </p>
    </div>
  )
}

function RunningMeeting() {
  // Kept here because the header, the panes and the bar about a failed translation all need it. It
  // starts anew with each mount, so a meeting opens on the original text.
  const [showTranslation, setShowTranslation] = useState(false)
  const [pane, setPane] = useState<LivePane>('transcript')
  useTranslationTarget()
  return (
    <div className={styles.view}>
      <MeetingHeader
        pane={pane}
        onPane={setPane}
        showTranslation={showTranslation}
        onShowTranslation={setShowTranslation}
      />
      <SilenceWarning />
      <Notice kind="soundProblem" />
      <Notice kind="notice" />
      {showTranslation && <TranslationProblem onBack={() => setShowTranslation(false)} />}
      <CameraPreview />
      <MeetingPanes pane={pane} onPane={setPane} showTranslation={showTranslation} />
    </div>
  )
}

export function SilenceWarning() {
  const t = useTranslate()
  const { secondsLeft } = useSilence()
  // Only null means that no countdown runs; 0 seconds left still shows the bar.
  if (secondsLeft === null) return null
  return (
    <Bar button={t('meeting.keepRecording')} onClick={keepRecording}>
      {t('meeting.limitSilenceWarning', { time: formatElapsed(secondsLeft) })}
    </Bar>
  )
}

/**
 * `kind` is also the name of the store's field, so one component reads either message and
 * dismisses just that one.
 */
function Notice({ kind }: { kind: 'notice' | 'soundProblem' }) {
  const t = useTranslate()
  const notice = useMeetingStore(store => store[kind])
  if (!notice) return null
  return (
    <Bar button={t('meeting.dismiss')} onClick={() => useMeetingStore.setState({ [kind]: null })}>
      {notice}
    </Bar>
  )
}

function TranslationProblem({ onBack }: { onBack: () => void }) {
  const t = useTranslate()
  // Going back to the original leaves the problem in the store. The bar goes because the
  // translation is no longer shown, and the header can still tell that the next try must send the
  // language again.
  const problem = useMeetingStore(store => store.translationProblem)
  if (!problem) return null
  return (
    <Bar button={t('meeting.showOriginal')} onClick={onBack}>
      {problem}
    </Bar>
  )
}

interface BarProps {
  button: string
  onClick: () => void
  children: ReactNode
}

function Bar({ button, onClick, children }: BarProps) {
  return (
    <div className={styles.notice} role="status">
      <p>{children}</p>
      <Button variant="ghost" size="xs" className={styles.dismiss} onClick={onClick}>
        {button}
      </Button>
    </div>
  )
}

/** The speech service may know the language before the first translated line tells it. */
function useTranslationTarget(): void {
  const isConnected = useMeetingStore(store => store.isSttConnected)
  useEffect(() => {
    // Read through getState, so that a change of the target doesn't run the effect again; only the
    // connection does.
    if (!isConnected || useMeetingStore.getState().translationTarget) return
    void resultOrNull(bridge()?.stt.getTranslationTarget()).then(result => {
      // Looked up again after the answer has come: the user may have chosen a language meanwhile,
      // and that choice must not be overwritten.
      const { translationTarget, setTranslationTarget } = useMeetingStore.getState()
      if (result?.success && result.data && !translationTarget) setTranslationTarget(result.data)
    })
  }, [isConnected])
}
