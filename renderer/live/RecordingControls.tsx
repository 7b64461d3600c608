/*
 * Supplies the separate parts of a recording display: signs of the current state, and buttons that
 * pause, resume or stop. The signs follow the meeting store, while the buttons act through the
 * meeting session. A parent therefore passes no state, only matters of looks such as a size, and
 * can combine the parts freely.
 */
import { Pause, Play, Square } from 'lucide-react'
import { formatElapsed } from '../../common/clock.ts'
import { LevelBars } from '../capture/levels/LevelBars.tsx'
import { Button, type ButtonSize } from '../kit/Button.tsx'
import { classNames } from '../kit/class-names.ts'
import { IconButton } from '../kit/IconButton.tsx'
import { useMeetingSession } from '../session/meeting-session.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './RecordingControls.module.css'

// Each reads the store itself: the clock changes every second and the level with every frame, and neither may
// render more than itself.

export function RecordingDot() {
  const isPaused = useMeetingStore(store => store.isPaused)
  // The dot tells the state by its look alone, so screen readers skip it; RecordingLabel has it in
  // words.
  return <span aria-hidden className={classNames(styles.dot, isPaused && styles.paused)} />
}

export function RecordingLabel() {
  const t = useTranslate()
  const isPaused = useMeetingStore(store => store.isPaused)
  return <span className={styles.label}>{t(isPaused ? 'meeting.paused' : 'meeting.recording')}</span>
}

export function RecordingLevel({ range }: { range?: number }) {
  const { mic, system } = useMeetingStore(store => store.audioLevel)
  const isPaused = useMeetingStore(store => store.isPaused)
  return <LevelBars mic={mic} system={system} paused={isPaused} range={range} />
}

export function RecordingClock() {
  // The time is formatted inside the selector, so this renders again only when the text differs,
  // not for every change in the store.
  return <span>{useMeetingStore(store => formatElapsed(store.elapsedSeconds))}</span>
}

export function PauseButton({ size = 'icon' }: { size?: ButtonSize }) {
  const t = useTranslate()
  const isPaused = useMeetingStore(store => store.isPaused)
  const { pauseMeeting, resumeMeeting } = useMeetingSession()
  // Icon, label and handler all depend on the same isPaused, so what the button shows is what a
  // click does.
  return (
    <IconButton
      size={size}
      icon={isPaused ? Play : Pause}
      iconSize={16}
      label={t(isPaused ? 'meeting.resume' : 'meeting.pause')}
      onClick={isPaused ? resumeMeeting : pauseMeeting}
    />
  )
}

/** The small one has no text. */
export function StopButton({ small = false }: { small?: boolean }) {
  const t = useTranslate()
  const { stopMeeting } = useMeetingSession()
  const label = t('meeting.stopShort')
  // Without visible text the small button needs its label as tooltip and accessible name; the
  // large one is named by its own text.
  return (
    <Button
      variant={small ? 'dangerSoft' : 'danger'}
      size={small ? 'iconSm' : 'md'}
      title={small ? label : undefined}
      aria-label={small ? label : undefined}
      onClick={() => void stopMeeting()}
    >
      <Square size={small ? 14 : 12} strokeWidth={2} fill="currentColor" />
      {!small && label}
    </Button>
  )
}
