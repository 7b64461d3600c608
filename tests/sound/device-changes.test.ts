import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { openMonitorCapture } from '../../main/capture/monitor-capture.ts'
import { SystemAudio } from '../../main/capture/system-audio.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

let sound: VirtualSound
let audio: SystemAudio
let isHeard = false

async function listen(options?: { microphone: boolean }): Promise<void> {
  for (const output of ['log', 'warn'] as const) vi.spyOn(console, output).mockReturnValue()
  sound = await VirtualSound.start(options)
  for (const [name, value] of Object.entries(sound.env)) vi.stubEnv(name, value)
  audio = new SystemAudio({
    openCapture: openMonitorCapture,
    displaySleep: { hold: () => {}, release: () => {} },
  })
  const data = (chunk: Uint8Array) => {
    isHeard ||= Buffer.from(chunk).some(byte => byte !== 0)
  }
  await audio.startSystemAudio({ data, failed: () => {} })
}
afterEach(async () => {
  audio.stopSystemAudio()
  await sound.close()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

async function hears(from: 'speaker' | 'microphone', output?: string): Promise<boolean> {
  await sleep(500)
  isHeard = false
  await sound.say({ from, voice: 'slt', text: 'Hello.', output })
  return isHeard
}

test.each([
  { device: 'headphones', microphone: true, plugIn: () => sound.plugInHeadphones() },
  { device: 'a first microphone', microphone: false, plugIn: () => sound.plugInMicrophone() },
])(
  'the others, and only they, stay audible when the user plugs in $device',
  async ({ microphone, plugIn }) => {
    await listen({ microphone })
    await expect.poll(() => hears('speaker')).toBe(true)
    await plugIn()
    await expect.poll(() => hears('speaker')).toBe(true)
    await expect.poll(() => hears('microphone')).toBe(false)
  },
)

test('a call is heard on an output that is not the default, and the user is not when that one is gone', async () => {
  await listen()
  await sound.plugInHeadphones()
  await expect.poll(() => hears('speaker', 'speaker')).toBe(true)
  await sound.unplugSpeaker()
  await expect.poll(() => hears('speaker')).toBe(true)
  await expect.poll(() => hears('microphone')).toBe(false)
})
