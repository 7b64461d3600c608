/*
 * Measures how long the main loop of the launched app stands still while a long recorded meeting
 * is processed again. The run seeds a meeting through the page, puts audio into its folder, queues
 * scripted speech results and has the page click the button by itself once the test's driver is
 * gone. Two signals bracket the work, and the watcher's second report in the app's output, divided
 * by the allowed milliseconds, becomes the ratio.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { encodeMp3 } from '../../main/speakers/batch/encode-mp3.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { launchApp, root } from '../support/launch.ts'
import { dataOf, saveMeeting, signUp } from '../support/seed.ts'
import { conversation, writeTinyModels } from '../support/tiny-models.ts'
import type { Measure } from './measure.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

const MAX_STALL_MS = 50
const CHUNKS = 5

/** From the click until the new transcript is stored: 9,000 words in five chunks, three voices in each. */
async function longestStall(): Promise<{ ratio: number; detail: string }> {
  const models = writeTinyModels(mkdtempSync(join(tmpdir(), 'tavrine-bench-')))
  const watcher = join(root, 'tests', 'support', 'watch-main-loop.ts')
  const app = await launchApp({
    env: { PELLWYN_SPEAKER_MODELS_DIR: models, NODE_OPTIONS: `--import ${watcher}` },
  })
  try {
    const { page } = app
    await signUp(page, 'ada@example.com')
    const id = await saveMeeting(page, 'An hour', 0, [['Me', 'Hello.']])
    const [meeting] = dataOf(await page.evaluate(() => pellwyn.files.getMeetingsList()))
    const minute = await encodeMp3(conversation([0, 1, 2, 0, 1, 2, 0, 1, 2, 1]), 16_000, 128)
    // MP3 is a sequence of frames, so sixty copies of one encoded piece joined end to end still
    // decode as one recording.
    writeFileSync(join(meeting!.folder_path, 'audio.mp3'), Buffer.concat(Array(60).fill(minute)))
    const text = 'The harbour office wants the contract before Friday noon and we should send it today.'
    // Lines start six seconds apart, so 140 of them cover 14 minutes. Four full chunks and a last
    // one of 40 lines make 56 + 4 = 60 minutes.
    const words = Array.from({ length: 140 }, (_, i) => ({
      text,
      startMs: i * 6000,
      endMs: i * 6000 + 4000,
      speaker: `${(i % 3) + 1}`,
    }))
    for (let chunk = 0; chunk < CHUNKS; chunk++) {
      await app.control('speech-scripts?engine=file', chunk < CHUNKS - 1 ? words : words.slice(0, 40))
    }
    await page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
    await page.getByRole('button', { name: 'Transcript', exact: true }).click()
    // what the start puts off is not part of it
    await sleep(5000)
    // The click waits a second inside the page, so that this call can return and the driver can
    // disconnect before the work begins.
    await page.evaluate(() => {
      setTimeout(
        () =>
          [...document.querySelectorAll('button')].find(each => each.textContent === 'Re-process')?.click(),
        1000,
      )
    })
    // a test's driver would copy every message of the page
    await app.browser.close()
    // The report to this signal takes in the start and the seeding, which keeps them out of the
    // second one.
    app.process.kill('SIGUSR2')
    const began = Date.now()
    const copy = join(meeting!.folder_path, 'transcript.pre-reprocess.json')
    while (!existsSync(copy) && Date.now() - began < 600_000) await sleep(100)
    const seconds = Math.round((Date.now() - began) / 1000)
    await sleep(3000)
    app.process.kill('SIGUSR2')
    await app.reconnect()
    await app.page.getByText('Transcript re-processed').waitFor()
    // Index 1 picks the second report. From "longest stall 42 ms" the outer group gives the detail
    // "42 ms" and the inner one 42, a ratio of 0.84.
    const [, detail, stall] = [...app.output.matchAll(/longest stall ((\d+).*)/g)][1] ?? []
    return { ratio: Number(stall) / MAX_STALL_MS, detail: `${detail}, in a run of ${seconds} s` }
  } finally {
    await app.discard()
    rmSync(models, { recursive: true })
  }
}

export const measures: Measure[] = [
  {
    name: 'longest stall of the main loop while a meeting of an hour is re-processed / 50 ms',
    limit: 1,
    run: longestStall,
  },
]
