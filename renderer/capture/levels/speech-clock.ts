import { laneRms } from './lane-energy.ts'

const BLOCK_FRAMES = 128
const SPEECH_RMS = 0.01

let spokenAt = 0

/**
 * When somebody was last heard, in milliseconds of a clock that nobody can set; 0 until somebody is. It only serves
 * to see that it has moved on.
 */
export function lastSpeechAt(): number {
  return spokenAt
}

export function resetSpeechClock(): void {
  spokenAt = 0
}

export function stampSpeech(batch: Int16Array, nowMs = performance.now()): void {
  const frames = batch.length >> 1
  for (let from = 0; from < frames; from += BLOCK_FRAMES) {
    const to = Math.min(from + BLOCK_FRAMES, frames)
    if (laneRms(batch, 0, from, to) <= SPEECH_RMS && laneRms(batch, 1, from, to) <= SPEECH_RMS) continue
    spokenAt = nowMs
    return
  }
}
