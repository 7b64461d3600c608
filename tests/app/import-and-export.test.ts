/*
 * Takes audio files into the app and meetings out of it: import, merge, minutes, archives and a
 * notes folder. A fake file dialog stands in for the system's, and each path is set before the
 * step that asks for one. All tests share one app and build on each other's meetings: the imported
 * Board call is merged later, and the archive and sync counts rest on all that was made before.
 * Results are checked on disk and through the bridge as well as on screen.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { encodeWav } from '../../common/sound/wav.ts'
import { encodeMp3 } from '../../main/speakers/batch/encode-mp3.ts'
import { fakeFileDialog } from '../support/file-dialog.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, saveMeeting, signUp } from '../support/seed.ts'

declare const pellwyn: Pellwyn

/**
 * Has to exist before the launch, since the app gets the dialog's environment when it starts.
 */
const dialog = fakeFileDialog()
let app: App
beforeAll(async () => {
  app = await launchApp({ env: dialog.env })
  await signUp(app.page, 'ada@example.com')
})
afterAll(async () => {
  await app.discard()
  dialog.close()
})

/**
 * Names match as substrings here and the last match wins, so that several hits don't make the
 * lookup fail.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name }).last()
const meetings = async () => dataOf(await app.page.evaluate(() => pellwyn.files.getMeetingsList()))
const meetingIds = async () => (await meetings()).map(({ id }) => id)
/**
 * Meetings are told apart by marks in their folder names, such as _UPLOADED- or _MERGED-. The
 * first match counts, and no match makes the destructuring throw.
 */
async function meetingWhere(matches: (folder: string) => boolean) {
  const { id } = (await meetings()).find(row => matches(row.folder_path))!
  return dataOf(await app.page.evaluate(id => pellwyn.files.getMeetingData(id), id))!
}
function chosen(name: string, content?: Uint8Array | string): string {
  const path = join(dialog.folder, name)
  // Compared with undefined because '' is content too and makes an empty file. Without content
  // nothing is written, and the path serves as a place to save to or as a folder yet to be made.
  if (content !== undefined) writeFileSync(path, content)
  dialog.choose(path)
  return path
}
/**
 * 32,000 samples at 16,000 a second make the 2 seconds that the imported meeting must report.
 */
const twoSeconds = encodeWav(
  Float32Array.from({ length: 32_000 }, (_, i) => Math.sin(i / 9) / 2),
  16_000,
)
const pick = () => app.page.evaluate(() => pellwyn.import.pickFile())
const transcribe = (path: string) => app.page.evaluate(path => pellwyn.import.transcribe(path), path)
const isServed = (path: string) =>
  app.page.evaluate(async path => (await fetch(`/local-file${path}`)).ok, path)

describe('import', () => {
  test('a picked file becomes a meeting, and can then be read no more', async () => {
    const path = chosen('Board call.wav', twoSeconds)
    await app.control('speech-scripts?engine=file', [{ text: 'We decided to ship on Friday.', endMs: 900 }])
    await button('Import meeting').click()
    await button('More speakers').waitFor()
    await app.page.getByRole('dialog').getByRole('button', { name: 'More speakers' }).click()
    expect(await isServed(path)).toBe(true)
    await button('Start import').click()
    await app.page.getByRole('heading', { name: 'Board call' }).waitFor()
    const meeting = await meetingWhere(folder => folder.includes('_UPLOADED-'))
    expect(meeting).toMatchObject({
      metadata: { origin: 'uploaded', duration_seconds: 2, expected_speakers: 2 },
      utterances: [{ text: 'We decided to ship on Friday.' }],
      summary: expect.stringContaining('Friday'),
    })
    // The audio is kept byte for byte, not encoded again.
    expect(readFileSync(meeting.audio_path!).equals(twoSeconds)).toBe(true)
    expect(await isServed(path)).toBe(false)
    await button('Back').click()
  })

  test('a file that was not picked, is empty, is no media or has gone makes no meeting', async () => {
    // Compared at the end, so that none of the four attempts can have left a meeting behind.
    const before = await meetingIds()
    const unreadable = { success: false, error: 'The selected file could not be read.' }
    // The file is sound, but pick() wasn't called after it was chosen, so the app never handed it
    // out and refuses it just like an unreadable one.
    expect(await transcribe(chosen('other.wav', twoSeconds))).toEqual(unreadable)
    const empty = chosen('empty.mp3', '')
    await pick()
    expect(await transcribe(empty)).toEqual({ success: false, error: 'No audio was found in this file.' })
    const letter = chosen('letter.mp3', 'Dear Dana')
    await pick()
    expect(await transcribe(letter)).toMatchObject({
      error: expect.stringMatching(/^Import transcription failed/),
    })
    // This file was picked and existed then; it is removed only now, so run() has to cope with a
    // path that has gone since.
    rmSync(letter)
    const input = { filePath: letter, durationSec: 1, utterances: [], speakers: [] }
    expect(await app.page.evaluate(input => pellwyn.import.run(input), input)).toEqual(unreadable)
    expect(await meetingIds()).toEqual(before)
  })

  test('an upload whose job did not start is removed from the store', async () => {
    const path = chosen('call.wav', twoSeconds)
    await pick()
    // Only the start of the job fails, and only once, so the upload before it has already reached
    // the store.
    await app.control('faults', {
      path: '/api/import/transcribe-url',
      status: 422,
      body: 'no_audio',
      times: 1,
    })
    expect(await transcribe(path)).toMatchObject({ error: 'Import transcription failed (422): no_audio' })
    const requests = (await (await app.control('requests')).json()) as Array<{
      body: string
    }>
    // Earlier tests may have sent start requests too, so the last one is taken. Its body names the
    // uploaded blob, whose address must now answer 404.
    const { blobUrl } = JSON.parse(requests.findLast(({ body }) => body.includes('"start"'))!.body)
    expect((await fetch(blobUrl)).status).toBe(404)
  })
})

