/*
 * Runs the freeze watch on fake timers against a stand-still clock, and counts how often it wakes
 * the sound.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { watchForFreeze } from './freeze-watch.ts'

beforeEach(() => {
  vi.useFakeTimers()
  for (const kind of ['error', 'info'] as const) vi.spyOn(console, kind).mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('sound that stands still is woken once, but not in a pause', async () => {
  const resume = vi.fn(async () => {})
  const context = { currentTime: 0, state: 'running', resume }
  let isPaused = true
  const stop = watchForFreeze(
    context as unknown as AudioContext,
    () => isPaused,
    () => '',
  )
  const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
  await pass(60)
  isPaused = false
  // The checks at 2, 4 and 6 s see a stall of 4 s at most; the one at 8 s wakes it.
  await pass(6)
  expect(resume).not.toHaveBeenCalled()
  await pass(60)
  expect(resume).toHaveBeenCalledOnce()
  // One step of the clock ends the first stall, so the next one is woken again.
  context.currentTime = 1
  await pass(60)
  expect(resume).toHaveBeenCalledTimes(2)
  stop()
})
