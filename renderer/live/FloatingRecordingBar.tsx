/*
 * Draws the level, the clock and the buttons of a recording in one row, and leaves the window
 * empty in any state but 'recording'.
 */
import { useMeetingStore } from '../store/meeting-store.ts'
import styles from './FloatingRecordingBar.module.css'
import {
  PauseButton,
  RecordingClock,
  RecordingDot,
  RecordingLevel,
  StopButton,
} from './RecordingControls.tsx'

/** The page of the small window that stays above all others. */
export function FloatingRecordingBar() {
  // Selecting a boolean redraws this component only when it flips, not at every change of the
  // store.
  const isRecording = useMeetingStore(store => store.state === 'recording')
  return (
    <div className={styles.window}>
      {isRecording && (
        <div className={styles.bar}>
          <RecordingDot />
          <RecordingLevel range={7} />
          <RecordingClock />
          <PauseButton size="iconSm" />
          <StopButton small />
        </div>
      )}
    </div>
  )
}
