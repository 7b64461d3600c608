/*
 * Runs the count on made-up voices with a known answer, checks how the live count lifts a result,
 * and tests the eigenvalues against a matrix solved by hand.
 */
import { expect, test } from 'vitest'
import { jacobiEigenvalues } from './eigengap.ts'
import { estimateSpeakerCount } from './speaker-count.ts'

/** `each` slightly different samples of `count` voices. */
function voices(count: number, each: number): number[][] {
  // Sample i belongs to voice i % count, with a 1 on that axis and a ripple of at most 0.05, so
  // eight dimensions allow up to eight voices.
  return Array.from({ length: count * each }, (_, i) =>
    Array.from({ length: 8 }, (_, k) => Number(k === i % count) + 0.05 * Math.sin(i * 7 + k * 3)),
  )
}

test.each([2, 3, 5])('both methods find %i voices', count => {
  const { estimate, confidence, method } = estimateSpeakerCount({ embeddings: voices(count, 4) })
  expect([estimate, method]).toEqual([count, 'silhouette+eigengap-agree'])
  expect(confidence).toBeGreaterThan(0.9)
})

// Two voices under a live count of 3 are lifted to 3 and the confidence is cut to 0.5. With no
// embeddings and no live count, the minimum of one speaker remains.
test.each([
  [voices(2, 2), 3, { estimate: 3, confidence: 0.5, method: 'silhouette+eigengap-agree+live-floor' }],
  [voices(1, 1), 2, { estimate: 2, confidence: 0.4, method: 'single-item' }],
  [[], 0, { estimate: 1, confidence: 0, method: 'no-signal' }],
])('the live count is a floor (%#)', (embeddings, liveDistinctSpeakerCount, expected) => {
  expect(estimateSpeakerCount({ embeddings, liveDistinctSpeakerCount })).toEqual(expected)
})

test('eigenvalues of a known matrix', () => {
  const values = jacobiEigenvalues([
    [2, -1, 0],
    [-1, 2, -1],
    [0, -1, 2],
  ])
  // The sweeps stop close to the exact values, hence the tolerance.
  expect(values).toEqual([2 - Math.SQRT2, 2, 2 + Math.SQRT2].map(value => expect.closeTo(value, 6)))
})
