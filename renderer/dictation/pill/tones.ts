/*
 * Plays a short beep for a dictation sound, in an audio context made for that one beep and closed
 * when it ends.
 */
import type { DictationSound } from '../../../common/dictation/types.ts'

const PITCHES: Record<DictationSound, number> = { start: 880, stop: 660, cancel: 440 }

export function playDictationTone(kind: DictationSound): void {
  try {
    const context = new AudioContext()
    const tone = new OscillatorNode(context, { frequency: PITCHES[kind] })
    const volume = new GainNode(context)
    const now = context.currentTime
    // An exponential ramp cannot touch zero, so the fade runs from 0.0001 to 0.06 and back.
    volume.gain
      .setValueAtTime(0.0001, now)
      .exponentialRampToValueAtTime(0.06, now + 0.01)
      .exponentialRampToValueAtTime(0.0001, now + 0.12)
    tone.connect(volume).connect(context.destination)
    tone.onended = () => context.close()
    tone.start()
    tone.stop(now + 0.13)
  } catch {
    // dictation works without it
  }
}
