import { useCallback, useEffect, useRef, useState } from 'react'
import { lastSpeechAt } from '../capture/levels/speech-clock.ts'
import { showToast } from '../kit/toast.ts'
import { stopMeeting } from '../session/meeting-session.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'

const LIMIT_SECONDS = 900
const WARNING_SECONDS = 120

const store = useMeetingStore.getState

/** Ends a meeting that everybody has left. Returns the seconds until then once they are few. */
export function useSilenceStop(): { secondsLeft: number | null; keepRecording: () => void } {
  const [secondsLeft, setSecondsLeft] = useState<number | null>(null)
  const activeAt = useRef(0)
  const keepRecording = useCallback(() => {
    activeAt.current = store().elapsedSeconds
    setSecondsLeft(null)
  }, [])
  useEffect(() => {
    // whoever comes back from another page is there
    keepRecording()
    let heardAt = lastSpeechAt()
    return useMeetingStore.subscribe((now, before) => {
      if (now.utterances !== before.utterances) activeAt.current = now.elapsedSeconds
      if (now.elapsedSeconds === before.elapsedSeconds && now.isPaused === before.isPaused) return
      if (lastSpeechAt() > heardAt) {
        heardAt = lastSpeechAt()
        activeAt.current = now.elapsedSeconds
      }
      const left = LIMIT_SECONDS - (now.elapsedSeconds - activeAt.current)
      setSecondsLeft(left <= WARNING_SECONDS && !now.isPaused ? left : null)
      if (left <= 0 && !now.isPaused) void stopSilentMeeting()
    })
  }, [keepRecording])
  return { secondsLeft, keepRecording }
}

async function stopSilentMeeting(): Promise<void> {
  if (await stopMeeting()) showToast(translateNow('meeting.stoppedSilence'))
}
