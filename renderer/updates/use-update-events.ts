import { useEffect } from 'react'
import type { UpdateEvent } from '../../bridge/updater.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { dataOf } from '../bridge/result.ts'

/** Hands the updater's events to a reducer, first those from before the component was there. */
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
    dataOf(updater?.current()).then(
      events => events.forEach(dispatch),
      () => {},
    )
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe?.()
    }
  }, [dispatch])
}
