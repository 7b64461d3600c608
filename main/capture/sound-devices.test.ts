import { execFileSync, spawn } from 'node:child_process'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { VirtualSound } from '../../tests/support/virtual-sound.ts'
import { type SoundDevices, watchSoundDevices } from './sound-devices.ts'

let sound: VirtualSound
beforeEach(async () => {
  sound = await VirtualSound.start()
  for (const [name, value] of Object.entries(sound.env)) vi.stubEnv(name, value)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await sound.close()
})

const pactl = (...args: string[]) => execFileSync('pactl', args, { encoding: 'utf8' })

async function recorded(): Promise<string[]> {
  const { promise, resolve, reject } = Promise.withResolvers<SoundDevices>()
  const stop = watchSoundDevices(resolve, reject)
  const { played } = await promise
  stop()
  return played.map(({ monitor }) => monitor.replace('.monitor', '')).sort()
}

test('what a call plays is recorded once, and the own voice never with it', async () => {
  pactl('load-module', 'module-null-sink', 'sink_name=headphones')
  pactl('load-module', 'module-null-sink', 'sink_name=shared')
  pactl('load-module', 'module-loopback', 'source=shared.monitor', 'sink=speaker')
  pactl('load-module', 'module-remap-sink', 'sink_name=filter', 'master=speaker')
  const cases: Array<[standard: string, playedTo: string, recorded: string[]]> = [
    ['speaker', 'speaker', ['speaker']],
    ['speaker', 'headphones', ['headphones', 'speaker']],
    ['speaker', 'shared', ['speaker']],
    ['speaker', 'filter', ['speaker']],
    ['filter', 'speaker', ['speaker']],
    ['speaker', 'mouth', ['speaker']],
  ]
  for (const [standard, playedTo, expected] of cases) {
    pactl('set-default-sink', standard)
    const player = spawn('pacat', [`--device=${playedTo}`, '/dev/zero'])
    await vi.waitUntil(() => pactl('list', 'sink-inputs').includes('application.name = "pacat"'))
    expect(await recorded(), `${standard}, played to ${playedTo}`).toEqual(expected)
    player.kill()
    await vi.waitUntil(() => !pactl('list', 'sink-inputs').includes('application.name = "pacat"'))
  }
})
