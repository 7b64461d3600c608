/*
 * Checks when a chunk is played or dropped, with the clock fixed at 10 and the queue's end varied.
 */
import { expect, test } from 'vitest'
import { timeToPlay } from './system-sound.ts'

test.each([
  ['in time', 10.1, 0.2, 10.1],
  ['after a gap', 9, 0.2, 10],
  ['late, with words', 11, 0.2, 11],
  ['late, and silent', 11, 0.001, null],
  ['far too late', 40.1, 0.2, null],
])('a chunk %s', (_, afterLast, peak, expected) => {
  expect(timeToPlay(afterLast, 10, peak)).toBe(expected)
})
