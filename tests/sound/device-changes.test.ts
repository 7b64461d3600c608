/*
 * Plays spoken sentences through a virtual sound server and measures how much of them the system
 * audio capture picks up. `listen` starts the server and the capture, whose samples add up in
 * `energy`; `loudness` clears that sum, speaks once and returns it. The tests compare such sums
 * while outputs and microphones come and go.
 */
import { execFileSync } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { openMonitorCapture } from '../../main/capture/monitor-capture.ts'
import { SystemAudio } from '../../main/capture/system-audio.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

let sound: VirtualSound
let audio: SystemAudio
let energy = 0

async function listen(options?: Parameters<typeof VirtualSound.start>[0]): Promise<void> {
  for (const output of ['log', 'warn'] as const) vi.spyOn(console, output).mockReturnValue()
  sound = await VirtualSound.start(options)
  // Must come before the capture starts, so that it reaches the virtual server and not the
  // computer's own.
  for (const [name, value] of Object.entries(sound.env)) vi.stubEnv(name, value)
  audio = new SystemAudio({
    openCapture: openMonitorCapture,
    displaySleep: { hold: () => {}, release: () => {} },
  })
  const data = (chunk: Uint8Array) => {
    const samples = new DataView(chunk.buffer, chunk.byteOffset, chunk.length)
    // Reads 16-bit little-endian samples, scales them to between -1 and 1 and adds their squares:
    // 16,384 becomes 0.5 and adds 0.25. An odd last byte is skipped.
    for (let at = 0; at + 1 < chunk.length; at += 2) energy += (samples.getInt16(at, true) / 32_768) ** 2
  }
  await audio.startSystemAudio({ data, failed: () => {} })
}
afterEach(async () => {
  audio.stopSystemAudio()
  await sound.close()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

async function loudness(from: 'speaker' | 'microphone', output?: string): Promise<number> {
  // Lets the rest of earlier sounds arrive before the sum is cleared; the wait after the sentence
  // does the same for its own end.
  await sleep(500)
  energy = 0
  await sound.say({ from, voice: 'slt', text: 'Hello.', output })
  await sleep(300)
  return energy
}

test.each(['PulseAudio', 'PipeWire'] as const)(
  'with %s the others are recorded once, whichever output plays or goes, and the user never',
  async server => {
    await listen({ server })
    await expect.poll(() => loudness('speaker')).toBeGreaterThan(1)
    // Measured again after the poll, whose first success may have caught only part of the
    // sentence.
    const once = await loudness('speaker')
    // Rounding allows for small differences but not for a second copy: a sound added to itself has
    // twice the amplitude and four times the energy, and a lost one gives 0.
    const isRecordedOnce = (output?: string) =>
      expect.poll(async () => Math.round((await loudness('speaker', output)) / once)).toBe(1)
    await sound.plugIn('headphones')
    await isRecordedOnce()
    await isRecordedOnce('speaker')
    const outputs = () => execFileSync('pactl', ['list', 'short', 'sinks'], { encoding: 'utf8' })
    // Waits until the unused headphones are asleep, so that the later sentence has to wake them.
    if (server === 'PipeWire')
      await expect.poll(outputs, { timeout: 15_000 }).toMatch(/headphones.*SUSPENDED/)
    await sound.makeDefault('speaker')
    await isRecordedOnce()
    await isRecordedOnce('headphones')
    await sound.makeDefault('headphones')
    await sound.unplug('speaker')
    await isRecordedOnce()
    await sound.plugIn('speaker')
    await sound.unplug('headphones')
    await isRecordedOnce()
    expect(await loudness('microphone')).toBeLessThan(once / 100)
  },
)

test('the others, and only they, stay audible when the user plugs in a first microphone', async () => {
  await listen({ microphone: false })
  await expect.poll(() => loudness('speaker')).toBeGreaterThan(1)
  await sound.plugInMicrophone()
  await expect.poll(() => loudness('speaker')).toBeGreaterThan(1)
  await expect.poll(() => loudness('microphone')).toBe(0)
})
