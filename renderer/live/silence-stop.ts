/*
 * Stops a recording after 900 seconds of meeting time without activity, and publishes the
 * countdown during the last 120. While the meeting records, a store subscription moves `activeAt`
 * forward on new utterances, newer speech or a change of page, and measures the silence from it.
 * `activeAt` belongs to the module, so keepRecording can restart the count from outside the hook.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { lastSpeechAt } from '../capture/levels/speech-clock.ts'
import { showToast } from '../kit/toast.ts'
import { stopMeeting } from '../session/meeting-session.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'

const LIMIT_SECONDS = 900
const WARNING_SECONDS = 120

const store = useMeetingStore.getState

/** The seconds until a silent meeting ends, once they are few. */
export const useSilence = create<{ secondsLeft: number | null }>(() => ({ secondsLeft: null }))

/**
 * In the meeting's elapsed seconds, not in clock time.
 */
let activeAt = 0

export function keepRecording(): void {
  activeAt = store().elapsedSeconds
  useSilence.setState({ secondsLeft: null })
}

/** Ends a meeting that everybody has left, whichever page is open. */
export function useSilenceStop(): void {
  const isRecording = useMeetingStore(({ state }) => state === 'recording')
  useEffect(() => {
    if (!isRecording) return
    keepRecording()
    // Compared only with later values of lastSpeechAt, never with `activeAt`, which counts
    // differently.
    let heardAt = lastSpeechAt()
    const unsubscribe = useMeetingStore.subscribe((now, before) => {
      // whoever goes to another page is there
      if (now.currentView !== before.currentView) keepRecording()
      if (now.utterances !== before.utterances) activeAt = now.elapsedSeconds
      // A change of pause passes too, so that pausing hides the countdown without waiting for the
      // next second.
      if (now.elapsedSeconds === before.elapsedSeconds && now.isPaused === before.isPaused) return
      if (lastSpeechAt() > heardAt) {
        heardAt = lastSpeechAt()
        activeAt = now.elapsedSeconds
      }
      // With `activeAt` at 100, 880 elapsed seconds leave 120 and the warning shows; at 1000
      // nothing is left and the meeting stops.
      const left = LIMIT_SECONDS - (now.elapsedSeconds - activeAt)
      useSilence.setState({ secondsLeft: left <= WARNING_SECONDS && !now.isPaused ? left : null })
      if (left <= 0 && !now.isPaused) void stopSilentMeeting()
    })
    return () => {
      unsubscribe()
      useSilence.setState({ secondsLeft: null })
    }
  }, [isRecording])
}

async function stopSilentMeeting(): Promise<void> {
  // The message waits for the result, so it doesn't show when stopMeeting resolves to false.
  if (await stopMeeting({ byItself: true })) showToast(translateNow('meeting.stoppedSilence'))
}
