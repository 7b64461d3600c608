/*
 * Runs AppUpdater together with the real DownloadSupervisor on fake time, with only the source,
 * the push channel and the recording flag replaced. Each test supplies its own download function
 * and then looks at what was pushed or at what current() returns. The check and the timers are
 * awaited together, because checkForUpdates settles only once the download has ended, and that may
 * need the timers to advance.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NotInstallableError } from '../../platform/updates/auto-updater.ts'
import { AppUpdater, type AppUpdaterDeps } from './app-updater.ts'

beforeEach(() => {
  vi.useFakeTimers()
  for (const output of ['log', 'warn', 'error'] as const) vi.spyOn(console, output).mockReturnValue()
})
afterEach(() => vi.useRealTimers())

function start(download: AppUpdaterDeps['source']['download'], isRecording = false) {
  const pushed: unknown[][] = []
  const info = {
    version: '2.0.0',
    releaseNotes: [{ note: 'New' }, { note: '[REQUIRED]' }],
    file: { url: '', size: 9, sha256: '' },
  }
  const updater = new AppUpdater({
    source: { check: async () => info, download },
    notify: (channel: string, payload?: unknown) => void pushed.push([channel, payload]),
    isRecording: () => isRecording,
  })
  return { updater, pushed }
}

// The stall limit is 45 s but is polled every 2 s, so it is noticed at 46 s. With a wait of 5 s
// the second try starts at 51; that one stalls at 97, and 15 s later the third starts at 112.
test('a download that never grows is tried three times, and a later request starts anew', async () => {
  const starts: number[] = []
  const began = Date.now()
  const { updater, pushed } = start((_, signal) => {
    starts.push((Date.now() - began) / 1000)
    return new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('aborted'))))
  })
  await Promise.all([updater.checkForUpdates(), vi.runAllTimersAsync()])
  expect(starts).toEqual([0, 51, 112])
  expect(pushed.slice(-2)).toEqual([
    ['updater:status', { phase: 'stalled', attempt: 3, maxAttempts: 3 }],
    ['updater:error', { message: 'Update download stalled: no data received for 45 s' }],
  ])
  // The two simultaneous requests share one run, which adds three starts rather than six.
  await Promise.all([updater.downloadUpdate(), updater.downloadUpdate(), vi.runAllTimersAsync()])
  expect(starts).toHaveLength(6)
})

test('where the folder may not be changed, one attempt is enough', async () => {
  const download = vi.fn(() => Promise.reject(new NotInstallableError('no')))
  const { updater } = start(download)
  await Promise.all([updater.checkForUpdates(), vi.runAllTimersAsync()])
  expect(download).toHaveBeenCalledOnce()
  // for a page that opens only now
  expect(updater.current()).toMatchObject([
    { type: 'available', required: true },
    { type: 'error', message: 'no' },
  ])
})

test('a slow unpacking is no stall, and during a recording the page hears nothing until it stops', async () => {
  const { updater, pushed } = start(async (_, signal, report) => {
    report(9, 9)
    await new Promise(resolve => setTimeout(resolve, 600_000))
    signal.throwIfAborted()
  }, true)
  await Promise.all([updater.checkForUpdates(), vi.runAllTimersAsync()])
  expect(pushed).toEqual([])
  updater.onRecordingStopped()
  // The second call must push nothing, as the first has emptied the deferred prompts.
  updater.onRecordingStopped()
  expect(pushed).toMatchObject([
    ['updater:available', { required: true }],
    ['updater:downloaded', { version: '2.0.0', required: true }],
  ])
})
