/*
 * Shows the state of the recording in one row, with the way home, the choice of pane and the
 * buttons to pause and stop. Pane and translation are held by the parent and only reported back
 * from here; the rest is read from the store. The translation controls appear once a target
 * language is known, whether the speech service named it or the user chose it.
 */
import { Languages } from 'lucide-react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOrNull } from '../bridge/result.ts'
import { LiveAccessChip } from '../company/access/AccessChips.tsx'
import { Button } from '../kit/Button.tsx'
import { classNames } from '../kit/class-names.ts'
import { BackIconButton } from '../kit/IconButton.tsx'
import { LanguageSelect } from '../kit/languages/LanguageSelect.tsx'
import layout from '../kit/layout.module.css'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { ResearchPill } from '../research/ResearchPill.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './MeetingHeader.module.css'
import type { MeetingPanesProps } from './MeetingPanes.tsx'
import {
  PauseButton,
  RecordingClock,
  RecordingDot,
  RecordingLabel,
  RecordingLevel,
  StopButton,
} from './RecordingControls.tsx'

/**
 * The pane, its setter and whether the translation shows are the same props that the panes take,
 * so both always get the same values from the parent.
 */
interface MeetingHeaderProps extends MeetingPanesProps {
  onShowTranslation: (show: boolean) => void
}

/** How the recording is doing, and what the user can do with it. The window is dragged by it. */
export function MeetingHeader({ pane, onPane, showTranslation, onShowTranslation }: MeetingHeaderProps) {
  const t = useTranslate()
  const isConnected = useMeetingStore(store => store.isSttConnected)
  const meetingId = useMeetingStore(store => store.meetingId)
  const hasScreen = useMeetingStore(store => store.isRecordingScreen)
  // An empty target means that none is known yet.
  const hasTarget = useMeetingStore(store => store.translationTarget !== '')
  return (
    <header className={classNames(styles.header, bridge()?.platform === 'darwin' && styles.besideButtons)}>
      <BackIconButton
        label={t('nav.home')}
        className={styles.home}
        onClick={() => useMeetingStore.getState().setCurrentView('home')}
      />
      <RecordingDot />
      <RecordingLabel />
      <RecordingLevel />
      <RecordingClock />
      {hasScreen && <span className={styles.chip}>{t('meeting.screen')}</span>}
      {!isConnected && (
        <span className={styles.reconnecting} role="status">
          <Spinner size={14} />
          <span className={layout.oneLine}>{t('meeting.reconnecting')}</span>
        </span>
      )}
      {meetingId && <LiveAccessChip key={meetingId} meetingId={meetingId} />}
      <ResearchPill meetingId={meetingId} labelClassName={styles.label} />
      <span className={layout.grow} />
      {hasTarget && <TranslationControls shown={showTranslation} onShow={onShowTranslation} />}
      <div className={styles.controls}>
        <SegmentedControl
          label={t('meeting.panes')}
          value={pane}
          onChange={onPane}
          options={[
            ['transcript', t('meeting.transcript')],
            ['notes', t('meeting.notes')],
            ['context', t('memory.live.tab')],
          ]}
        />
        <PauseButton />
        <StopButton />
      </div>
    </header>
  )
}

/**
 * The button switches between original and translation, the select changes the target language.
 * Both may end in `choose`, which starts the translation afresh.
 */
function TranslationControls({ shown, onShow }: { shown: boolean; onShow: (show: boolean) => void }) {
  const t = useTranslate()
  const target = useMeetingStore(store => store.translationTarget)
  // True as soon as one line has a translation; until then the icon is drawn as waiting and the
  // hint says so.
  const hasTranslation = useMeetingStore(store => store.utterances.some(line => line.translation))
  const hasFailed = useMeetingStore(store => store.translationProblem !== null)
  // The old problem is cleared before the translation is shown, or its bar would appear at once
  // for the new try. The store changes without waiting for the speech service to answer.
  const choose = (language: string) => {
    useMeetingStore.getState().setTranslationTarget(language)
    useMeetingStore.getState().setTranslationProblem(null)
    onShow(true)
    void resultOrNull(bridge()?.stt.setTranslationTarget(language))
  }
  // Label and hint name what a press leads to: while the translation shows, they speak of the
  // original.
  const label = t(shown ? 'meeting.original' : 'meeting.translated')
  const hint = hasTranslation
    ? t(shown ? 'meeting.showOriginal' : 'meeting.showTranslation')
    : t('meeting.translationWaiting')
  // After a failure a press on the button does more than switch. Say the target is "de", a problem
  // is set and the user went back to the original: the next press calls choose("de"), which clears
  // the problem and sends the language again. Without a problem, or on the way back to the
  // original, it only flips what is shown.
  return (
    <>
      <Button
        variant="secondary"
        aria-label={label}
        aria-pressed={shown}
        title={hint}
        className={classNames(shown && styles.shown)}
        onClick={() => (hasFailed && !shown ? choose(target) : onShow(!shown))}
      >
        <Languages size={16} strokeWidth={1.75} className={classNames(!hasTranslation && styles.waiting)} />
        <span className={styles.label}>{label}</span>
      </Button>
      <LanguageSelect
        className={styles.language}
        value={target}
        title={t('meeting.translateInto')}
        onChange={choose}
      />
    </>
  )
}
