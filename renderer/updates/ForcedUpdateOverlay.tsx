/*
 * Shows a dialog while a required update loads, fails or waits to be installed. Update events pass
 * through `useUpdateEvents` into the reducer, which settles the phase; the component turns that
 * phase into text, progress and buttons. The buttons call the updater, and what the component
 * dispatches itself is the timeout, a retry and the choice to continue.
 */
import { CircleAlert, CircleCheck, Download } from 'lucide-react'
import { useEffect, useReducer } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { useTranslate } from '../texts/language.tsx'
import { initialOverlay, updateOverlayReducer } from './overlay-state.ts'
import styles from './updates.module.css'
import { useUpdateEvents } from './use-update-events.ts'

/**
 * The longest the dialog stands without a way out; a stall or an error offers one earlier.
 */
const ESCAPE_AFTER_MS = 60_000
/**
 * Decimal megabytes, rounded: 12,400,000 bytes show as 12.
 */
const megabytes = (bytes: number) => Math.round(bytes / 1_000_000)

/** Covers the window while a required update is on its way. */
export function ForcedUpdateOverlay() {
  const t = useTranslate()
  const [state, dispatch] = useReducer(updateOverlayReducer, initialOverlay)
  const { phase, version, transferred, total, attempt, maxAttempts, canContinue } = state
  const isShown = phase !== 'idle'
  useUpdateEvents(dispatch)
  // Progress doesn't restart the timer, since only the two dependencies do. A slow but steady
  // download therefore offers the way out as well.
  useEffect(() => {
    if (!isShown || canContinue) return
    const timer = setTimeout(() => dispatch({ type: 'escapeTimeout' }), ESCAPE_AFTER_MS)
    return () => clearTimeout(timer)
  }, [isShown, canContinue])
  // This return has to stay below the hooks, which React needs in the same order at each render.
  if (!isShown) return null

  const updater = bridge()?.updater
  const isLoading = phase === 'downloading' || phase === 'stalled'
  const Icon = phase === 'error' ? CircleAlert : phase === 'downloaded' ? CircleCheck : Download
  const percentText = t('forceUpdate.downloading', { percent: Math.round(state.percent) })
  // The total is null until a progress event brings one; until then only the percentage can be
  // told.
  const loadingText = total
    ? t('forceUpdate.downloadingMb', { done: megabytes(transferred), total: megabytes(total) })
    : percentText
  // The retry is dispatched before the download starts, because progress alone doesn't end the
  // "error" phase.
  const tryAgain = () => {
    dispatch({ type: 'retry' })
    void updater?.download()
  }
  // `open` is constant and no close callback is passed: the dialog goes away when the phase turns
  // to "idle" and this component renders nothing.
  return (
    <ModalDialog
      open
      title={
        <span className={layout.fields}>
          <Icon size={18} aria-hidden />
          {t('forceUpdate.title')}
        </span>
      }
      description={
        isLoading
          ? loadingText
          : phase === 'error'
            ? t('forceUpdate.error')
            : t('forceUpdate.ready', { version })
      }
      backdropClassName={styles.overlay}
      panelClassName={styles.card}
      contentClassName={styles.steps}
    >
      {phase === 'stalled' && <p>{t('forceUpdate.stalled', { attempt, max: maxAttempts })}</p>}
      {phase === 'downloading' && canContinue && <p>{t('forceUpdate.slow')}</p>}
      {isLoading && <progress max={100} value={state.percent} aria-label={percentText} />}
      {phase === 'downloaded' && (
        <Button onClick={() => updater?.quitAndInstall()}>{t('forceUpdate.restart')}</Button>
      )}
      {isLoading && <Button disabled>{percentText}</Button>}
      {phase === 'error' && <Button onClick={tryAgain}>{t('forceUpdate.tryAgain')}</Button>}
      <Button variant={isLoading ? 'primary' : 'secondary'} onClick={() => updater?.openDownloadPage()}>
        {t('forceUpdate.openDownloadPage')}
      </Button>
      {canContinue && isLoading && <p>{t('forceUpdate.installsOnQuit')}</p>}
      {canContinue && (
        <Button variant="ghost" onClick={() => dispatch({ type: 'continue' })}>
          {t('forceUpdate.continueAnyway')}
        </Button>
      )}
    </ModalDialog>
  )
}
