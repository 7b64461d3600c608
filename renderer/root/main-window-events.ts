/*
 * Connects the main window to events from the bridge for as long as it is mounted. The pause key
 * and the dictation history act on the meeting store; sync events reload the meeting list, and a
 * removal also leaves the review page of a meeting that is gone.
 */
import { useEffect } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { showToast } from '../kit/toast.ts'
import { pauseMeeting, resumeMeeting } from '../session/meeting-session.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'

/** What keys, the tray and other devices do to the main window. */
export function useMainWindowEvents(): void {
  useEffect(() => {
    // Without a bridge both are undefined, each subscription is skipped and the cleanup has
    // nothing to end.
    const { dictation, sync } = bridge() ?? {}
    const ends = [
      // the pause key never starts or stops a recording
      dictation?.onPauseToggle(() =>
        useMeetingStore.getState().isPaused ? resumeMeeting() : pauseMeeting(),
      ),
      dictation?.onOpenHistory(() => useMeetingStore.getState().openDictation('home')),
      sync?.onPulled(() => void reloadMeetings()),
      sync?.onUpdated(() => void reloadMeetings()),
      sync?.onRemovedElsewhere(({ ids }) => closeRemoved(ids)),
    ]
    return () => {
      for (const end of ends) end?.()
    }
  }, [])
}

function closeRemoved(ids: string[]): void {
  void reloadMeetings()
  const store = useMeetingStore.getState()
  // Only a review page whose own meeting is among the ids is left; other pages stay.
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
