/*
 * Runs the supervisor against made-up child processes and a fake clock. The setup's spawn hands
 * out event emitters with streams, and the returned functions print to the newest child or make it
 * exit. The tests cover how output is cut into events and how the restart delay grows and resets.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import { afterEach, expect, test, vi } from 'vitest'
import { HelperSupervisor } from './supervisor.ts'

afterEach(() => vi.useRealTimers())

function supervise() {
  vi.useFakeTimers()
  const children: ChildProcessWithoutNullStreams[] = []
  const onEvent = vi.fn()
  const spawn = () => {
    const streams = {
      stdin: new PassThrough(),
      stdout: new PassThrough(),
      stderr: new PassThrough(),
      kill: () => {},
    }
    // The newest child goes to the front, so index 0 is the one now running.
    children.unshift(Object.assign(new EventEmitter(), streams) as never)
    return children[0]!
  }
  const supervisor = new HelperSupervisor({ spawn, onEvent, onStatus: () => {} })
  supervisor.start()
  const restartDelay = () => {
    // Running the timers moves the fake clock to the restart, so the difference is the delay
    // itself.
    const exitedAt = Date.now()
    children[0]?.emit('exit')
    vi.runAllTimers()
    return Date.now() - exitedAt
  }
  return {
    supervisor,
    onEvent,
    restartDelay,
    print: (chunk: string) => children[0]?.stdout.emit('data', chunk),
  }
}

test('events arrive once each, however the chunks fall, and bad lines are dropped', () => {
  const { onEvent, print } = supervise()
  // The first two lines are dropped, and the unknown action in the third becomes hold. The fourth
  // breaks off inside a word and is completed by the next chunk.
  print('nonsense\n{"evt":"keyDown"}\n{"evt":"keyDown","t":1,"action":"?"}\n{"evt":"insertFail')
  print('ed","id":2,"reason":"targetChanged"}\n')
  expect(onEvent.mock.calls.flat()).toEqual([
    { evt: 'keyDown', t: 1, action: 'hold' },
    { evt: 'insertFailed', id: 2, reason: 'noField' },
  ])
})

test('restarts wait longer and longer, until the helper has run for a minute', () => {
  const { restartDelay, print } = supervise()
  // None of these helpers reported ready, so the count isn't reset and the last delay repeats.
  expect(Array.from({ length: 7 }, restartDelay)).toEqual([500, 1000, 2000, 5000, 10_000, 30_000, 30_000])
  print('{"evt":"ready","version":1}\n')
  vi.advanceTimersByTime(61_000)
  expect(restartDelay()).toBe(500)
})
