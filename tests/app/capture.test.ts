/*
 * Records meetings against a virtual sound system and checks what is heard, what is saved and when
 * a meeting ends. Each test gets a fresh sound system, and launches its own app, mostly through
 * startMeeting, before a helper may touch the page. The helpers drive the sound with pactl and
 * spoken text, and savedRecording ends the meeting and returns its file.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import { signUp } from '../support/seed.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

/**
 * Bytes in one frame of the recording. A frame lasts 36 ms, so 100 frames are 57,600 bytes and 3.6
 * seconds.
 */
const MP3_FRAME = 576

let sound: VirtualSound
let app: App
beforeEach(async () => {
  sound = await VirtualSound.start()
})
// The app goes first because it is still using the sound system.
afterEach(async () => {
  await app.discard()
  await sound.close()
})

async function startMeeting(): Promise<void> {
  app = await launchApp({ env: sound.env })
  await signUp(app.page, 'ada@example.com')
  await app.page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await app.page.getByRole('button', { name: 'Pause' }).waitFor()
}

/**
 * The file is read once the store is idle again, when saving is over. A test records one meeting,
 * so the first folder is the right one; with none, reading fails and so does the test.
 */
async function savedRecording(): Promise<Buffer> {
  await app.page.getByRole('button', { name: 'Stop' }).click()
  await app.page.waitForFunction(() => __meetingStore.getState().state === 'idle')
  const library = join(app.profile, 'Documents', 'Tavrine')
  return readFileSync(join(library, readdirSync(library)[0] ?? '', 'audio.mp3'))
}

function unplugMicrophone(): void {
  pactl('unload-module', 'module-remap-source')
}

/**
 * The new source repeats what is played into "mouth", so speech sent there arrives as if spoken
 * into a microphone.
 */
function plugInMicrophone(): void {
  pactl('load-module', 'module-remap-source', 'master=mouth.monitor', 'source_name=microphone')
}

function pactl(...args: string[]): void {
  execFileSync('pactl', args, { env: { ...process.env, ...sound.env } })
}

/** The sides that the meeting hears while somebody speaks on that side. */
async function heardFrom(from: 'microphone' | 'speaker'): Promise<string[]> {
  // Speech and measuring run side by side: every 50 ms the louder of the old and new level is kept
  // for each side. Peaks of 0.3 for mic and 0.01 for system, for example, give just "mic".
  const spoken = sound.say({ from, voice: 'rms', text: 'Can you hear me on this side?' })
  const loudest = { mic: 0, system: 0 }
  const watch = setInterval(async () => {
    const level = await app.page.evaluate(() => __meetingStore.getState().audioLevel)
    loudest.mic = Math.max(loudest.mic, level.mic)
    loudest.system = Math.max(loudest.system, level.system)
  }, 50)
  await spoken
  clearInterval(watch)
  return Object.entries(loudest).flatMap(([side, level]) => (level > 0.05 ? [side] : []))
}

// The second case closes the page's first worker in the middle of the recording, and the file has
// to meet the same checks.
test.each([
  ['', () => {}],
  [', also when its encoder dies', () => app.page.workers()[0]?.evaluate(() => close())],
])('a recording leaves out its pauses, and its file says how long it is%s', async (_, disturb) => {
  await startMeeting()
  const startedAt = Date.now()
  await sleep(2000)
  await disturb()
  await app.page.getByRole('button', { name: 'Pause' }).click()
  await sleep(6000)
  await app.page.getByRole('button', { name: 'Resume' }).click()
  await sleep(2000)
  const passed = (Date.now() - startedAt) / 1000
  const file = await savedRecording()
  // The first frame carries a tag with the number of frames at byte 21 and the length in bytes at
  // byte 25. It doesn't count itself, hence the minus one: a file of 57,600 bytes must say 99.
  expect(file.toString('latin1', 13, 17)).toBe('Info')
  expect([file.readUInt32BE(21), file.readUInt32BE(25)]).toEqual([file.length / MP3_FRAME - 1, file.length])
  const seconds = file.readUInt32BE(21) * 0.036
  // Two stretches of 2 seconds were recorded, with a little allowed for starting and stopping.
  expect(seconds).toBeGreaterThan(3.8)
  // 6 s less, but a busy computer is slow to press the buttons
  expect(seconds).toBeLessThan(passed - 1)
})

test('only the encoder may compile WebAssembly, not the page', async () => {
  app = await launchApp()
  // The check on the message matters: a refusal for any reason other than the policy would not
  // count.
  const compile = app.page.evaluate(() => WebAssembly.compile(Uint8Array.of(0, 97, 115, 109, 1, 0, 0, 0)))
  await expect(compile).rejects.toThrow('Content Security Policy')
})

test('a meeting goes on without a microphone, and takes the one that is plugged in', async () => {
  unplugMicrophone()
  await startMeeting()
  const notice = (text: RegExp) => app.page.getByText(text).waitFor({ timeout: 15_000 })
  await notice(/microphone could not be opened/)
  expect(await heardFrom('speaker')).toEqual(['system'])
  plugInMicrophone()
  await notice(/Microphone device changed/)
  expect(await heardFrom('microphone')).toEqual(['mic'])
  unplugMicrophone()
  await notice(/Microphone disconnected/)
  expect(await heardFrom('speaker')).toEqual(['system'])
  const file = await savedRecording()
  // Losing and changing the microphone must not leave a partial frame in the file.
  expect(file.length % MP3_FRAME).toBe(0)
})

test('a forgotten meeting warns on any page, and ends without leaving it', async () => {
  await startMeeting()
  const { page } = app
  await page.evaluate(() => __meetingStore.getState().setCurrentView('notes'))
  /** What the meeting's clock goes by. */
  const pass = (seconds: number) =>
    page.evaluate(ms => {
      // Each call wraps the clock left by the one before, so the jumps add up.
      const before = performance.now.bind(performance)
      performance.now = () => before() + ms
    }, seconds * 1000)
  await pass(800)
  await page.getByRole('button', { name: 'Keep recording' }).click()
  // Without "Keep recording" the silence would now be 1600 seconds. Counted anew it is 800, which
  // brings the warning, and 100 more reach the 900 seconds, or 15 minutes, at which the meeting
  // ends.
  await pass(800)
  await page.getByText(/This meeting ends in/).waitFor()
  await pass(100)
  await page.getByText('Ended and saved after 15 minutes of silence.').waitFor()
  expect(await page.evaluate(() => __meetingStore.getState().currentView)).toBe('notes')
})
