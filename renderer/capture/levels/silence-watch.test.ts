import { expect, test } from 'vitest'
import { micSilence, newSilenceWatch } from './silence-watch.ts'

/** The seconds at which the microphone delivers nothing, for one level a second. */
function silentAt(levels: number[], track: (second: number) => string = () => 'a') {
  const watch = newSilenceWatch()
  return levels.flatMap((level, second) => {
    const silence = micSilence(watch, level, track(second), second * 1000)
    return silence ? `${second} ${silence}` : []
  })
}

test('a microphone is silent until it is heard, and muted when it stops later', () => {
  expect(silentAt([...Array(15).fill(0), 0.1, ...Array(15).fill(0)])).toEqual([
    '13 silent',
    '14 silent',
    '29 muted',
    '30 muted',
  ])
})

test('another microphone in its place gets its own time to be heard', () => {
  expect(silentAt([0.1, ...Array(23).fill(0)], second => (second < 10 ? 'a' : 'b'))).toEqual(['23 silent'])
})
