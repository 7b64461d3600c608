/*
 * Calls the library's request functions directly, without a page or a window. Before each test a
 * library is opened in a new temporary folder, and a small `handle` collects the registered
 * functions by namespace. Dialogs, cloud, shares and live relay are replaced by stubs, and some of
 * these write into the shared list `calls` together with the saved events, so that a test can
 * check what happened and in which order. Most other checks read the files in the meeting's
 * folder.
 */
import { mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { MeetingMetadata, StoredLine } from '../../common/meeting.ts'
import { type Library, openLibrary } from '../../tests/support/library.ts'
import type { Handle } from '../basics/requests.ts'
import { registerAudioChunkHandlers, registerFilesHandlers } from './library-requests.ts'

/**
 * Drops the typed signatures, so that a test may leave out trailing arguments.
 */
type Handlers = Record<string, (...args: unknown[]) => Promise<unknown>>

let library: Library
let files: Handlers
let audioTemp: Handlers
let calls: string[]
/**
 * What both dialogs answer: null is a cancelled dialog, a path is the user's choice.
 */
let answer: string | null

beforeEach(async () => {
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  library = openLibrary(await mkdtemp(join(tmpdir(), 'tavrine-')))
  calls = []
  answer = null
  const handlers: Record<string, Handlers> = {}
  const handle = ((namespace, functions) => {
    handlers[namespace] = functions as Handlers
  }) as Handle
  // Makes a stub that notes its name and arguments: called with 'm1', 'cloud delete' adds "cloud
  // delete m1".
  const told =
    (name: string) =>
    async (...args: unknown[]) =>
      void calls.push([name, ...args].join(' '))
  registerFilesHandlers(handle, {
    ...library,
    dialogs: { chooseFolder: async () => answer, chooseSavePath: async () => answer } as never,
    recoveryReminder: { onRecordingSaved: async () => {} },
    cloud: { deleteCloudMeeting: told('cloud delete'), downloadCloudRecordings: told('download') },
    liveRelay: { start: () => {}, pushUtterance: () => {}, stop: () => {} },
    shares: {
      // The folders are counted at the moment of the call, which shows whether the meeting was
      // still on the disk then.
      revokeSoon: async (...args) => {
        calls.push(`revoke ${args.join(' ')}, folders: ${(await readdir(library.saveFolder)).length}`)
      },
    },
  })
  library.recordings.subscribeMeetingEvents((kind, meetingId) => {
    if (kind === 'saved') calls.push(`saved ${meetingId}`)
  })
  registerAudioChunkHandlers(handle, library.temp, () => {})
  files = handlers.files!
  audioTemp = handlers.audioTemp!
})

const line = (speaker_id: number, text = 'Hello'): StoredLine => ({ speaker_id, text, start: 0, end: 5 })
const metadata = (meeting_id: string): MeetingMetadata => ({
  meeting_id,
  title: 'Harbour',
  date: '2026-03-01T09:30:00.000Z',
  duration_seconds: 5,
  languages_detected: ['en'],
  speakers: [],
})

test('a save without sound takes the crash-safe copy', async () => {
  await audioTemp.startTemp!('m1')
  // Bytes of value 1 match no signature in `detectAudioFormat`, which then answers 'mp3'; hence
  // `audio.mp3` below.
  await audioTemp.sendChunk!(Buffer.alloc(3000, 1))
  const temp = await audioTemp.finalize!()
  expect(temp).toMatchObject({ success: true, bytes: 3000 })
  // Null in place of the sound makes `save` ask for the temporary copy.
  const folder = (await files.saveMeeting!('m1', metadata('m1'), [], null, null)) as string
  expect(await readFile(join(folder, 'audio.mp3'))).toHaveLength(3000)
  expect(calls).toEqual(['saved m1'])
  await audioTemp.discardTemp!('m1')
})

test('a place that the user cancels means no save', async () => {
  expect(await files.saveMeetingAs!('m1', metadata('m1'), [])).toBeNull()
  // The folder above the user data is still empty: the cancelled dialog ended the request before
  // anything was written.
  expect([await readdir(join(library.userData, '..')), calls]).toEqual([[], []])
  answer = join(library.saveFolder, 'Elsewhere')
  // The chosen folder doesn't exist, and the save fails instead of creating it.
  await expect(files.saveMeetingAs!('m1', metadata('m1'), [])).rejects.toThrow('ENOENT')
})

test('a run replaces a transcript only by one that is no worse, unless the user accepts it', async () => {
  const folder = (await files.saveMeeting!('m1', metadata('m1'), [line(0), line(1)])) as string
  const file = join(folder, 'transcript.json')
  const before = await readFile(file, 'utf8')
  // Two speakers are stored and the new lines have only one, which the guard refuses.
  await expect(files.reprocessTranscript!('m1', [line(0)], [])).rejects.toThrow('no improvement found')
  expect(await readFile(file, 'utf8')).toBe(before)
  // The last argument is `isAccepted`, which skips the guard; the empty patch only fills its
  // place.
  await files.reprocessTranscript!('m1', [line(0)], [], {}, true)
  expect(JSON.parse(await readFile(file, 'utf8')).utterances).toHaveLength(1)
  // With unreadable metadata the meeting counts as missing, so the error comes from `checkFound`
  // and not from the guard.
  await writeFile(join(folder, 'metadata.json'), 'damaged')
  await expect(files.reprocessTranscript!('m1', [line(0), line(1)], [])).rejects.toThrow('Meeting not found.')
})

test('a correction of a meeting that has just gone fails', async () => {
  // Functions rather than promises, so that each request starts only when its turn comes and no
  // rejection goes unhandled meanwhile.
  for (const correct of [
    () => files.updateMeetingTitle!('gone', 'New'),
    () => files.updateSpeakerLabel!('gone', 0, 'Anna'),
    () => files.updateTranscript!('gone', [line(0)], []),
    () => files.reprocessTranscript!('gone', [line(0)], []),
  ])
    await expect(correct()).rejects.toThrow('Meeting not found.')
})

test('a correction by hand may take a speaker the last line, and a run keeps what it replaces', async () => {
  const linked = { id: 1, label: 'Anna', entityId: 'person:anna' }
  const speakers = [{ id: 0, label: 'Me' }, linked]
  const folder = (await files.saveMeeting!('m1', { ...metadata('m1'), speakers }, [
    line(1),
    line(0),
  ])) as string
  const read = async (name: string) => JSON.parse(await readFile(join(folder, name), 'utf8'))
  // Takes speaker 1 the only line it has. No guard stands in the way of a correction by hand,
  // unlike a run.
  await files.correctTranscript!('m1', { seen: line(1), correction: { text: 'Corrected', speakerId: 0 } })
  // The speaker without lines stays, along with the link to the contact.
  expect((await read('metadata.json')).speakers).toEqual(speakers)
  for (const text of ['First run', 'Second run']) await files.reprocessTranscript!('m1', [line(0, text)], [])
  // Each copy holds what the next change replaced: the first the saved lines, "-2" the corrected
  // ones and "-3" those of the first run. The second run's lines are in `transcript.json` itself.
  const copies = ['', '-2', '-3'].map(
    async n => (await read(`transcript.pre-reprocess${n}.json`)).utterances[0],
  )
  expect(await Promise.all(copies)).toMatchObject([
    { text: line(0).text },
    { text: 'Corrected', textEdited: true },
    { text: 'First run' },
  ])
})

test('counting the attempts at missing lines costs none that came meanwhile', async () => {
  const folder = (await files.saveMeeting!('m1', metadata('m1'), [line(0, 'From elsewhere')])) as string
  // The page sends no lines, only the new count, while a line is already stored. The request must
  // neither fail nor empty the transcript.
  await files.updateTranscript!('m1', [], [], { rediarize_attempts: 1 })
  const stored = JSON.parse(await readFile(join(folder, 'transcript.json'), 'utf8')).utterances
  expect(stored).toMatchObject([{ text: 'From elsewhere' }])
})

test('a correction changes its line alone, whatever the page knew of the others', async () => {
  const word = { word: 'Two', speaker: 0 } as NonNullable<StoredLine['words']>[number]
  const lines = [line(0, 'One'), { ...line(0, 'Two'), words: [word] }, line(0, 'Three carier')]
  const speakers = [{ id: 0, label: 'Me' }]
  const added = { id: 1000, label: 'Speaker 2' }
  const folder = (await files.saveMeeting!('m1', { ...metadata('m1'), speakers }, lines)) as string
  // Goes past the requests to change the first line and add a speaker, neither of which the page
  // knows of.
  await library.recordings.updateTranscript('m1', lines.with(0, line(1000, 'First carier')), [
    ...speakers,
    added,
  ])
  // Both start at once. If each wrote back the lines it had read at the start, one correction
  // would be lost.
  await Promise.all([
    files.correctTranscript!('m1', { seen: line(0, 'Two'), correction: { text: 'Second' } }),
    files.correctTranscript!('m1', { find: 'carier', replacement: 'carrier', options: {} }),
  ])
  const stored = JSON.parse(await readFile(join(folder, 'transcript.json'), 'utf8'))
  // "carier" is replaced also in the line that the page never saw, and the corrected line keeps
  // its words.
  expect(stored.utterances).toMatchObject([
    line(1000, 'First carrier'),
    { ...line(0, 'Second'), words: [word], textEdited: true },
    line(0, 'Three carrier'),
  ])
  expect(stored.speakers).toEqual([...speakers, added])
  // No stored line matches what was seen, so the correction fails rather than landing on another
  // line.
  const gone = { seen: line(0, 'Four'), correction: { text: 'Fourth' } }
  await expect(files.correctTranscript!('m1', gone)).rejects.toThrow('the corrected line is gone')
})

test('an empty transcript that stays empty counts as no change of the lines', async () => {
  await files.saveMeeting!('m1', metadata('m1'), [])
  const changed: unknown[] = []
  library.recordings.cloud.beforeChange(async (...change) => void changed.push(change))
  // Only the metadata patch is new here, so the listener must not hear of it as a change of lines.
  await files.updateTranscript!('m1', [], [], { rediarized: true })
  expect(changed).toEqual([])
  await files.updateTranscript!('m1', [line(0)], [])
  expect(changed).toMatchObject([['m1', 'anna', 'edit', { parts: ['lines'] }]])
})

test('a run keeps the name and the contact that a speaker gets meanwhile', async () => {
  const { recordings } = library
  const speakers = [0, 1].map(id => ({ id, label: `Speaker ${id + 1}` }))
  await files.saveMeeting!('m1', { ...metadata('m1'), speakers }, [line(0), line(1)])
  // Bound before the spy takes its place, so that the mock can still do the real work.
  const work = recordings.keepTranscript.bind(recordings)
  // The run calls this after it has read the meeting and before it writes, which is where a rename
  // could get lost. The rename goes straight to the service, because the request would ask for the
  // correction lock that the run holds.
  vi.spyOn(recordings, 'keepTranscript').mockImplementationOnce(async id => {
    await recordings.updateSpeakerLabel('m1', 1, 'Anna', 'person:anna')
    return work(id) as never
  })
  // Passes the speakers as they were before the rename, yet the newer name has to win.
  await files.reprocessTranscript!('m1', [line(0, 'New'), line(1)], speakers)
  expect((await recordings.getMeetingData('m1'))?.metadata.speakers).toEqual([
    speakers[0],
    { id: 1, label: 'Anna', entityId: 'person:anna' },
  ])
})

test('a run that was started right after a correction keeps it in its copy', async () => {
  const folder = (await files.saveMeeting!('m1', metadata('m1'), [line(0)])) as string
  // Not awaited, so the run is requested while the correction is still under way. The first copy
  // is from before the correction and the second, checked below, from before the run.
  void files.correctTranscript!('m1', { seen: line(0), correction: { text: 'Corrected' } })
  await files.reprocessTranscript!('m1', [line(0, 'New run')], [])
  expect(await readFile(join(folder, 'transcript.pre-reprocess-2.json'), 'utf8')).toContain('Corrected')
})

test('corrections land in the order in which they were made', async () => {
  const speakers = [0, 1].map(id => ({ id, label: `Speaker ${id + 1}` }))
  const folder = (await files.saveMeeting!('m1', { ...metadata('m1'), speakers }, [line(0)])) as string
  // Both name the line as the page saw it, with the text "Hello". The second must still find it
  // after the first has made it "New".
  for (const text of ['New', 'Newer'])
    void files.correctTranscript!('m1', { seen: line(0), correction: { text } })
  void files.updateSpeakerLabel!('m1', 1, 'Anna')
  // as the application does before it ends
  await library.recordings.idle()
  const stored = JSON.parse(await readFile(join(folder, 'transcript.json'), 'utf8'))
  expect(stored.speakers[1].label).toBe('Anna')
  expect(stored.utterances).toMatchObject([{ text: 'Newer' }])
})

test('only recordings of the library can be copied out of it', async () => {
  // The signature of an Ogg file, so the recording is stored as `audio.ogg`.
  const sound = Buffer.from('OggS')
  const folder = (await files.saveMeeting!('m1', metadata('m1'), [], sound)) as string
  answer = join(library.userData, 'copy.ogg')
  await writeFile(join(library.userData, 'keys.json'), 'secret')
  await writeFile(join(library.userData, '..', 'audio.ogg'), 'outside')
  // One has no media file's name, one has such a name but lies outside the library, and one
  // doesn't exist.
  for (const path of ['../data/keys.json', '../audio.ogg', 'none/audio.ogg']) {
    const refused = files.downloadRecording!(join(library.saveFolder, path))
    await expect(refused).rejects.toThrow('Recording file not found.')
  }
  // also of a meeting from before the user chose another save folder
  library.settings.defaultSavePath = join(library.userData, '..', 'Elsewhere')
  // The suggested name is only a proposal to the dialog; the copy goes where the answer says.
  expect(await files.downloadRecording!(join(folder, 'audio.ogg'), 'Harbour.ogg')).toBe(answer)
  expect(await readFile(answer)).toEqual(sound)
})

test('deleting a shared meeting ends the share before anything else', async () => {
  await files.saveMeeting!('m1', metadata('m1'), [])
  await library.recordings.saveShareInfo('m1', { share_id: 's1', url: 'https://tavrine.example/s/s1' })
  // Forgets the saved event, so that only the calls of the deletion remain.
  calls = []
  await files.deleteMeeting!('m1')
  // "folders: 1" proves that the meeting was still on the disk when its share was revoked.
  expect(calls).toEqual(['revoke s1 anna, folders: 1', 'cloud delete m1'])
  expect(await readdir(library.saveFolder)).toEqual([])
})
