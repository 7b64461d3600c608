import { beforeEach, expect, test, vi } from 'vitest'
import type { Utterance } from '../../../common/meeting.ts'
import { line } from '../../../tests/support/spoken-lines.ts'
import { LiveLabels } from './live-labels.ts'
import { type LiveEngineDeps, LiveSpeakerEngine } from './live-speaker-engine.ts'

/** Gives all that it was fed to speaker 3. */
const HELPER = `
  const say = report => console.log(JSON.stringify(report))
  let sec = 0
  console.log('no JSON'); say({ type: 'ready', device: 'test' })
  process.stdin.on('data', audio => { sec += audio.length / 32000 })
  process.stdin.on('end', () => { say({ type: 'runs', runs: [[0, sec, 3]], until: sec }); say({ type: 'done' }) })`
/**
 * Mixing down to mono halves this to 32,000 bytes, which the helper counts as one second.
 */
const second = new Uint8Array(64_000)

beforeEach(() => {
  for (const output of ['log', 'warn'] as const) vi.spyOn(console, output).mockReturnValue()
})

/**
 * The default refresh never settles, so the prewarm that a stop schedules never gets as far as
 * starting another helper.
 */
function meeting(changes: Partial<LiveEngineDeps> = {}, script = HELPER) {
  const engine = new LiveSpeakerEngine({
    isSwitchedOn: () => true,
    serverSwitch: { isOn: () => true, refresh: () => new Promise(() => {}) },
    installer: { ready: () => true, ensure: async () => true, state: 'ready' },
    // The script is passed on the command line, so no helper file has to exist.
    command: () => ({ program: process.execPath, args: ['-e', script], env: {} }),
    ...changes,
  })
  const lines: Utterance[] = []
  const states: string[] = []
  const labels = new LiveLabels(engine, {
    line: each => lines.push(each),
    state: state => states.push(state),
  })
  return { engine, labels, lines, states }
}

// One row for each reason to be off: the local flag, the server switch, and no helper for this
// computer.
test.each<Partial<LiveEngineDeps>>([
  { isSwitchedOn: () => false },
  { serverSwitch: { isOn: () => false, refresh: async () => {} } },
  { command: () => null },
])('while it is off, lines pass at once (%#)', changes => {
  const { labels, lines, states } = meeting(changes)
  labels.push(line(1, 0, 1))
  expect([states, lines]).toEqual([['off'], [line(1, 0, 1)]])
})

test('audio from before the model arrived is labelled too', async () => {
  // The test decides when the download ends, so the first batch is certain to be fed while there
  // is no model.
  const download = Promise.withResolvers<boolean>()
  const { engine, labels, lines, states } = meeting({
    installer: { ready: () => false, ensure: () => download.promise, state: 'downloading' },
  })
  const covered: number[] = []
  engine.on('runs', (_, until) => covered.push(until))
  engine.feed(second)
  download.resolve(true)
  // The state turns on when the helper reports that it is ready; starting a process takes time,
  // hence the long timeout.
  await expect.poll(() => states, { timeout: 20_000 }).toEqual(['starting', 'on'])
  engine.feed(second)
  labels.push(line(1, 0, 2))
  await labels.stop()
  // Coverage of 2 s proves that both batches arrived, the kept one and the live one. The runs came
  // during the stop, before the state went off.
  expect([covered, lines.at(-1)?.speaker_id, states.at(-1)]).toEqual([[2], 3, 'off'])
})

// The first helper dies without a word, the second reports an error itself; both must end in the
// failed state.
test.each(['process.exit(2)', `console.log('{"type":"error","message":"too slow"}')`])(
  'no line is lost to a helper that fails: %s',
  async script => {
    const { labels, lines, states } = meeting({}, script)
    labels.push(line(1, 0, 1))
    await expect.poll(() => states, { timeout: 9000 }).toEqual(['starting', 'failed'])
    // The line was held while starting. As no run ever came, the failure gives it back with the
    // service's speaker.
    expect(lines).toEqual([line(1, 0, 1)])
    await labels.stop()
  },
)
