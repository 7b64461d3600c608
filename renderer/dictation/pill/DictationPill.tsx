/*
 * Runs the small dictation window: it shows the view sent by the main process, and records and
 * plays tones when told to. Views, sounds and capture commands arrive as subscriptions in
 * usePillView, which holds the current view as its only state. Presses of cancel, finish and undo
 * go back over the bridge, and the pill changes only with the next view. The exception is an
 * expired view, which the page can hide by itself.
 */
import { Check, CircleAlert, StickyNote, WandSparkles, X } from 'lucide-react'
import { type ComponentProps, useEffect, useRef, useState } from 'react'
import { hiddenPillView, isListening, type PillView } from '../../../common/dictation/pill-view.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { showAppearance } from '../../kit/appearance.ts'
import { Spinner } from '../../kit/Spinner.tsx'
import { type Translate, useTranslate } from '../../texts/language.tsx'
import { withPasteKeys } from '../keys/trigger-text.ts'
import styles from './DictationPill.module.css'
import { DictationMicCapture } from './mic-capture.ts'
import { playDictationTone } from './tones.ts'

const PILL_BAR_COUNT = 14
const BAR_EVERY_MS = 30
/** Should the main process fail to hide an expired view, the page does. */
const PILL_HIDE_GRACE_MS = 1500
const LISTENING_TEXTS = { dictate: 'listening', note: 'noteListening', command: 'commandListening' } as const

/**
 * Outside the listening and working phases an error wins over a notice, and with neither the text
 * is that of 'done'.
 */
function pillText({ phase, mode, notice, error, detail }: PillView, t: Translate): string {
  if (phase === 'listening') return t(`dictation.pill.${LISTENING_TEXTS[mode]}`)
  if (phase === 'handsFree') return t('dictation.pill.handsFreeHint')
  if (phase === 'working') return t('dictation.pill.working')
  return withPasteKeys(t(`dictation.pill.${error ?? notice ?? 'done'}`, { word: detail ?? '' }))
}

function usePillView(): PillView {
  const [view, setView] = useState(hiddenPillView)
  useEffect(() => {
    const dictation = bridge()?.dictation
    if (!dictation) return
    const { pill, capture } = dictation
    const microphone = new DictationMicCapture(capture)
    // Starts out resolved, so a tone that comes before any recording plays without delay.
    let opening = Promise.resolve()
    const subscriptions = [
      pill.onView(setView),
      // setting up a tone would hold up the microphone
      pill.onSound(kind => opening.then(() => playDictationTone(kind))),
      capture.onStart(({ deviceId }) => {
        // Kept so that a tone asked for during the start waits until the microphone is done
        // opening.
        opening = microphone.start(deviceId)
      }),
      capture.onStop(({ warmMs }) => microphone.stop(warmMs)),
    ]
    // Reported only after the subscriptions exist, so that nothing sent in answer is missed.
    pill.ready()
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      microphone.stop(0)
    }
  }, [])
  useEffect(() => {
    // A view without an end time stays until the next one replaces it.
    if (view.hideAt === null) return
    const expire = () => {
      setView(hiddenPillView)
      bridge()?.dictation.pill.expired()
    }
    // A view due to hide in 2000 ms gets 3500 ms here, and one already overdue gets 1500. Each new
    // view clears the timer of the one before, so this fires only when no other view has come.
    const timer = setTimeout(expire, Math.max(0, view.hideAt - Date.now()) + PILL_HIDE_GRACE_MS)
    return () => clearTimeout(timer)
  }, [view])
  // the page stays loaded all day, and the theme may have changed since it was last seen
  useEffect(() => {
    // Depends on visibility alone, as the sound level changes the view many times while listening
    // and the settings needn't be read each time.
    if (!view.visible) return
    void resultOf(bridge()?.settings.getAll()).then(
      result => result.success && result.data && showAppearance(result.data),
    )
  }, [view.visible])
  return view
}

/** Draws what the main process decided; its buttons only report. */
export function DictationPill() {
  const t = useTranslate()
  const view = usePillView()
  const { phase, mode, undoId } = view
  const pill = bridge()?.dictation.pill
  const finish = isListening(phase)
  // Hiding draws nothing but leaves the component mounted, so the subscriptions go on and the next
  // view can show.
  if (!view.visible) return null
  const text = pillText(view, t)
  // Plain dictation has no mark; the other modes show theirs only while listening.
  const ModeMark = { dictate: null, note: StickyNote, command: WandSparkles }[mode]
  // all our pages share the user's zoom, but this window doesn't grow with it
  const zoom = innerWidth / outerWidth
  // At a user zoom of 150% a window 300 wide measures 200 inside, which gives 0.67 and cancels the
  // zoom out.
  return (
    <div className={styles.pill} style={{ zoom }} role="status" title={text} data-phase={phase}>
      <PillButton
        aria-label={t('dictation.pill.cancel')}
        title={t(finish ? 'dictation.pill.cancelTip' : 'dictation.pill.cancel')}
        onClick={() => pill?.dismiss()}
      >
        <X size={15} aria-hidden />
      </PillButton>
      {phase === 'working' && <Spinner />}
      {phase === 'done' && <Check size={16} aria-hidden className={styles.good} />}
      {phase === 'error' && <CircleAlert size={16} aria-hidden className={styles.bad} />}
      {finish && ModeMark && <ModeMark size={16} aria-label={text} className={styles.good} />}
      {finish ? <Bars level={view.level} /> : <span className={styles.text}>{text}</span>}
      {undoId && <PillButton onClick={() => pill?.undo(undoId)}>{t('dictation.pill.undo')}</PillButton>}
      {finish && (
        <PillButton
          className={styles.finish}
          aria-label={t('dictation.pill.finish')}
          title={t('dictation.pill.finishTip')}
          onClick={() => pill?.finish()}
        >
          <Check size={15} aria-hidden />
        </PillButton>
      )}
    </div>
  )
}

/** Pressing it leaves the keyboard focus in the application that is dictated into. */
function PillButton(props: ComponentProps<'button'>) {
  // Preventing the default of mousedown stops the focus from moving, while the click still fires.
  return <button type="button" tabIndex={-1} onMouseDown={event => event.preventDefault()} {...props} />
}

/**
 * Shows the recent levels as a row of bars moving left, with the newest at the right end.
 */
function Bars({ level }: { level: number }) {
  const [bars, setBars] = useState<number[]>(() => Array(PILL_BAR_COUNT).fill(0))
  const changedAt = useRef(0)
  useEffect(() => {
    // Levels that follow within 30 ms of the last drawn one are skipped, which keeps the row from
    // racing.
    if (performance.now() - changedAt.current < BAR_EVERY_MS) return
    changedAt.current = performance.now()
    // A level of 0.1 becomes 0.6 and a bar 13 pixels high; from about 0.17 up the bar is full at
    // 22, and silence still shows 4.
    setBars(shown => [...shown.slice(1), Math.min(1, level * 6)])
  }, [level])
  return (
    <span className={styles.bars} aria-hidden>
      {bars.map((value, index) => (
        <i key={index} style={{ height: Math.max(4, Math.round(value * 22)) }} />
      ))}
    </span>
  )
}
