/*
 * Runs `watchSoundDevices` against a virtual sound server with real `pactl` and `pacat` programs.
 * Each test gets a server of its own, reached through environment variables, and modules are
 * loaded into it to build outputs that pass their sound on.
 */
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
  // The first answer settles the promise; `stop` then ends the subscription.
  const { stop } = watchSoundDevices(resolve, reject)
  const { outputs } = await promise
  stop()
  return outputs.map(({ monitor }) => monitor.replace('.monitor', '')).sort()
}

test('what a call plays is recorded once wherever it plays, and the own voice never with it', async () => {
  pactl('load-module', 'module-null-sink', 'sink_name=headphones')
  pactl('load-module', 'module-null-sink', 'sink_name=shared')
  // What plays to `shared` is heard at `speaker` too, so recording both would give it twice.
  pactl('load-module', 'module-loopback', 'source=shared.monitor', 'sink=speaker')
  pactl('load-module', 'module-remap-sink', 'sink_name=filter', 'master=speaker')
  // programs record its monitor
  pactl('load-module', 'module-null-sink', 'sink_name=filtered-voice')
  // Only the server plays to this output, and what it plays is the microphone, so it must not be
  // recorded.
  pactl('load-module', 'module-loopback', 'source=microphone', 'sink=filtered-voice')
  for (const standard of ['speaker', 'filter']) {
    pactl('set-default-sink', standard)
    for (const playedTo of ['speaker', 'headphones', 'shared', 'filter', 'mouth']) {
      const player = spawn('pacat', [`--device=${playedTo}`, '/dev/zero'])
      // Looking before the server lists the player would test the state without it.
      await vi.waitUntil(() => pactl('list', 'sink-inputs').includes('application.name = "pacat"'))
      const told = `${standard}, played to ${playedTo}`
      expect(await recorded(), told).toEqual(['headphones', 'speaker'])
      player.kill()
      // Otherwise the next round could take this player for its own and look too early.
      await vi.waitUntil(() => !pactl('list', 'sink-inputs').includes('application.name = "pacat"'))
    }
  }
})
