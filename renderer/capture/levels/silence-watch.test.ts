import { expect, test } from 'vitest'
import { newSilenceWatch, watchSilence } from './silence-watch.ts'

/** What is answered at each second, for one level a second. */
function watched(levels: number[], track: (second: number) => string = () => 'a') {
  const watch = newSilenceWatch()
  return levels
    .map((level, second) => [second, watchSilence(watch, level, track(second), second * 1000)] as const)
    .filter(([, result]) => result !== null)
}

test('a microphone that delivers nothing is reported once, until it is heard', () => {
  expect(watched([...Array(20).fill(0), 0.1, ...Array(40).fill(0)])).toEqual([
    [13, 'warn'],
    [20, 'clear'],
  ])
})

test('a microphone that was heard never warns, another one in its place does', () => {
  const levels = [0.1, ...Array(40).fill(0)]
  expect(watched(levels)).toEqual([])
  expect(watched(levels, second => (second < 20 ? 'a' : 'b'))).toEqual([[33, 'warn']])
})
