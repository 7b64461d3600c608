/*
 * Checks the capture of the computer's sound, from the timing of restarts up to real child
 * processes. Shell scripts in a temporary folder take the place of the outside programs, and each
 * start leaves a line in one shared log, from which the tests read what ran, how often and with
 * which arguments. A helper joins a SystemAudio to mocks and collects the sound as text. The
 * restart timing runs on fake timers; where a child process is involved the tests poll in real
 * time, because its output comes whenever the system gets to it.
 */
import { accessSync, chmodSync, constants, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DisplaySleepBlocker } from '../../platform/display-sleep.ts'
import type { OpenCapture } from './capture-program.ts'
import { TAP_PROGRAM } from './capture-subsystem.ts'
import { openMonitorCapture } from './monitor-capture.ts'
import { SystemAudio } from './system-audio.ts'
import { SystemAudioSupervisor } from './system-audio-supervisor.ts'
import { tapCapture, wrongSampleRate } from './tap-capture.ts'

let folder: string
/**
 * Read once at load, before a test changes it, so that `afterEach` puts the same value back each
 * time.
 */
const path = process.env.PATH

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrine-sound-'))
  // The folder comes first so that a script wins over an installed program of the same name. The
  // rest has to stay, because the scripts themselves call sleep, grep and cat.
  process.env.PATH = `${folder}:${path}`
  for (const output of ['log', 'warn', 'error'] as const) vi.spyOn(console, output).mockReturnValue()
})
afterEach(() => {
  process.env.PATH = path
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

/** A shell script in place of an outside program; each start adds its arguments to the file "starts". */
function program(name: string, script: string): string {
  const file = join(folder, name)
  // The start is logged before the script's own lines run, so a program that ends at once is
  // counted too, and a script can count its own start.
  writeFileSync(file, `#!/bin/sh\necho "$@" >> ${folder}/starts\n${script}\n`)
  chmodSync(file, 0o755)
  return file
}
/**
 * Throws while no program has run yet, as the file isn't there; inside `vi.waitFor` that only
 * means another try.
 */
const starts = () => readFileSync(join(folder, 'starts'), 'utf8').trim().split('\n')

function listen(openCapture: OpenCapture | null) {
  const heard: string[] = []
  const displaySleep = { hold: vi.fn(), release: vi.fn() }
  const failed = vi.fn()
  const audio = new SystemAudio({ openCapture, displaySleep })
  const data = (chunk: Uint8Array) => {
    if (chunk.length) heard.push(Buffer.from(chunk).toString())
  }
  const start = () => audio.startSystemAudio({ data, failed })
  return { audio, start, heard, failed, displaySleep }
}

test('a capture is started again five times in a minute, then the window hears that it ended and it is tried less often', async () => {
  vi.useFakeTimers()
  const restart = vi.fn(async () => {})
  const giveUp = vi.fn()
  const supervisor = new SystemAudioSupervisor(restart, giveUp)
  supervisor.reset()
  for (let i = 1; i <= 5; i++) {
    // Each report leads to one restart 500 ms later: none at 499, one at 500. Five rounds take 2.5
    // s, well within the minute.
    supervisor.report('parec-exit')
    vi.advanceTimersByTime(499)
    expect(restart).toHaveBeenCalledTimes(i - 1)
    vi.advanceTimersByTime(1)
    expect(restart).toHaveBeenCalledTimes(i)
  }
  // The sixth report within the minute gives up and turns to the slow pace: the next try comes
  // after 10 s instead of 500 ms.
  supervisor.report('parec-exit')
  expect(giveUp).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(9_999)
  expect(restart).toHaveBeenCalledTimes(5)
  vi.advanceTimersByTime(1)
  expect(restart).toHaveBeenCalledTimes(6)
  supervisor.report('parec-exit')
  expect(giveUp).toHaveBeenCalledTimes(1)

  // The report above left a slow try waiting. The reset has to cancel it, so the count stays at 6.
  supervisor.reset()
  vi.advanceTimersByTime(10_000)
  expect(restart).toHaveBeenCalledTimes(6)

  // A restart that fails counts as another end, so one report is enough for five tries, 6 + 5 =
  // 11, and a second giving up. The async variant lets each rejection settle before the next timer
  // is due.
  restart.mockRejectedValue(new Error('gone'))
  supervisor.report('parec-exit')
  await vi.advanceTimersByTimeAsync(5000)
  expect(restart).toHaveBeenCalledTimes(11)
  expect(giveUp).toHaveBeenCalledTimes(2)
})

test('on Linux the monitor of the output is recorded, again after its program ended, until it is stopped', async () => {
  program(
    'pactl',
    `case "$*" in info) echo "Default Sink: out";; list) printf 'Sink #7\\n\\tName: out\\n\\tMonitor Source: out.monitor\\n';; subscribe) exec sleep 30;; esac`,
  )
  // pactl writes to the same log, so parec is told apart by its first argument. The parec script
  // counts these lines too: the first run finds only its own and ends after 0.4 s, a later one
  // finds more and stays.
  const recordings = () => starts().filter(line => line.startsWith('--format'))
  // only the first one ends by itself
  program(
    'parec',
    `printf sound; [ $(grep -c ^--format ${folder}/starts) -gt 1 ] && exec sleep 30; sleep 0.4`,
  )
  const { audio, start, heard, displaySleep } = listen(openMonitorCapture)
  await start()
  expect(displaySleep.hold).toHaveBeenCalledTimes(1)
  await vi.waitFor(() => expect(heard).toEqual(['sound', 'sound']), 3000)
  expect(recordings()[0]).toBe(
    '--format=s16le --rate=16000 --channels=1 --latency-msec=100 --raw --device=out.monitor --property=node.dont-reconnect=true --property=node.passive=true',
  )
  await audio.restartSystemAudioAfterResume()
  await vi.waitFor(() => expect(recordings()).toHaveLength(3))
  audio.stopSystemAudio()
  expect(displaySleep.release).toHaveBeenCalled()
  // Without a listener the resume returns before it starts anything, so the count stays at 3.
  await audio.restartSystemAudioAfterResume()
  expect(recordings()).toHaveLength(3)
  // only the first one that ended by itself was to be started again
  expect(console.warn).toHaveBeenCalledTimes(1)
})

test('without its program the start fails at once in words that help, and holds nothing', async () => {
  // Only the empty folder is left, so the programs are missing even on a machine that has them
  // installed.
  process.env.PATH = folder
  const { start, failed, displaySleep } = listen(openMonitorCapture)
  await expect(start()).rejects.toThrow('Install the package "pulseaudio-utils"')
  expect(console.error).toHaveBeenCalledWith(expect.stringContaining('pulseaudio-utils'))
  // The display was held before the capture was tried; the failed start has to let it go again.
  expect(displaySleep.release).toHaveBeenCalled()
  expect(console.warn).not.toHaveBeenCalled()
  expect(failed).not.toHaveBeenCalled()
})

test('where the page hears the computer by itself, the start is refused', async () => {
  const { start, displaySleep } = listen(null)
  await expect(start()).rejects.toThrow('main-process system audio is macOS/Linux only')
  expect(displaySleep.hold).not.toHaveBeenCalled()
})

test('the tap of macOS has started once it says so, and failed when it ends before', async () => {
  const running = program('tap', `echo '{"message_type":"stream_start"}' >&2; printf sound; exec sleep 30`)
  const { audio, start, heard } = listen(tapCapture(running))
  await start()
  await vi.waitFor(() => expect(heard).toEqual(['sound']))
  audio.stopSystemAudio()
  expect(starts()).toEqual(['--sample-rate 16000 --chunk-duration 0.1'])

  // Both end before the tap was running, so they reject the start instead of reporting an end. A
  // file that doesn't exist gives an `error` event from spawn, not an exit code.
  await expect(listen(tapCapture(program('refused', 'exit 3'))).start()).rejects.toThrow('code 3')
  await expect(listen(tapCapture(join(folder, 'missing'))).start()).rejects.toThrow('ENOENT')
})

test('the tap of macOS comes with the application', () => accessSync(TAP_PROGRAM, constants.X_OK))

test.each([
  ['{"data":{"target_sample_rate":48000}}', 48_000],
  ['{"data":{"target_sample_rate":16000.0}}', null],
  ['{"data":{"message":"ready"}}', null],
])('a tap that records at another rate is noticed: %s', (line, rate) => {
  expect(wrongSampleRate(line)).toBe(rate)
})

test('the display blocker lasts from hold to release, and a missing one is told once', async () => {
  const hold = program('hold', `cat; echo released >> ${folder}/starts`)
  const blocker = new DisplaySleepBlocker([hold, 'awake'])
  blocker.hold()
  // A second hold while the first lasts starts no second program: "awake" is logged once.
  blocker.hold()
  await vi.waitFor(() => expect(starts()).toEqual(['awake']))
  // cat returns when its input closes, and only then is "released" written; a shell that was
  // killed outright would leave no such line.
  blocker.release()
  await vi.waitFor(() => expect(starts()).toEqual(['awake', 'released']))

  const missing = new DisplaySleepBlocker([join(folder, 'missing')])
  for (let i = 0; i < 2; i++) {
    missing.hold()
    await vi.waitFor(() => expect(console.warn).toHaveBeenCalled())
    // In the second round the first warning already satisfies the wait above, so this pause gives
    // an unwanted second one time to appear.
    await new Promise(resolve => setTimeout(resolve, 50))
    missing.release()
  }
  expect(console.warn).toHaveBeenCalledTimes(1)
})
