/*
 * Crashes are played here by copying a profile folder while its journals and sound files are still
 * open, putting the copy in the old one's place and opening a library on it. Most tests write
 * leftovers through that library or straight to disk, let a recovery run, and then compare the
 * saved meetings with what is left in the working folders. The rest watch the live files and the
 * sound copy while a recording runs. The tests share `profile` and `library`, which are set anew
 * before each one, and `restart` swaps `library` in the middle of a test.
 */
import { appendFile, cp, mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Utterance } from '../../../common/meeting.ts'
import { type Library, openLibrary } from '../../../tests/support/library.ts'
import { recoverMeetings } from '../library-subsystem.ts'

/**
 * After `restart` a `recordings` taken earlier still belongs to the old library, so tests go on
 * with the one it returns.
 */
let profile: string
let library: Library
beforeEach(async () => {
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  profile = await mkdtemp(join(tmpdir(), 'tavrine-'))
  library = openLibrary(profile)
})

const START = '2026-03-01T09:30:00.000Z'

/**
 * A line lasts one second: one that starts at 3 ends at 4, which is where the expected durations
 * come from.
 */
function line(id: string, start: number, text: string, speaker_id = 0): Utterance {
  const found = { channel: 0, end: start + 1, language: 'en', confidence: 1, is_final: true, words: [] }
  return { id, speaker_id, text, start, ...found }
}

/**
 * Without `audioBytes` no sound file is started, so the meeting has only its journal. Each write
 * is awaited, so a copy of the folder made afterwards holds all of it.
 */
async function record(id: string, lines: Utterance[], audioBytes = 0): Promise<void> {
  await library.recordings.unfinished.beginPartialTranscript(id, START)
  for (const each of lines) await library.recordings.unfinished.partials.appendPartialUtterance(id, each)
  if (audioBytes === 0) return
  await library.temp.startTemp(id)
  await library.temp.writeChunk(Buffer.alloc(audioBytes, 1))
}

/** What a new start finds after this moment's crash. */
async function restart(userId = 'anna'): Promise<Library['recordings']> {
  // The copy has to come first, since the two discards below delete the very files a crash would
  // leave behind.
  await cp(profile, `${profile}-crashed`, { recursive: true })
  // the old process is really this one, and has files open
  await library.recordings.unfinished.discardPartialTranscript('m1')
  // Only m1 is closed here and above; a test that leaves another meeting open before a restart
  // would keep its file handles.
  await library.temp.discardTemp('m1')
  await rm(profile, { recursive: true })
  await rename(`${profile}-crashed`, profile)
  library = openLibrary(profile, userId)
  await library.recordings.unfinished.recoverOrphanedPartials()
  return library.recordings
}

/**
 * `library` is read at the time of the call, so after a restart this looks at the new one. A
 * folder that was never made counts as empty.
 */
const leftovers = async () => {
  const folders = ['partial-meetings', 'recording-temp', 'meeting-changes']
  const names = await Promise.all(folders.map(name => readdir(join(library.userData, name)).catch(() => [])))
  return names.flat()
}

// Line a comes twice and its last record counts, c is blank and drops out, and e ends at 4, hence
// the duration. Speakers stand in the order in which they are first heard: 0, 2, 1. The label
// "Speaker 1" is only the default for id 0, so it gives way to "Me", while "Bob" was really given
// and stays.
test('a journal gives each line once, in the order of the talk, and survives damage', async () => {
  await record('m1', [
    line('a', 0, 'one two three four five six seven eight'),
    line('b', 1, 'second', 2),
    line('c', 2, '  '),
    line('e', 3, 'third', 1),
    { ...line('a', 0, 'One two three four five six seven'), translation: '一' },
  ])
  const voices = [0, 1, 2].map(id => ({ id, label: `Speaker ${id + 1}` }))
  await library.recordings.unfinished.partials.keepPartialSpeakers('m1', voices)
  await library.recordings.unfinished.partials.keepPartialSpeakers(
    'm1',
    voices.with(2, { id: 2, label: 'Bob' }),
  )
  const journal = join(library.userData, 'partial-meetings', 'm1.jsonl')
  // Four records that can't be used: no JSON, an empty line, JSON that is no object, and one torn
  // off in the middle. The journal's own count of its size knows nothing of these bytes, so no
  // line may be added through it afterwards.
  await appendFile(journal, 'not JSON\n\n"text"\n{"type":"utterance","id":"d","te')
  const recordings = await restart()
  expect(await recordings.getMeetingData('m1')).toMatchObject({
    metadata: {
      title: '[Recovered] One two three four five six',
      date: START,
      duration_seconds: 4,
      speakers: [
        { id: 0, label: 'Me' },
        { id: 2, label: 'Bob' },
        { id: 1, label: 'Speaker 2' },
      ],
    },
    utterances: [
      { text: 'One two three four five six seven', translation: '一' },
      { text: 'second' },
      { text: 'third' },
    ],
    audio_path: null,
  })
  expect(await leftovers()).toEqual([])
})

