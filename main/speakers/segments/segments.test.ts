/*
 * Checks the repair and folding of segments on short lists written as numbers, with the results
 * rounded to be compared.
 */
import { expect, test } from 'vitest'
import { cleanSegments, enforceMinDuration, padSegments } from './clean-segments.ts'
import { foldMinorSpeakers } from './fold-minor-speakers.ts'
import type { SpeakerSegment } from './segment.ts'

const given = (...spans: number[][]) =>
  spans.map(([start = 0, end = 0, speaker = 0]) => ({ start, end, speaker }))
/**
 * Sums such as 3 + 0.15 carry floating-point noise, which rounding to two decimals removes.
 */
const spans = (segments: SpeakerSegment[]) =>
  segments.map(({ start, end, speaker }) => [start, end, speaker].map(n => Number(n.toFixed(2))))

test('a speaker with a second of talk joins the nearest real one', () => {
  // The middle of the short segment, 58.5, is 8.5 s from the first and 1.5 s from the last, so it
  // joins the last.
  const folded = foldMinorSpeakers(given([0, 50, 4], [58, 59, 7], [60, 100, 2]))
  expect(folded.map(({ speaker }) => speaker)).toEqual([0, 1, 1])
})

test("segments grow, but never into another speaker's or past the audio", () => {
  expect(spans(padSegments(given([0.1, 2, 0], [2.1, 3, 1], [3.1, 4, 1]), 4.05))).toEqual([
    [0, 2.1, 0],
    [2.1, 3.15, 1],
    [2.95, 4.05, 1],
  ])
  expect(spans(enforceMinDuration(given([1, 1.2, 0], [1.25, 3, 1], [5, 5.2, 0]), 10))).toEqual([
    [0.9, 1.25, 0],
    [1.25, 3, 1],
    [4.9, 5.3, 0],
  ])
})

test.each([
  [2.4, 2],
  [2.64, 1],
])('missed speech at %d s is recovered only near a segment', async (at, count) => {
  // The only segment ends at 1 s. Speech at 2.4 s is 1.4 s away and is recovered; at 2.64 s it is
  // past the limit of 1.5 s.
  const samples = new Float32Array(64_000).fill(0.1, at * 16_000, (at + 0.5) * 16_000)
  expect((await cleanSegments(samples, given([0, 1, 3]))).map(({ speaker }) => speaker)).toEqual(
    Array(count).fill(3),
  )
})