describe('merge', () => {
  // Selects the recordings and stops before the final Merge button, so a test can damage a file in
  // between. The label 'Merge 2 into one' fixes the number of titles at two.
  async function merge(...titles: string[]): Promise<void> {
    await app.page.keyboard.press('Control+k')
    await app.page.getByRole('option', { name: 'Merge recordings' }).click()
    await button('Merge 0 into one').waitFor()
    for (const title of titles) await button(title).click()
    await button('Merge 2 into one').click()
  }

  test('a part that fails to load leaves everything as it was; then two become one', async () => {
    const id = await saveMeeting(app.page, 'Earlier', 3, [['Dana', 'Good morning.']])
    const { folder_path } = (await meetings()).find(row => row.id === id)!
    const metadata = join(folder_path, 'metadata.json')
    // With a single group in the pattern, '$190' means group 1 followed by 90, so 1800 seconds
    // become 90, the length of the tone written below.
    writeFileSync(metadata, readFileSync(metadata, 'utf8').replace(/(duration_seconds": ?)1800/, '$190'))
    // as imports have it: not at the rate of our own recordings
    const tone = Float32Array.from({ length: 90 * 44_100 }, (_, i) => Math.sin(i / 10) / 2)
    writeFileSync(join(folder_path, 'audio.mp3'), await encodeMp3(tone, 44_100, 128))
    // by its size alone the import would be too long to decode, and 50 s of silence would stand in
    const imported = await meetingWhere(folder => folder.includes('_UPLOADED-'))
    // Growing a file this way fills it with zero bytes behind the unchanged beginning: 80 million
    // bytes around 2 seconds of sound. The metadata then states 50 seconds, a third figure that
    // must not win.
    truncateSync(imported.audio_path!, 80e6)
    const stated = JSON.stringify({ ...imported.metadata, duration_seconds: 50 })
    writeFileSync(join(dirname(imported.audio_path!), 'metadata.json'), stated)
    const file = join(folder_path, 'transcript.json')
    const transcript = readFileSync(file)
    await merge('Board call', 'Earlier')
    // A lone brace isn't valid JSON, so loading this part fails after both were selected.
    writeFileSync(file, '{')
    await button(/^Merge$/).click()
    await app.page.getByText('Could not merge these meetings.').waitFor()
    expect(await meetings()).toHaveLength(2)

    // With the transcript back, the same button is pressed again, so a failed merge must leave the
    // selection usable.
    writeFileSync(file, transcript)
    await button(/^Merge$/).click()
    await button('Export minutes').waitFor({ timeout: 50_000 })
    const merged = await meetingWhere(folder => folder.includes('_MERGED-'))
    // 90 seconds of tone and 2 of the import give 92; had the stated 50 been used, it would be
    // 140. Earlier comes first in merged_from although it was clicked second.
    expect(merged.metadata).toMatchObject({ duration_seconds: 92, merged_from: [id, expect.any(String)] })
    // The import's line began within its first second and is moved by the 90 seconds before it.
    expect(merged.utterances.map(({ start }) => Math.floor(start))).toEqual([0, 90])
    // 128 kbit/s are 16,000 bytes a second, so the file's size gives its length.
    expect(readFileSync(merged.audio_path!).length / 16_000).toBeCloseTo(92, 0)
    expect(readFileSync(file)).toEqual(transcript)
    // 92 seconds of 16-bit samples at 16,000 a second are about 2.9 MB, more than the default
    // maxBuffer of 1 MiB lets through.
    const sound = execFileSync('mpg123', ['-q', '-s', merged.audio_path!], { maxBuffer: 2 ** 25 })
    // A Buffer may be a window on a larger ArrayBuffer, so offset and length are passed on; the
    // shift turns bytes into 16-bit samples.
    const heard = new Int16Array(sound.buffer, sound.byteOffset, sound.length >> 1)
    // a sine wave's next sample follows from two; more than one sample's slip where pieces meet shows
    const factor = 2 * Math.cos(4.41 / 16)
    let clicks = 0
    for (let i = 16_000; i < 88 * 16_000; i++)
      if (Math.abs(heard[i]! - factor * heard[i - 1]! + heard[i - 2]!) > 5000) clicks++
    expect(clicks).toBe(0)
    // The tone is still loud shortly before its end: half amplitude peaks near 16,000, while
    // silence would stay near 0.
    expect(Math.max(...heard.subarray(88 * 16_000, 89 * 16_000))).toBeGreaterThan(10_000)
  })

  test('a recording keeps its length, and the user is told of one that could not be read', async () => {
    // Fetched before the second merge, while just one folder has the _MERGED- mark.
    const first = await meetingWhere(folder => folder.includes('_MERGED-'))
    await app.page.evaluate(id => pellwyn.files.updateMeetingTitle(id, 'Both'), first.metadata.meeting_id)
    await saveMeeting(app.page, 'Silence', 1, [])
    await button('Back').click()
    const imported = await meetingWhere(folder => folder.includes('_UPLOADED-'))
    // Begins like a RIFF file but holds no sound, so this part can't be decoded. The merge still
    // has to finish and name it.
    writeFileSync(imported.audio_path!, 'RIFF....AVI LIST')
    await merge('Both', 'Board call')
    await button(/^Merge$/).click()
    await app.page.getByText(/could not be read: Board call\./).waitFor({ timeout: 50_000 })
    await button('Open the new meeting').click()
    await button('Export minutes').waitFor({ timeout: 50_000 })
    const { utterances } = await meetingWhere(
      folder => folder.includes('_MERGED-') && !first.audio_path!.startsWith(folder),
    )
    // without the frame that holds the length
    const seconds = (readFileSync(first.audio_path!).length - 576) / 16_000
    expect(utterances.at(-1)!.start - seconds).toBeCloseTo(0, 2)
  })
})

describe('minutes', () => {
  // Word and Excel files are zip archives and so begin with PK. The Markdown heading also proves
  // that the Japanese chosen in the dialog was used.
  test.each([
    ['PDF', 'pdf', '%PDF'],
    ['Word', 'docx', 'PK'],
    ['Excel', 'xlsx', 'PK'],
    ['Markdown', 'md', '# 議事録'],
  ])('are saved as %s', async (format, ending, beginning) => {
    const path = chosen(`minutes.${ending}`)
    await button('Export minutes').click()
    await app.page.getByText('日本語').click()
    await button(new RegExp(`^${format}`)).click()
    await app.page.getByText(path).waitFor()
    expect(readFileSync(path, 'utf8').slice(0, beginning.length)).toBe(beginning)
  })

  test('an archive lists the meetings that are not in it', async () => {
    await button('Back').click()
    const path = chosen('all.zip')
    await button('Export all meeting minutes').click()
    // Five meetings exist by now: Board call, Earlier, both merged ones and Silence, which has no
    // utterances. Four are offered.
    await app.page.getByText('4 meetings will be exported').waitFor()
    await button(/^Markdown/).click()
    await button(/^Export$/).click()
    await app.page.getByText('1 could not be exported.').waitFor()
    // latin1 maps each byte to one character, so the binary archive can be searched, and file
    // names stand uncompressed in a zip. The s flag lets the dot cross line breaks.
    expect(readFileSync(path, 'latin1')).toMatch(/Minutes_\d{8}_Earlier\.md.*not-exported\.txt/s)
    expect(await app.page.evaluate(() => pellwyn.minutes.showInFolder('/etc/passwd'))).toMatchObject({
      success: false,
    })
  })

  test('one archive is made at a time, and a cancelled one is not saved', async () => {
    const path = chosen('cancelled.zip')
    await app.control('faults', { path: '/api/minutes/export', silent: true, times: 1 })
    const results = await app.page.evaluate(() => {
      const start = () => pellwyn.minutes.bulkExport({ scope: 'all', format: 'md', lang: 'en' })
      // The listener is registered before the first start, so no progress can be missed.
      pellwyn.minutes.onBulkProgress(({ done }) => done === 3 && pellwyn.minutes.bulkCancel())
      // Both start without an await between them, so the second meets the first still running.
      // Promise.all keeps their order, so the refusal has to be the second result.
      return Promise.all([start(), start()])
    })
    expect(results).toEqual([
      { success: true, data: { canceled: true } },
      { success: false, code: 'failed' },
    ])
    expect(existsSync(path)).toBe(false)
  })
})

test('a connected notes folder gets each new meeting once it has its summary', async () => {
  const note = join(chosen('vault'), 'People', 'Ken.md')
  // Makes only the vault itself; the People folder is left to the app.
  mkdirSync(dirname(dirname(note)))
  await button('Settings').click()
  await button('Connect Obsidian vault').click()
  await button('Disconnect').waitFor()
  const id = await saveMeeting(app.page, 'Budget', 0, [['Ken', 'It is tight.']])
  await app.page.evaluate(id => pellwyn.summary.generate(id), id)
  // Until the note exists, reading it throws, and waitFor takes that as a reason to try again.
  await vi.waitFor(() => expect(readFileSync(note, 'utf8')).toContain('Budget|Budget]]'), 10_000)
  await button('Sync all now').click()
  // Two and four are the six meetings there are now: the five from before and Budget.
  await app.page.getByText('Synced 2 · skipped 4').waitFor()
  expect(readdirSync(join(dialog.folder, 'vault', 'Meetings'))).toHaveLength(2)
})