// The third argument marks the meeting as in person; without it, speaker 0 would be called "Me",
// as in the test above.
test('whoever spoke first in one room is not taken for the user', async () => {
  await library.recordings.unfinished.beginPartialTranscript('m1', START, true)
  for (const each of [line('a', 0, 'Hello'), line('b', 1, 'Hi', 1)])
    await library.recordings.unfinished.partials.appendPartialUtterance('m1', each)
  const recordings = await restart()
  expect((await recordings.getMeetingData('m1'))?.metadata).toMatchObject({
    in_person: true,
    speakers: [{ label: 'Speaker 1' }, { label: 'Speaker 2' }],
  })
})

test('what was still being said at the crash is kept, unless its line had become final', async () => {
  await record('m1', [line('a', 0, 'First.')])
  library.recordings.unfinished.partials.writeLiveInterim('m1', line('b', 5, 'and then we', 1))
  library.recordings.unfinished.partials.writeLiveInterim('m1', line('c', 3, 'Secon'))
  // Both interims share one timer and reach the disk about 150 ms later; a copy made sooner would
  // miss them.
  await vi.waitFor(async () => expect(await leftovers()).toContain('m1.live.json'))
  const journal = join(library.userData, 'partial-meetings', 'm1.jsonl')
  // Written past `appendPartialUtterance`, which would also take c out of the live file. This way
  // both files hold c, as when a crash falls between the two writes, and the journal's "Second."
  // has to win over "Secon".
  await appendFile(journal, `${JSON.stringify({ type: 'utterance', ...line('c', 3, 'Second.') })}\n`)
  const recordings = await restart()
  const texts = (await recordings.getMeetingData('m1'))?.utterances.map(({ text }) => text)
  expect(texts).toEqual(['First.', 'Second.', 'and then we'])
  expect(await leftovers()).toEqual([])
})

// The limit itself still counts as no sound: 2048 bytes give no meeting, 2049 do. The only line is
// blank, so the title can't come from words. The leftovers go in both cases.
test.each([
  [2048, []],
  [2049, ['[Recovered] Recovered recording']],
])('%i bytes of sound without a word give %j', async (bytes, titles) => {
  await record('m1', [line('a', 0, ' ')], bytes)
  const recordings = await restart()
  expect((await recordings.getMeetingsList()).map(({ title }) => title)).toEqual(titles)
  expect(await leftovers()).toEqual([])
})

// Had the journal been recovered over the saved meeting, its title would now be "[Recovered]
// Hello" and the speaker "Me".
test('a meeting that was saved before the crash is left as it was', async () => {
  await record('m1', [line('a', 0, 'Hello')], 3000)
  const speakers = [{ id: 0, label: 'Anna' }]
  const found = { duration_seconds: 1, languages_detected: ['en'], speakers }
  const metadata = { meeting_id: 'm1', title: 'Harbour', date: START, ...found }
  await library.recordings.saveMeeting('m1', metadata, [line('a', 0, 'Hello')])
  await library.recordings.updateSummary('m1', '# Done')
  const recordings = await restart()
  expect(await recordings.getMeetingData('m1')).toMatchObject({ metadata, summary: '# Done' })
  expect(await leftovers()).toEqual([])
})

