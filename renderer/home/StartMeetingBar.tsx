/*
 * Draws the controls for starting a meeting and reports each choice to its parent. It shows one of
 * three bars: a disabled button while saving, a way back while a meeting runs, or the start button
 * with its options. The chosen values come in as props and changes go out through callbacks, so
 * nothing is remembered here.
 */
import { Headphones, type LucideIcon, Mic, Minus, Monitor, Plus, UsersRound } from 'lucide-react'
import type { RecordingMode } from '../../common/screen-capture.ts'
import { Button } from '../kit/Button.tsx'
import { classNames } from '../kit/class-names.ts'
import { selectClass } from '../kit/fields.ts'
import { Spinner } from '../kit/Spinner.tsx'
import { MODE_NAMES } from '../screen/picker-rules.ts'
import { useTranslate } from '../texts/language.tsx'
import { microphoneChoices } from './microphones.ts'
import styles from './StartMeetingBar.module.css'

const MAX_SPEAKERS = 10

interface StartMeetingBarProps {
  recordingActive: boolean
  saving: boolean
  onReturn: () => void
  onStart: () => void
  startDisabled: boolean
  /** None while the screen isn't to be recorded. */
  screenMode: RecordingMode | undefined
  onToggleScreen: () => void
  inPerson: boolean
  onToggleInPerson: () => void
  expectedSpeakers: number
  /**
   * Gets the new total, not the step.
   */
  onSpeakersChange: (count: number) => void
  /**
   * Taken from the function that makes the menu's choices, so the two types can't drift apart.
   */
  microphones: Parameters<typeof microphoneChoices>[0]
  selectedMicId: string
  onMicrophoneChange: (id: string) => void
}

/** Starts a meeting and says how it will be recorded, or leads back to the one that runs. */
export function StartMeetingBar(props: StartMeetingBarProps) {
  const t = useTranslate()
  // Saving is tested first, so it wins if both flags are set.
  if (props.saving) {
    return (
      <div className={styles.bar}>
        <Button size="lg" variant="secondary" disabled>
          <Spinner />
          {t('meeting.saving')}
        </Button>
      </div>
    )
  }
  if (props.recordingActive) {
    return (
      <div className={styles.bar}>
        <Button size="lg" onClick={props.onReturn}>
          <span className={styles.live} />
          {t('home.returnToCurrent')}
        </Button>
      </div>
    )
  }
  // The microphone menu appears from two microphones on, as with one there is nothing to choose.
  return (
    <div className={styles.bar}>
      <Button size="lg" disabled={props.startDisabled} onClick={props.onStart}>
        <Mic size={18} />
        {t('sidebar.newMeeting')}
      </Button>
      <OptionChip
        active={props.screenMode !== undefined}
        icon={Monitor}
        label={
          t('home.screen') +
          (props.screenMode ? ` · ${t(`sourcePicker.${MODE_NAMES[props.screenMode]}`)}` : '')
        }
        onClick={props.onToggleScreen}
      />
      <OptionChip
        active={props.inPerson}
        icon={UsersRound}
        label={t('home.inPersonShort')}
        onClick={props.onToggleInPerson}
      />
      <SpeakerStepper count={props.expectedSpeakers} onChange={props.onSpeakersChange} />
      {props.microphones.length > 1 && (
        <MicrophoneMenu
          choices={microphoneChoices(props.microphones, t)}
          value={props.selectedMicId}
          onChange={props.onMicrophoneChange}
        />
      )}
    </div>
  )
}

interface OptionChipProps {
  active: boolean
  icon: LucideIcon
  label: string
  onClick: () => void
}

/**
 * The icon is renamed to a capital letter because JSX would take a lower-case name for an HTML
 * element. The pressed state tells screen readers that the chip is a toggle.
 */
function OptionChip({ active, icon: Icon, label, onClick }: OptionChipProps) {
  return (
    <button
      type="button"
      aria-pressed={active}
      className={classNames(styles.chip, styles.option)}
      onClick={onClick}
    >
      <Icon size={15} strokeWidth={1.75} aria-hidden />
      {label}
    </button>
  )
}

function SpeakerStepper({ count, onChange }: { count: number; onChange: (count: number) => void }) {
  const t = useTranslate()
  const label = count === 1 ? t('home.speakersShortOne') : t('home.speakersShort', { n: count })
  // A plain function that returns a button, not a component. A component defined in here would be
  // a new type at each render, and React would replace the button and lose its keyboard focus.
  const step = (by: number, name: string, Icon: LucideIcon) => (
    <button
      type="button"
      className={styles.step}
      title={name}
      aria-label={name}
      disabled={count + by < 1 || count + by > MAX_SPEAKERS}
      onClick={() => onChange(count + by)}
    >
      <Icon size={14} />
    </button>
  )
  return (
    <fieldset className={styles.chip} aria-label={label}>
      {step(-1, t('home.fewerSpeakers'), Minus)}
      <output>{label}</output>
      {step(1, t('home.moreSpeakers'), Plus)}
    </fieldset>
  )
}

interface MicrophoneMenuProps {
  choices: ReturnType<typeof microphoneChoices>
  value: string
  onChange: (id: string) => void
}

/**
 * The select is controlled by the parent's id. The title repeats the chosen label in full on
 * hovering, and is left out when no choice has that id.
 */
function MicrophoneMenu({ choices, value, onChange }: MicrophoneMenuProps) {
  const t = useTranslate()
  return (
    <div className={styles.microphone}>
      <Headphones size={15} strokeWidth={1.75} aria-hidden />
      <select
        className={selectClass}
        aria-label={t('home.micLabel')}
        title={choices.find(({ id }) => id === value)?.label}
        value={value}
        onChange={event => onChange(event.target.value)}
      >
        {choices.map(({ id, label }) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
      </select>
    </div>
  )
}
