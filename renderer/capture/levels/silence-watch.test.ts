/*
 * Plays one level a second to the watch, as ten looks each, and lists the seconds whose first look
 * already reports a problem.
 */
import { expect, test } from 'vitest'
import { micSilence, newSilenceWatch } from './silence-watch.ts'

/** The seconds at which the microphone delivers nothing, for one level a second. */
function silentAt(levels: number[], track: (second: number) => string = () => 'a') {
  const watch = newSilenceWatch()
  return levels.flatMap((level, second) => {
    const looks = Array.from({ length: 10 }, () => micSilence(watch, level, track(second)))
    return looks[0] ? `${second} ${looks[0]}` : []
  })
}

// 120 silent looks are let pass, so the 121st, the first of second 12, reports. Sound in second 14
// restarts the count, which runs out again in second 27.
test('a microphone is silent until it is heard, and muted when it stops later', () => {
  expect(silentAt([...Array(14).fill(0), 0.1, ...Array(14).fill(0)])).toEqual([
    '12 silent',
    '13 silent',
    '27 muted',
    '28 muted',
  ])
})

test('another microphone in its place gets its own time to be heard', () => {
  expect(silentAt([0.1, ...Array(22).fill(0)], second => (second < 10 ? 'a' : 'b'))).toEqual(['22 silent'])
})
