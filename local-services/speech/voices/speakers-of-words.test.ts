/*
 * Plays four tones of 1.75 seconds, one every two seconds, and expects a single speaker for all.
 */
import { expect, test } from 'vitest'
import { speakersOfWords } from './speakers-of-words.ts'

test('several voices that are all too short to be told apart are one', () => {
  const pitches = [200, 500, 1200, 3000]
  const sound = Int16Array.from({ length: 4 * 32_000 }, (_, i) =>
    i % 32_000 < 28_000 ? 8000 * Math.sin((2 * Math.PI * pitches[Math.floor(i / 32_000)]! * i) / 16_000) : 0,
  )
  // Each word ends 50 ms before its tone does.
  const words = pitches.map((_, i) => ({ start_ms: i * 2000, end_ms: i * 2000 + 1700 }))
  expect(speakersOfWords(sound, words)).toEqual([0, 0, 0, 0])
})
