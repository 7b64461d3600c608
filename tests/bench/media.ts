/*
 * Measures two heavy jobs with sound and video in the running app: how smooth the page stays while
 * two one-hour meetings are merged, and how much the main process grows while a 1 GB file is
 * imported. Both run inside `withApp`, which supplies a signed-up app and a file dialog that the
 * test answers. For the merge, the page measures itself with the driver disconnected, and the
 * result is fetched after reconnecting. For the import, this process samples the app's memory from
 * outside.
 */
import { execFileSync } from 'node:child_process'
import { globSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { encodeWav } from '../../common/sound/wav.ts'
import { fakeFileDialog } from '../support/file-dialog.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, saveMeeting, signUp } from '../support/seed.ts'
import type { Measure } from './measure.ts'

declare const pellwyn: Pellwyn

const MAX_FRAME_MS = 100
const MAX_GROWTH_MB = 100

/**
 * The dialog comes first because the app is launched with its environment, and it closes last,
 * after the app that may use it. The app is discarded whether the work succeeds or throws.
 */
async function withApp<T>(
  work: (app: App, dialog: ReturnType<typeof fakeFileDialog>) => Promise<T>,
): Promise<T> {
  const dialog = fakeFileDialog()
  const app = await launchApp({ env: dialog.env })
  try {
    await signUp(app.page, 'ada@example.com')
    return await work(app, dialog)
  } finally {
    await app.discard()
    dialog.close()
  }
}

/** Runs in the page, once the test's driver is gone: that copies every message. */
async function watchMerge(): Promise<{ longestMs: number; seconds: number; steps: number }> {
  // These two seconds let the caller close its connection before the merge starts.
  await new Promise(resolve => setTimeout(resolve, 2000))
  const dialog = document.querySelector('[role=dialog]') as HTMLElement
  const shown = new Set<string>()
  const start = performance.now()
  // The dialog's last button is the one that starts the merge, and the clock starts just before
  // the click.
  let [last, longestMs] = [start, 0]
  ;[...dialog.querySelectorAll('button')].at(-1)?.click()
  // The dialog disappearing means success, and an alert inside it means failure, which is told
  // apart after the loop by whether the dialog is still there.
  while (dialog.isConnected && !dialog.querySelector('[role=alert]')) {
    const now = await new Promise<number>(requestAnimationFrame)
    longestMs = Math.max(longestMs, now - last)
    last = now
    // The set keeps each different label once, so a step shown over many frames counts as one.
    for (const [step] of dialog.textContent.matchAll(/part \d/g)) shown.add(step)
  }
  if (dialog.isConnected) throw new Error('The merge failed.')
  return { longestMs, seconds: (last - start) / 1000, steps: shown.size }
}

const mergeFrames: Measure['run'] = () =>
  withApp(async (app, { folder }) => {
    const [wav, mp3] = [join(folder, 'minute.wav'), join(folder, 'minute.mp3')]
    writeFileSync(
      wav,
      encodeWav(
        Float32Array.from({ length: 960_000 }, (_, i) => Math.sin(i / 9) * Math.sin(i / 4000)),
        16_000,
      ),
    )
    // `-t` leaves out the information frame at the start of the MP3. It would describe one minute,
    // and sixty copies are joined below.
    execFileSync('lame', ['--quiet', '-t', '-b', '128', wav, mp3])
    // 960,000 samples at 16,000 Hz are 60 s, so sixty copies make an hour, about 57.6 MB at 128
    // kbit/s.
    const hour = Buffer.concat(Array(60).fill(readFileSync(mp3)))
    const said = Array(1000).fill(['Dana', 'The harbour office wants the contract before Friday noon.'])
    for (const title of ['Morning', 'Afternoon']) await saveMeeting(app.page, title, 0, said)
    for (const { folder_path } of dataOf(await app.page.evaluate(() => pellwyn.files.getMeetingsList())))
      writeFileSync(join(folder_path, 'audio.mp3'), hour)

    await app.page.evaluate(() => dispatchEvent(new Event('tavrine:merge-mode')))
    for (const name of ['Morning', 'Afternoon', 'Merge 2 into one'])
      await app.page.getByRole('button', { name, exact: true }).click()
    // The function's source is sent to the page and started there. Its promise is stored under a
    // global name, and the final 0 is returned instead, so that `evaluate` doesn't wait for the
    // merge.
    await app.page.evaluate(`globalThis.merging = (${watchMerge})(); 0`)
    await app.browser.close()
    const library = join(app.profile, 'Documents', 'Tavrine')
    // The page can't be asked while the connection is closed, so the merged meeting's file on the
    // disk is the sign of the end. The wait lasts about 300 s at most.
    for (let i = 0; i < 300 && globSync('*_MERGED-*/metadata.json', { cwd: library }).length === 0; i++)
      await sleep(1000)
    await sleep(2000)
    await app.reconnect()
    // Evaluating the name waits for the stored promise, so a merge that failed in the page throws
    // here.
    const { longestMs, seconds, steps } =
      await app.page.evaluate<Awaited<ReturnType<typeof watchMerge>>>('merging')
    return {
      ratio: longestMs / MAX_FRAME_MS,
      detail: `${longestMs.toFixed()} ms; ${steps} steps shown in ${seconds.toFixed()} s`,
    }
  })

const importMemory: Measure['run'] = () =>
  withApp(async (app, dialog) => {
    const path = join(dialog.folder, 'long.mp4')
    writeFileSync(path, '')
    // This sets the length to 1 GiB without writing the bytes, which read as zeros.
    truncateSync(path, 2 ** 30)
    dialog.choose(path)
    // the backend's work isn't what is measured
    const reply = {
      path: '/api/import/transcribe-url',
      status: 200,
      body: '{"job":"1","status":"completed"}',
    }
    await app.control('faults', reply)
    await sleep(3000)

    // `VmRSS` is given in kB, so dividing by 1024 gives MB. It covers the main process alone, not
    // its children.
    const megabytes = () =>
      Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${app.process.pid}/status`, 'utf8'))?.[1]) / 1024
    const before = megabytes()
    let growth = 0
    // The highest sample counts, not the last, as memory may be freed again before the import
    // ends. A process that shrinks leaves the growth at 0.
    const sampler = setInterval(() => {
      growth = Math.max(growth, megabytes() - before)
    }, 10)
    await app.page.evaluate(() => pellwyn.import.pickFile())
    const transcript = dataOf(await app.page.evaluate(path => pellwyn.import.transcribe(path), path))
    dataOf(
      await app.page.evaluate(input => pellwyn.import.run(input), {
        ...transcript,
        filePath: path,
        durationSec: 1,
      }),
    )
    clearInterval(sampler)
    return {
      ratio: growth / MAX_GROWTH_MB,
      detail: `${growth.toFixed()} MB on top of ${before.toFixed()} MB`,
    }
  })

export const measures: Measure[] = [
  { name: 'longest frame while two meetings of an hour are merged / 100 ms', limit: 1, run: mergeFrames },
  {
    name: 'growth of the main process while a file of 1 GB is imported / 100 MB',
    limit: 1,
    run: importMemory,
  },
]
