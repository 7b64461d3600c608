/*
 * Records a window and a whole screen on an X display of its own and examines the videos that come
 * out. Coloured xmessage windows serve as subjects, so a single pixel tells which of them was
 * recorded. The display must be there before the application starts, because its name goes into
 * the environment; the tests then choose a source, record until the file grows, stop the meeting
 * and look at a frame.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { globSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, launchApp, withDisplay } from '../support/launch.ts'
import { dataOf, signUp } from '../support/seed.ts'

declare const pellwyn: Pellwyn

let screen: Awaited<ReturnType<typeof withDisplay>>
let app: App
/**
 * Filled by openWindow, so that afterAll can end the windows even when a test has failed halfway.
 */
const programs: ChildProcess[] = []
beforeAll(async () => {
  screen = await withDisplay()
  app = await launchApp({ headless: false, env: { DISPLAY: screen.display, XDG_SESSION_TYPE: 'x11' } })
  await signUp(app.page, 'ada@example.com')
})
afterAll(async () => {
  for (const program of programs) program.kill()
  await app.discard()
  screen.close()
})

/**
 * Takes the last match, since the same words can stand on several buttons. A plain string also
 * matches a part of a name, as "Screen" does.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name }).last()

async function openWindow(title: string, colour: string, geometry: string): Promise<ChildProcess> {
  const args = ['-display', screen.display, '-title', title, '-bg', colour, '-geometry', geometry, ' ']
  const program = spawn('xmessage', args, { stdio: 'ignore' })
  programs.push(program)
  // Returns only when the application itself lists the window. A started process doesn't yet mean
  // a window that can be chosen.
  await vi.waitFor(async () => {
    const { windows } = dataOf(await app.page.evaluate(() => pellwyn.screen.listSources()))
    expect(windows.map(({ name }) => name)).toContain(title)
  }, 15_000)
  return program
}

async function recordAFewSeconds(): Promise<void> {
  await button('Use for the next meeting').click()
  await button(/^Screen · /).waitFor()
  await app.page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  // on a busy machine the first picture comes seconds after the clock has started
  const sizes = new Set<number>()
  // The set collects the different sizes seen. Four are needed, for example 0, 40, 90 and 130 kB,
  // which means that the file has grown three times and isn't just a header.
  await vi.waitUntil(() => sizes.add(videoBytes()).size > 3, { interval: 100, timeout: 60_000 })
}

function videoBytes(): number {
  const recordings = join(app.profile, 'recording-temp')
  // Before the first piece is written there is no file, and the size counts as 0.
  const video = globSync('*/screen.webm', { cwd: recordings }).at(-1)
  return video ? statSync(join(recordings, video)).size : 0
}

/** Stops the meeting; returns its video's length, size and the colour at a point of a late frame. */
async function stopAndWatch(x: number, y: number) {
  await button(/^(Stop|End)/).click()
  await button('Export minutes').waitFor()
  const [newest] = dataOf(await app.page.evaluate(() => pellwyn.files.getMeetingsList()))
  const meeting = dataOf(await app.page.evaluate(id => pellwyn.files.getMeetingData(id), newest!.id))!
  const seen = await app.page.evaluate(
    async ({ path, x, y }) => {
      const video = Object.assign(document.createElement('video'), { src: `/local-file${encodeURI(path)}` })
      // The listener is added in the same turn in which the source or the position is set, before
      // the event can be delivered.
      const next = (event: string) => new Promise(resolve => video.addEventListener(event, resolve))
      await next('loadedmetadata')
      const seconds = video.duration
      video.currentTime = 1
      await next('seeked')
      const canvas = new OffscreenCanvas(1, 1).getContext('2d')!
      canvas.drawImage(video, x, y, 1, 1, 0, 0, 1, 1)
      // Rounds each channel to 0 or 1, because compression shifts the colours slightly: 250, 3, 1
      // becomes 1, 0, 0. Transparency is left out.
      const colour = [...canvas.getImageData(0, 0, 1, 1).data.slice(0, 3)].map(value =>
        Math.round(value / 255),
      )
      return { seconds, size: [video.videoWidth, video.videoHeight], colour }
    },
    { path: meeting.video_path!, x, y },
  )
  await button('Back').click()
  return { ...seen, meeting }
}

test('the chosen window is recorded though it is covered; when it closes, the sound goes on', async () => {
  // The red window covers 1270 to 1590 across and 700 to 900 down. The blue one, opened later at
  // 1200 to 1600 and 650 to 950, hides it completely.
  const slides = await openWindow('Slides', 'red', '320x200+1270+700')
  await openWindow('Private', 'blue', '400x300+1200+650')
  await button('Screen').click()
  await button(/^Window/).click()
  await button('Slides').click()
  await recordAFewSeconds()
  slides.kill()
  await app.page.getByText(/Screen recording stopped after \d+s.*the screen share ended/).waitFor()
  // The Pause button shows that the meeting is still running after its picture has ended.
  await button('Pause').waitFor()

  // The middle of the 320 × 200 window. Red here means that the covered window itself was
  // recorded; the one lying over it would give 0, 0, 1.
  const { seconds, size, colour, meeting } = await stopAndWatch(160, 100)
  expect({ size, colour }).toEqual({ size: [320, 200], colour: [1, 0, 0] })
  expect(seconds).toBeGreaterThan(1)
  expect(seconds).toBeLessThan(meeting.metadata.duration_seconds + 2)
  expect(meeting.audio_path).not.toBeNull()

  // the start leads to the index, and that to a cluster with a whole picture: some players can't jump without
  const video = readFileSync(meeting.video_path!)
  // Positions in the file count from here: behind the four bytes of the mark and the eight that
  // follow it.
  const segment = video.indexOf('18538067', 'hex') + 12
  // Finds the mark from the given place on, skips its bytes (two hex digits each, so three for
  // 53ac88), reads the eight-byte number behind it and turns it into a place in the whole file.
  const placeAfter = (mark: string, from: number) =>
    segment + Number(video.readBigUInt64BE(video.indexOf(mark, from, 'hex') + mark.length / 2))
  const index = placeAfter('53ac88', segment)
  expect(video.readUInt32BE(index)).toBe(0x1c53bb6b)
  expect(video.readUInt32BE(placeAfter('f188', index))).toBe(0x1f43b675)
})

test('a whole screen shows the other programs too', async () => {
  await openWindow('Chart', '#00ff00', '300x200+1290+100')
  await button('Screen').click()
  await button(/Display 1/).click()
  await recordAFewSeconds()
  // The point lies 150 to the right of and 120 below the corner given for the green window, at
  // 1290 and 100. The size is that of the whole screen.
  expect(await stopAndWatch(1440, 220)).toMatchObject({ size: [1600, 1000], colour: [0, 1, 0] })
})
