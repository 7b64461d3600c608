/*
 * Checks which text each pair of side states gives, and when a watch tells it. With both sides
 * missing the common text wins, even over a muted microphone, which alone gives none. The watch
 * gets its time as an argument, so the test runs through seconds without waiting.
 */
import { expect, test } from 'vitest'
import type { TextKey } from '../texts/dictionary.ts'
import { ProblemWatch, type SoundSides, soundProblem } from './sound-problem.ts'

test.each<[SoundSides['microphone'], SoundSides['system'], TextKey | null]>([
  [null, null, null],
  ['gone', null, 'capture.micDisconnected'],
  ['silent', null, 'capture.micSilent'],
  ['muted', null, null],
  [null, 'gone', 'capture.systemAudioStopped'],
  ['muted', 'gone', 'capture.nothingRecorded'],
  ['gone', 'gone', 'capture.nothingRecorded'],
  ['silent', 'neverHeard', 'capture.nothingRecorded'],
])('microphone %s, computer %s: %s', (microphone, system, expected) => {
  expect(soundProblem({ microphone, system })).toBe(expected)
})

test('a problem is told once it lasts, and nothing that has passed stays told', () => {
  const told: Array<[second: number, problem: TextKey | null]> = []
  let second = 0
  const watch = new ProblemWatch(problem => told.push([second, problem]))
  const seen: Array<[TextKey | null, seconds: number]> = [
    [null, 2],
    ['capture.micDisconnected', 2],
    ['capture.nothingRecorded', 5],
    ['capture.micDisconnected', 5],
    [null, 5],
  ]
  for (const [problem, seconds] of seen) {
    // One look a second: the problems begin at seconds 2, 4 and 9, and the quiet at 14.
    for (const end = second + seconds; second < end; second++) watch.look(problem, 1000 * second)
  }
  // The first problem lasts only 2 seconds and is never told, nor is its end. The next starts at 4
  // and is told at 8, once 4000 ms have passed.
  expect(told).toEqual([
    [8, 'capture.nothingRecorded'],
    [9, null],
    [13, 'capture.micDisconnected'],
    [14, null],
  ])
})
