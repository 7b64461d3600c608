/*
 * Feeds made-up seconds of two-lane sound into a ring and checks which lane wins the vote over a
 * stretch of time, and what is left once the ring has wrapped around.
 */
import { expect, test } from 'vitest'
import { createLaneEnergyRing, feedLaneEnergyRing, laneVote, newestLaneFrameTime } from './lane-energy.ts'

const RATE = 16_000

/** One second of both lanes at the given loudness. */
function second(mic: number, sys: number): Int16Array {
  // Samples alternate: even places hold the microphone, odd ones the system sound.
  return Int16Array.from({ length: 2 * RATE }, (_, i) => (i % 2 ? sys : mic) * 32_768)
}

function ringOf(...seconds: Array<[mic: number, sys: number]>) {
  const ring = createLaneEnergyRing(RATE)
  let clock = 0
  for (const [mic, sys] of seconds) clock += feedLaneEnergyRing(ring, second(mic, sys), clock, RATE)
  return ring
}

// The third case stays undecided because 0.375 is below 1.6 * 0.25 = 0.4, yet the system sound
// isn't louder either.
test.each<[string, [number, number], 0 | 1 | null]>([
  ['the microphone alone', [0.25, 0], 0],
  ['a microphone that only hears the loudspeakers', [0.25, 0.5], 1],
  ['a microphone not clearly louder', [0.375, 0.25], null],
  ['silence', [0, 0], null],
])('%s', (_name, loudness, vote) => {
  expect(laneVote(ringOf([0, 0], loudness, [0, 0]), 1, 2)).toBe(vote)
})

test('a line counts only the frames that it overlaps, also when it ends before it starts', () => {
  const ring = ringOf([0.25, 0], [0, 0.25])
  expect([laneVote(ring, 0.5, 0.9), laneVote(ring, 1.1, 1.5), laneVote(ring, 1.5, 0.2)]).toEqual([0, 1, 1])
  expect(laneVote(ring, 3, 4)).toBeNull()
})

test('the ring remembers two minutes', () => {
  const ring = ringOf([0.25, 0], ...Array.from({ length: 130 }, (): [number, number] => [0, 0.25]))
  expect(ring.count).toBe(ring.capacity)
  // Frames last 128 / 16,000 s = 8 ms, so the last of 131 seconds starts at 130.992. The ring
  // holds 15,000 frames, and second 0 is overwritten.
  expect(newestLaneFrameTime(ring)).toBeCloseTo(130.992)
  expect(laneVote(ring, 0, 1)).toBeNull()
  expect(newestLaneFrameTime(createLaneEnergyRing(RATE))).toBeNull()
})
