/*
 * Turns the meeting's state and the current view into nothing, a status line while the recording
 * is being stopped, or a bar with live signs and controls. The bar reads only what decides its
 * shape; the clock, the level and the pause state are left to the parts inside it.
 */
import { ChevronRight, Monitor } from 'lucide-react'
import { Spinner } from '../kit/Spinner.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import {
  PauseButton,
  RecordingClock,
  RecordingDot,
  RecordingLabel,
  RecordingLevel,
  StopButton,
} from './RecordingControls.tsx'
import styles from './RecordingPill.module.css'

/** Says above every other page that a meeting is being recorded, and leads back to it. */
export function RecordingPill() {
  const t = useTranslate()
  const state = useMeetingStore(store => store.state)
  const view = useMeetingStore(store => store.currentView)
  const hasScreen = useMeetingStore(store => store.isRecordingScreen)
  // Whatever passes this line and isn't 'stopping' gets the full bar, so a new state that should
  // stay hidden must be added here.
  if (view === 'meeting' || state === 'idle' || state === 'starting') return null
  if (state === 'stopping') {
    return (
      <div className={styles.pill} role="status">
        <Spinner />
        {t('meeting.processing')}
      </div>
    )
  }
  // Pause and stop stand beside the back button: inside it they would be nested buttons, and their
  // clicks would bubble up and open the meeting as well.
  return (
    <div className={styles.pill}>
      <button
        type="button"
        className={styles.back}
        title={t('meeting.backToMeeting')}
        onClick={() => useMeetingStore.getState().setCurrentView('meeting')}
      >
        <RecordingDot />
        <RecordingLabel />
        <RecordingLevel range={7} />
        <RecordingClock />
        {hasScreen && <Monitor size={16} strokeWidth={1.75} aria-label={t('meeting.screen')} />}
      </button>
      <PauseButton size="iconSm" />
      <StopButton small />
      <ChevronRight size={16} aria-hidden className={styles.chevron} />
    </div>
  )
}
