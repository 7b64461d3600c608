import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { openMonitorCapture } from '../../main/capture/monitor-capture.ts'
import { SystemAudio } from '../../main/capture/system-audio.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

test.each([
  { device: 'headphones', microphone: true, plugIn: (sound: VirtualSound) => sound.plugInHeadphones() },
  {
    device: 'a first microphone',
    microphone: false,
    plugIn: (sound: VirtualSound) => sound.plugInMicrophone(),
  },
])(
  'the others, and only they, stay audible when the user plugs in $device',
  async ({ microphone, plugIn }) => {
    for (const output of ['log', 'warn'] as const) vi.spyOn(console, output).mockReturnValue()
    const sound = await VirtualSound.start({ microphone })
    for (const [name, value] of Object.entries(sound.env)) vi.stubEnv(name, value)
    const audio = new SystemAudio({
      openCapture: openMonitorCapture,
      displaySleep: { hold: () => {}, release: () => {} },
    })
    let isHeard = false
    const data = (chunk: Uint8Array) => {
      isHeard ||= Buffer.from(chunk).some(byte => byte !== 0)
    }
    const hears = async (from: 'speaker' | 'microphone') => {
      await sleep(500)
      isHeard = false
      await sound.say({ from, voice: 'slt', text: 'Hello.' })
      return isHeard
    }
    try {
      await audio.startSystemAudio({ data, failed: () => {} })
      await expect.poll(() => hears('speaker')).toBe(true)
      await plugIn(sound)
      await expect.poll(() => hears('speaker')).toBe(true)
      await expect.poll(() => hears('microphone')).toBe(false)
    } finally {
      audio.stopSystemAudio()
      await sound.close()
      vi.unstubAllEnvs()
      vi.restoreAllMocks()
    }
  },
)
