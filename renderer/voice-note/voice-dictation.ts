import { useEffect, useRef, useState } from 'react'
import { recordVoiceNote, type VoiceFailure, type VoiceState } from './voice-recorder.ts'

/** A microphone button's state. Leaving the screen releases the microphone and drops what was said. */
export function useVoiceDictation(
  onText: (text: string) => void,
  onError: (failure: VoiceFailure) => void,
): { state: VoiceState; toggle: () => void } {
  const [state, setState] = useState<VoiceState>('idle')
  const current = useRef<{ stop: AbortController; cancel: AbortController }>(null)
  const latest = useRef({ onText, onError })
  latest.current = { onText, onError }
  useEffect(() => () => current.current?.cancel.abort(), [])

  const toggle = () => {
    if (state !== 'idle') return current.current?.stop.abort()
    const [stop, cancel] = [new AbortController(), new AbortController()]
    current.current = { stop, cancel }
    void recordVoiceNote(stop.signal, cancel.signal, {
      onState: setState,
      onText: text => latest.current.onText(text),
      onError: failure => latest.current.onError(failure),
    })
  }
  return { state, toggle }
}
