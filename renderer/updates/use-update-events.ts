import { useEffect } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import type { OverlayAction } from './overlay-state.ts'

export type UpdateEvent =
  | Exclude<OverlayAction, { type: 'error' | 'escapeTimeout' | 'continue' | 'retry' }>
  | { type: 'error'; message: string }

/** Hands the updater's events to a reducer. */
export function useUpdateEvents(dispatch: (event: UpdateEvent) => void): void {
  useEffect(() => {
    const updater = bridge()?.updater
    const subscriptions = [
      updater?.onAvailable(event => dispatch({ type: 'available', ...event })),
      updater?.onProgress(event => dispatch({ type: 'progress', ...event })),
      updater?.onStatus(event => dispatch({ type: 'status', ...event })),
      updater?.onDownloaded(event => dispatch({ type: 'downloaded', ...event })),
      updater?.onError(event => dispatch({ type: 'error', ...event })),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe?.()
    }
  }, [dispatch])
}
