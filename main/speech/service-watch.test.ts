/*
 * Feeds a connection watch simulated seconds of speech and checks when, and with which words, it
 * asks for a replacement. Each case differs only in how the service answers, and time is passed in
 * as numbers, so ten simulated minutes need no waiting.
 */
import { expect, test } from 'vitest'
import { ServiceWatch } from './service-watch.ts'

/** Sends a second of speech each second and lets the service answer; when was the connection complained about? */
function complaints(seconds: number, answer: (watch: ServiceWatch, second: number) => void): string[] {
  const watch = new ServiceWatch()
  const told: string[] = []
  for (let second = 1; second <= seconds; second++) {
    watch.sent(1000, second * 1000)
    watch.voiced(1000)
    answer(watch, second)
    const complaint = watch.complaint(second * 1000)
    if (!complaint) continue
    told.push(`${second}: ${complaint}`)
    // Clears the counts as a replaced connection would; otherwise a stall would be reported again
    // each second. The longer no-words limit survives this.
    watch.newConnection()
  }
  return told
}

test('a service that keeps up and finds words is left alone', () => {
  const told = complaints(600, (watch, second) => {
    watch.answered(second * 1000 - 300, true)
    watch.foundWord()
  })
  expect(told).toEqual([])
})

test('silence after sound is a stall, unless tokens come without a time', () => {
  expect(complaints(10, () => {})).toEqual(['9: no progress for 8s'])
  expect(complaints(10, watch => watch.answered(undefined, true))).toEqual([])
  // The first 0 counts as progress, the repeated one doesn't, so waiting starts at second 2 rather
  // than 1.
  expect(complaints(10, watch => watch.answered(0, true))).toEqual(['10: no progress for 8s'])
})

test('more than 15 s behind is too slow once it lasts', () => {
  // The lag passes 15 s at second 31 (15.5 s) and has lasted 5 s at 36.
  const half = complaints(40, (watch, second) => watch.answered(second * 500, true))
  expect(half).toEqual(['36: 18s behind for 5s'])
})

test('speech without a word is music perhaps: each new connection gets more time, until a word comes', () => {
  let heard = 0
  const told = complaints(480, (watch, second) => {
    watch.answered(heard++ * 1000, false)
    if (second === 350) watch.foundWord()
  })
  // Limits of 60, 120 and 120 s; the word at 350 restores 60, hence 410.
  expect(told.map(complaint => Number.parseInt(complaint, 10))).toEqual([60, 180, 300, 410])
})
