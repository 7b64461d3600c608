import { useEffect, useRef, useState } from 'react'
import { recordVoiceNote, type VoiceFailure, type VoiceState } from './voice-recorder.ts'

/**
 * A microphone button's state. Leaving the screen releases the microphone and drops what was said. What could not be
 * written down waits for the next press.
 */
export function useVoiceDictation(
  onText: (text: string) => void,
  onError: (failure: VoiceFailure) => void,
): { state: VoiceState; hasUnwritten: boolean; toggle: () => void } {
  const [state, setState] = useState<VoiceState>('idle')
  const [unwritten, setUnwritten] = useState<Blob | null>(null)
  const current = useRef<{ stop: AbortController; cancel: AbortController }>(null)
  const latest = useRef({ onText, onError })
  latest.current = { onText, onError }
  useEffect(() => () => current.current?.cancel.abort(), [])

  const toggle = () => {
    if (state !== 'idle') return current.current?.stop.abort()
    const [stop, cancel] = [new AbortController(), new AbortController()]
    current.current = { stop, cancel }
    const listeners = {
      onState: setState,
      onText: (text: string) => latest.current.onText(text),
      onError: (failure: VoiceFailure) => latest.current.onError(failure),
    }
    void recordVoiceNote(stop.signal, cancel.signal, listeners, unwritten).then(setUnwritten)
  }
  return { state, hasUnwritten: unwritten !== null, toggle }
}
