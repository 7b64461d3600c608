/*
 * Records a meeting through virtual sound devices, then breaks the speech connection, the save
 * folder or the sound itself. Each test begins with a running meeting whose first scripted line is
 * already on the screen. It then causes its fault and checks what the window tells the user and,
 * for the save folder, what ends up on disk.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import { signUp } from '../support/seed.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore
/**
 * Created in the page by the test without sound; before that, reading it there would throw.
 */
declare const told: Array<string | null>

const patiently = { timeout: 30_000 }

let sound: VirtualSound
let app: App
beforeEach(async () => {
  // Has to run before the launch, because the application gets its sound devices through
  // sound.env.
  sound = await VirtualSound.start()
  app = await launchApp({ env: sound.env })
  await signUp(app.page, 'ada@example.com')
  await app.control('speech-scripts', [{ text: 'Good morning.', startMs: 500 }])
  // Time goes on by itself after this, but the saving test can jump ahead to the next try instead
  // of waiting for it.
  await app.page.clock.install()
  await app.page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await app.page.getByText('Good morning.').waitFor(patiently)
})
afterEach(async () => {
  await app.discard()
  await sound.close()
})

const stop = () => app.page.getByRole('button', { name: 'Stop' }).click()

test('a meeting that ends without the speech service says how much of its end has no text', async () => {
  // a guess is dropped with its connection, and the mark needs a line to follow
  const sentSec = async () =>
    (await (await app.control('speech-connections')).json()).at(-1).audioBytes / 32_000
  // 32,000 bytes count as one second, so this waits until the newest connection has received more
  // than 96,000.
  await expect.poll(sentSec, patiently).toBeGreaterThan(3)
  const elapsed = () => app.page.evaluate(() => __meetingStore.getState().elapsedSeconds)
  // Both services must refuse new connections before the running one is closed, or a quick
  // reconnection could succeed and leave no gap.
  await app.control('faults', { path: '/speech/transcribe-websocket', status: 503 })
  await app.control('faults', { path: '/speech-backup/v1/listen', status: 503 })
  await app.control('speech-faults', { now: true, close: { code: 1012 } })
  // The target is worked out once, before polling begins: at 5 elapsed seconds it waits for more
  // than 9. The meeting thus gets over four seconds without text.
  await expect.poll(elapsed, patiently).toBeGreaterThan((await elapsed()) + 4)
  await stop()
  await app.page.getByText('The recording has everything.').waitFor(patiently)
  await app.page.getByRole('button', { name: 'Transcript' }).click()
  await app.page.getByText('without text: live text was interrupted').waitFor()
})

test('a meeting that can not be written keeps its window open, and is saved as soon as it can', async () => {
  const library = join(app.profile, 'library')
  // A plain file where the folder should be makes it impossible to write a meeting inside.
  writeFileSync(library, 'in the way')
  await app.page.evaluate(path => pellwyn.settings.set('defaultSavePath', path), library)
  await stop()
  await app.page.getByText('The last meeting could not be saved yet.').waitFor(patiently)
  // the driver would let it close
  app.page.on('dialog', question => question.dismiss().catch(() => {}))
  await app.page.evaluate(() => window.close())
  // The second message appears after the attempt to close, and finding it at all shows that the
  // page is still there.
  await expect.poll(() => app.page.getByText('The last meeting could not be saved yet.').count()).toBe(2)
  rmSync(library)
  // until the next try
  await app.page.clock.fastForward(15_000)
  await app.page.getByText('The meeting is saved now.').waitFor(patiently)
  const [folder = ''] = readdirSync(library)
  expect(readFileSync(join(library, folder, 'transcript.txt'), 'utf8')).toContain('Good morning.')
  expect(readdirSync(join(library, folder))).toContain('audio.mp3')
})

test('without any sound the screen says that nothing is recorded, and never that something is', async () => {
  await app.page.evaluate(() => {
    const told: Array<string | null> = []
    Object.assign(globalThis, { told })
    // Collects both texts at every change of the store, so a message shown only for a moment is
    // caught too. Many entries are null or repeated.
    __meetingStore.subscribe(({ soundProblem, notice }) => told.push(soundProblem, notice))
  })
  // afterEach closes the sound again, so close has to bear a second call.
  await sound.close()
  await app.page.getByText('Nothing is being recorded').waitFor({ timeout: 10_000 })
  expect(await app.page.evaluate(() => told.filter(text => text?.includes('still recording')))).toEqual([])
})

test('the user is heard again after the sound server was restarted', async () => {
  await sound.restart()
  await expect
    .poll(async () => {
      // Speaks anew on each try, since a sentence said before the microphone is back would be
      // lost.
      await sound.say({ from: 'microphone', voice: 'rms', text: 'Hello.' })
      return app.page.evaluate(() => __meetingStore.getState().notice)
    }, patiently)
    .toBe('Microphone device changed. Reconnected.')
})
