/*
 * Subscribes to sync events while its component is mounted: each reloads the meeting list, and a
 * removal also closes the review of a removed meeting and shows a toast.
 */
import { useEffect } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { showToast } from '../kit/toast.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'

/** Keeps the window true to what other devices did to the meetings. */
export function useRemovedElsewhere(): void {
  useEffect(() => {
    const sync = bridge()?.sync
    // Each entry is undefined when there is no bridge, which the cleanup allows for.
    const unsubscribe = [
      sync?.onPulled(() => void reloadMeetings()),
      sync?.onUpdated(() => void reloadMeetings()),
      sync?.onRemovedElsewhere(({ ids }) => closeRemoved(ids)),
    ]
    return () => {
      for (const end of unsubscribe) end?.()
    }
  }, [])
}

function closeRemoved(ids: string[]): void {
  void reloadMeetings()
  const store = useMeetingStore.getState()
  // The selection is cleared and the view set to home only if the open meeting was removed; for
  // others the toast is enough.
  if (store.currentView === 'review' && store.selectedMeetingId && ids.includes(store.selectedMeetingId)) {
    store.setSelectedMeetingId(null)
    store.setCurrentView('home')
  }
  showToast(
    ids.length === 1
      ? translateNow('meetingTrash.movedOne')
      : translateNow('meetingTrash.movedMany', { n: ids.length }),
  )
}
