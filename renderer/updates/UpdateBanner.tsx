/*
 * Shows a strip about an update that is available, loading, ready or failed. Events from
 * `useUpdateEvents` run through `bannerReducer`, and the resulting status picks the icon, text and
 * buttons. A required update shows from the start, while an optional one loads without a word and
 * appears when it can be installed.
 */
import { CircleAlert, CircleCheck, Download } from 'lucide-react'
import { useReducer } from 'react'
import type { UpdateEvent } from '../../bridge/updater.ts'
import { isNetworkErrorMessage } from '../../common/updates.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './updates.module.css'
import { useUpdateEvents } from './use-update-events.ts'

const initial = {
  status: 'idle' as 'idle' | 'available' | 'downloading' | 'downloaded' | 'error',
  version: '',
  percent: 0,
  errorText: '',
  /** The update isn't required, so nothing shows until it is ready. */
  quiet: false,
  errorDismissed: false,
}

/**
 * Events that change nothing return the same object, so React has nothing new to show.
 */
function bannerReducer(state: typeof initial, event: UpdateEvent | { type: 'dismiss' }): typeof initial {
  switch (event.type) {
    case 'available':
      return {
        ...state,
        quiet: !event.required,
        version: event.version,
        status: event.required ? 'available' : state.status,
      }
    case 'progress':
      // A quiet update still counts its percentage. Otherwise progress shows the banner, even if
      // it was dismissed while "available".
      return { ...state, percent: event.percent, status: state.quiet ? state.status : 'downloading' }
    case 'downloaded':
      // Once quiet, the update stays so even if this event calls it required; only another
      // "available" can end that.
      return { ...state, quiet: state.quiet || !event.required, version: event.version, status: 'downloaded' }
    case 'error':
      // Nobody was told of a quiet download, so its failure isn't told either. After one dismissed
      // error, later ones stay hidden too.
      if (state.quiet || state.errorDismissed) return state
      if (!isNetworkErrorMessage(event.message))
        return { ...state, errorText: event.message, status: 'error' }
      // "downloading" has no button, and would stay for good
      return state.status === 'downloading' ? { ...state, status: 'available' } : state
    case 'dismiss':
      // Dismissing an available or ready update doesn't silence later errors; dismissing an error
      // does.
      return { ...state, status: 'idle', errorDismissed: state.errorDismissed || state.status === 'error' }
    case 'status':
      return state
  }
}

export function UpdateBanner() {
  const t = useTranslate()
  const [{ status, version, percent, errorText, quiet }, dispatch] = useReducer(bannerReducer, initial)
  useUpdateEvents(dispatch)
  if (status === 'idle') return null
  const Icon = status === 'error' ? CircleAlert : status === 'downloaded' ? CircleCheck : Download
  // "idle" has returned above, so the lookup needs no text for it.
  const text = {
    available: t('banners.updateAvailable', { version }),
    downloading: t('banners.downloading', { percent: Math.round(percent) }),
    downloaded: quiet ? t('banners.updateReadyRestart') : t('banners.updateReady', { version }),
    error: t('banners.updateError', { error: errorText }),
  }[status]
  // The last condition keeps a required update that is ready from being dismissed, while an
  // optional one can be. During a download there is no button at all.
  return (
    <div className={styles.banner} role="status">
      <Icon size={16} aria-hidden />
      <span>{text}</span>
      {status === 'available' && (
        <Button size="sm" onClick={() => bridge()?.updater.download()}>
          {t('banners.download')}
        </Button>
      )}
      {status === 'downloaded' && (
        <Button size="sm" onClick={() => bridge()?.updater.quitAndInstall()}>
          {t('banners.restartInstall')}
        </Button>
      )}
      {(status === 'downloaded' ? quiet : status !== 'downloading') && (
        <Button size="sm" variant="ghost" onClick={() => dispatch({ type: 'dismiss' })}>
          {t('banners.dismiss')}
        </Button>
      )}
    </div>
  )
}
