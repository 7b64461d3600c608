import { expect, test } from 'vitest'
import { isSilent, newSilenceWatch } from './silence-watch.ts'

/** The seconds at which the microphone counts as silent, for one level a second. */
function silentAt(levels: number[], track: (second: number) => string = () => 'a') {
  const watch = newSilenceWatch()
  return levels.flatMap((level, second) =>
    isSilent(watch, level, track(second), second * 1000) ? second : [],
  )
}

test('a microphone that delivers nothing is silent until it is heard', () => {
  expect(silentAt([...Array(16).fill(0), 0.1, ...Array(40).fill(0)])).toEqual([13, 14, 15])
})

test('a microphone that was heard never counts as silent, another one in its place does', () => {
  const levels = [0.1, ...Array(34).fill(0)]
  expect(silentAt(levels)).toEqual([])
  expect(silentAt(levels, second => (second < 20 ? 'a' : 'b'))).toEqual([33, 34])
})
