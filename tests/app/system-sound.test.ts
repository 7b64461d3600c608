/*
 * Speech is played into a virtual microphone and a virtual speaker, and the app must hear each on
 * its own side, with and without a window. `listen` installs a level meter in the page, and
 * `during` resets it, waits for the speech and names the sides that were loud. `listen` has to run
 * first, because `during` reads the global it creates.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, launchApp, withDisplay } from '../support/launch.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn
declare const heard: { microphone: number; speaker: number }

let screen: { display: string; close: () => void }
beforeAll(async () => {
  screen = await withDisplay()
})
afterAll(() => screen.close())

/** From now on `heard` holds the loudest sample of each side since it was last looked at. */
async function listen({ page }: App): Promise<void> {
  await page.evaluate(async () => {
    const heard = { microphone: 0, speaker: 0 }
    // The meter's callbacks hold this very object, which is why `during` resets its fields instead
    // of replacing it.
    Object.assign(globalThis, { heard })
    const context = new AudioContext({ sampleRate: 16_000 })
    const analyser = context.createAnalyser()
    context
      .createMediaStreamSource(await navigator.mediaDevices.getUserMedia({ audio: true }))
      .connect(analyser)
    // The default window of 2048 samples lasts 128 ms at 16 kHz, so looking every 50 ms misses
    // nothing.
    const samples = new Float32Array(analyser.fftSize)
    setInterval(() => {
      analyser.getFloatTimeDomainData(samples)
      heard.microphone = Math.max(heard.microphone, ...samples.map(Math.abs))
    }, 50)
    pellwyn.systemAudio.onData(({ chunk: { buffer, byteOffset, byteLength } }) => {
      const view = new DataView(buffer, byteOffset, byteLength)
      for (let at = 0; at < byteLength; at += 2) {
        // Samples are little-endian 16-bit integers scaled to the range 0 to 1: -16384 becomes
        // 0.5.
        heard.speaker = Math.max(heard.speaker, Math.abs(view.getInt16(at, true)) / 32_768)
      }
    })
    await pellwyn.systemAudio.start()
  })
}

/** Which sides made a sound while that happened. */
async function during({ page }: App, work: Promise<unknown>): Promise<string[]> {
  await page.evaluate(() => Object.assign(heard, { microphone: 0, speaker: 0 }))
  await work
  await sleep(500)
  const levels = await page.evaluate(() => Object.entries(heard))
  // Levels up to 0.01 count as silence: 0.3 and 0.004 give `['microphone']`.
  return levels.filter(([, level]) => level > 0.01).map(([side]) => side)
}

test.each(['without a window', 'in a real window'])(
  'the user and the others are heard apart, %s',
  async kind => {
    const headless = kind === 'without a window'
    const sound = await VirtualSound.start()
    const app = await launchApp({ headless, env: { ...sound.env, DISPLAY: screen.display } })
    try {
      await listen(app)
      const pause = () => sleep(500)
      await pause()
      expect(await during(app, pause())).toEqual([])
      const user = sound.say({ from: 'microphone', voice: 'rms', text: 'I am the user.' })
      expect(await during(app, user)).toEqual(['microphone'])
      await pause()
      const other = sound.say({ from: 'speaker', voice: 'slt', text: 'And I am calling.' })
      expect(await during(app, other)).toEqual(['speaker'])
    } finally {
      await app.discard()
      await sound.close()
    }
  },
)