// The meeting recovered while bert is signed in stays hidden from him and shows up once anna is
// the user.
test('a recording goes to who made it, and stays alone while it runs', async () => {
  await record('m1', [line('a', 0, 'Hello')])
  const recordings = await restart('bert')
  expect(await recordings.getMeetingsList()).toEqual([])
  recordings.setLibraryUser('anna')
  expect(await recordings.getMeetingsList()).toHaveLength(1)

  // begun, but its sound doesn't run yet
  await record('m2', [line('a', 0, 'Hello')])
  // Two recoveries at once must both leave m2 alone although it has no sound file yet, so the list
  // still holds just the first meeting.
  await Promise.all([
    recordings.unfinished.recoverOrphanedPartials(),
    recordings.unfinished.recoverOrphanedPartials(),
  ])
  expect(await recordings.getMeetingsList()).toHaveLength(1)
  // its page is gone, while the sound still comes in
  await library.temp.startTemp('m2')
  // Not awaited, so chunks may still be queued when the recovery begins. It has to wait for them:
  // 50 chunks of 1000 bytes make the 50,000 expected below.
  for (let n = 0; n < 50; n++) void library.temp.writeChunk(Buffer.alloc(1000, n))
  // Without an id this also forgets which meetings were begun, so m2 becomes fair game for
  // recovery while its sound file is still open.
  library.active.clearActiveRecordingId()
  await recordings.unfinished.recoverOrphanedPartials()
  const path = (await recordings.getMeetingData('m2'))?.audio_path
  expect(await readFile(path!)).toHaveLength(50_000)
})

test('the words that may still change are kept for each speaker until they are final', async () => {
  const { recordings } = library
  await record('m1', [])
  const file = join(library.userData, 'partial-meetings', 'm1.live.json')
  // The later line is written first, to show that the file is sorted by start: a at 4 stands
  // before b at 5.
  recordings.unfinished.partials.writeLiveInterim('m1', line('b', 5, 'well', 1))
  recordings.unfinished.partials.writeLiveInterim('m1', line('a', 4, 'good mor', 0))
  await vi.waitFor(async () => {
    const { interims } = JSON.parse(await readFile(file, 'utf8'))
    expect(interims.map(({ text }: Utterance) => text)).toEqual(['good mor', 'well'])
  })
  await recordings.unfinished.partials.appendPartialUtterance('m1', line('a', 4, 'Good morning', 0))
  await vi.waitFor(async () => expect(JSON.parse(await readFile(file, 'utf8')).interims).toHaveLength(1))
  // An empty final line withdraws b by its id alone. It names speaker 2 while the guess was filed
  // under speaker 1, so the rule for lines of the same speaker wouldn't remove it.
  await recordings.unfinished.partials.appendPartialUtterance('m1', { ...line('b', 5, '', 2), end: 5 })
  await vi.waitFor(async () => expect(JSON.parse(await readFile(file, 'utf8')).interims).toEqual([]))
  recordings.unfinished.partials.writeLiveInterim('m1', line('c', 6, 'so', 0))
  await recordings.unfinished.discardPartialTranscript('m1')
  // Longer than the 150 ms flush delay, so a timer that outlived the discard would have written
  // the live file again by now.
  await wait(200)
  expect(await leftovers()).toEqual([])
})

test('slices of sound keep their order, whoever ends the recording first', async () => {
  const { temp, active } = library
  const cleared = vi.fn()
  active.onActiveRecordingCleared(cleared)
  // The refused start opens no file, so the next chunk has nowhere to go and is dropped, and
  // `finalize` reports no path.
  await expect(temp.startTemp('../m1')).rejects.toThrow('invalid meeting id')
  await temp.writeChunk(Buffer.from('too early'))
  expect(await temp.finalize()).toEqual({ path: null, bytes: 0 })

  await temp.startTemp('m1')
  const slices = Array.from({ length: 200 }, (_, n) => `${n},`)
  for (const slice of slices) void temp.writeChunk(Buffer.from(slice))
  // `finalize` takes the open file before its first wait, so `releaseActive` finds none to close
  // and only clears the id. The 200 queued slices are still written before the size is read: 20 +
  // 270 + 400 = 690 bytes.
  const [{ path, bytes }] = await Promise.all([temp.finalize(), temp.releaseActive('m1')])
  await temp.writeChunk(Buffer.from('too late'))
  expect(await readFile(path!, 'utf8')).toBe(slices.join(''))
  expect(bytes).toBe(slices.join('').length)
  expect(cleared).toHaveBeenCalledOnce()

  await temp.startTemp('m2')
  // The first discard lets go of m2's file at once, so the chunk in the same breath is already
  // late and can't bring the folder back. Discarding m1 removes the file that its release had
  // left.
  await Promise.all([temp.discardTemp('m2'), temp.discardTemp('m1'), temp.writeChunk(Buffer.from('late'))])
  expect(await leftovers()).toEqual([])
  expect(active.activeRecordingId()).toBeNull()
})

