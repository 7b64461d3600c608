/*
 * Plays crashes, reloads and closings to `Windows` with made-up windows and a clock that is moved
 * by hand. Each row lists the steps and what a listening page must have heard at the end: once
 * that its recording ended, or nothing. A second test checks that recovery runs after a window
 * closes.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Desktop } from '../../platform/desktop.ts'
import { Windows } from './windows.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

type Step = 'record' | 'loaded' | 'gone' | 'closed' | 'later'

test.each<[string, Step[], told: string[]]>([
  ['a crash', ['record', 'gone', 'loaded'], ['error:critical']],
  ['a crash without a recording', ['gone', 'loaded'], []],
  ['a reload', ['record', 'loaded'], ['error:critical']],
  ['three reloads', ['record', 'loaded', 'loaded', 'later', 'loaded'], ['error:critical']],
  ['a crash of the page that came back', ['record', 'gone', 'loaded', 'gone', 'loaded'], ['error:critical']],
  ['a crash after which the window stays empty', ['record', 'gone'], []],
  ['closing the window', ['record', 'closed', 'loaded'], []],
])('%s: a page that listens is told once that its recording ended', async (_, steps, told) => {
  let recordingId: string | null = null
  let listens = true
  const heard: string[] = []
  const createWindow = () =>
    Object.assign(new EventEmitter(), {
      show: async () => {},
      reload: async () => {},
      send: (channel: string) => listens && heard.push(channel),
    })
  const windows = new Windows({ createWindow } as unknown as Desktop, [], {
    activeRecordingId: () => recordingId,
    clearActiveRecordingId: () => {
      recordingId = null
    },
    stopCaptures: () => {},
    recoverOrphanedPartials: async () => {},
  })
  // Asked for anew before each event, as after 'closed' the window to talk to may be a new one.
  const open = async () => {
    await windows.showMainWindow()
    return windows.mainWindow as unknown as EventEmitter
  }
  ;(await open()).emit('loaded')
  await vi.advanceTimersByTimeAsync(10_000)
  for (const step of steps) {
    if (step === 'record') recordingId = 'm1'
    else if (step === 'later') await vi.advanceTimersByTimeAsync(10_000)
    else (await open()).emit(step, 'crashed')
    // A crashed page hears nothing, not even while the next 'loaded' event is being handled; it
    // listens again just after. So a message sent right in that event is lost, and the row fails.
    listens = step !== 'gone'
    await vi.advanceTimersByTimeAsync(1000)
  }
  // Leaves time for a repeated message, which the exact comparison would show.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(heard).toEqual(told)
})

test('a meeting that could not be saved is recovered once the window is closed', async () => {
  const recoverOrphanedPartials = vi.fn(async () => {})
  const window = Object.assign(new EventEmitter(), { show: async () => {} })
  const windows = new Windows({ createWindow: () => window } as unknown as Desktop, [], {
    activeRecordingId: () => null,
    clearActiveRecordingId: () => {},
    stopCaptures: () => {},
    recoverOrphanedPartials,
  })
  await windows.showMainWindow()
  // No recording is active here, yet recovery has to run, and just once in the ten seconds that
  // follow.
  window.emit('closed')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(recoverOrphanedPartials).toHaveBeenCalledOnce()
})
