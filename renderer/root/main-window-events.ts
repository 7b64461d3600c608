import { useEffect } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { pauseMeeting, resumeMeeting } from '../session/meeting-session.ts'
import { useMeetingStore } from '../store/meeting-store.ts'

/** The pause key; it never starts or stops a recording. */
export function useDictationPauseToggle(): void {
  useEffect(
    () =>
      bridge()?.dictation.onPauseToggle(() =>
        useMeetingStore.getState().isPaused ? resumeMeeting() : pauseMeeting(),
      ),
    [],
  )
}

/** The tray's history item. */
export function useOpenDictationHistory(): void {
  useEffect(
    () => bridge()?.dictation.onOpenHistory(() => useMeetingStore.getState().openDictation('home')),
    [],
  )
}