test('a screen video moves into the folder, and only from where recordings are', async () => {
  const outside = join(profile, 'holiday.mp4')
  await writeFile(outside, 'private')
  await library.temp.startTemp('m1')
  const video = join(library.temp.recordingTempDir('m1'), 'screen.webm')
  // Despite its name the file begins like an MP4, and it is expected to be saved as `screen.mp4`.
  await writeFile(video, '\0\0\0\x18ftypmp42')
  const found = { duration_seconds: 1, languages_detected: [], speakers: [] }
  // The second path starts inside the recording folder but climbs out of it again. The third lies
  // in m1's folder and is accepted for m2: what counts is the common root, not whose folder it is.
  const folders = await Promise.all(
    [outside, `${video}/../../../../holiday.mp4`, video].map((videoTempPath, n) => {
      const metadata = { meeting_id: `m${n}`, title: '', date: START, ...found }
      return library.recordings.saveMeeting(`m${n}`, metadata, [], { videoTempPath })
    }),
  )
  const videos = await Promise.all(
    folders.map(async folder => (await readdir(folder)).filter(name => name.startsWith('screen'))),
  )
  expect(videos).toEqual([[], [], ['screen.mp4']])
  expect(await readFile(outside, 'utf8')).toBe('private')
  await library.temp.discardTemp('m1')
  expect(await leftovers()).toEqual([])
})

// The half save has no metadata and its folder goes; the whole one is complete and stays. The
// deletion of m3 must spare a folder whose metadata names m9. The folder of m4 can't be found, so
// its note is kept.
test('what a deletion or a save left half done is ended at the next start', async () => {
  const { saveFolder, userData } = library
  const note = (id: string, kind: string, folder: string) =>
    writeFile(
      join(userData, 'meeting-changes', `${id}.json`),
      JSON.stringify({ meetingId: id, ownerUserId: 'anna', folder: join(saveFolder, folder), kind }),
    )
  await mkdir(join(userData, 'meeting-changes'), { recursive: true })
  for (const folder of ['half', 'whole', 'theirs']) {
    await mkdir(join(saveFolder, folder), { recursive: true })
    await writeFile(join(saveFolder, folder, 'transcript.json'), '{}')
  }
  await writeFile(join(saveFolder, 'whole', 'metadata.json'), '{"meeting_id":"m2","title":"Whole"}')
  await writeFile(join(saveFolder, 'theirs', 'metadata.json'), '{"meeting_id":"m9"}')
  await note('m1', 'save', 'half')
  await note('m2', 'save', 'whole')
  await note('m3', 'delete', 'theirs')
  await note('m4', 'save', 'unplugged/disk')
  await restart()
  expect(await library.recordings.getMeetingsList()).toMatchObject([{ id: 'm2', title: 'Whole' }])
  expect((await readdir(saveFolder)).sort()).toEqual(['theirs', 'whole'])
  expect(await leftovers()).toEqual(['m4.json'])
})

test('what could not be saved is recovered as soon as it can be, without another start', async () => {
  await record('m1', [line('a', 0, 'Hello')])
  library = openLibrary(profile, 'anna')
  const { recordings, saveFolder } = library
  await rm(saveFolder, { recursive: true, force: true })
  // A plain file where the save folder should be makes saving fail, until it is removed below.
  await writeFile(saveFolder, 'in the way')
  // Only `setTimeout` is faked, so file access runs as usual while the minute until the next try
  // can be skipped.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  try {
    const tell = vi.fn()
    await recoverMeetings(recordings, tell)
    expect(JSON.stringify(tell.mock.calls)).toContain(`can’t be saved in ${saveFolder} yet`)
    expect(await recordings.getMeetingsList()).toEqual([])
    await rm(saveFolder)
    vi.advanceTimersByTime(60_000)
  } finally {
    vi.useRealTimers()
  }
  // Advancing the clock only sets off the new try without waiting for it, so the list is polled
  // until the meeting appears.
  await expect.poll(() => recordings.getMeetingsList()).toHaveLength(1)
})
