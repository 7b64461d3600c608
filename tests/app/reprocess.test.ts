/*
 * Re-processes saved meetings against a scripted speech service and checks what becomes of lines,
 * names and corrections. A test usually sets what the service will hear, saves and opens a
 * meeting, clicks through the page and reads the result from the meeting's files. One application
 * serves all the tests, so remembered voices and settings outlast the test that made them. The
 * test that sets a speech key therefore has to stay behind the one that needs none.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { MeetingMetadata, TranscriptFile } from '../../common/meeting.ts'
import { encodeMp3 } from '../../main/speakers/batch/encode-mp3.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, signUp } from '../support/seed.ts'
import { conversation, SPOKEN_SEC, TURN_SEC, writeTinyModels } from '../support/tiny-models.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

/**
 * The voice of each turn: the first and third share one, the second has another. A later test
 * plays voice 2 again to see whether it is recognised.
 */
const VOICES = [0, 2, 0]
const scratch = mkdtempSync(join(tmpdir(), 'tavrine-voices-'))
let app: App
let recording: Uint8Array
beforeAll(async () => {
  mkdirSync(join(scratch, 'temp'))
  // The application gets a temporary folder of its own, so that afterAll can see exactly what it
  // left behind.
  const env = { PELLWYN_SPEAKER_MODELS_DIR: writeTinyModels(scratch), TMPDIR: join(scratch, 'temp') }
  app = await launchApp({ env })
  await signUp(app.page, 'ada@example.com')
  // Encoded once and used by each meeting that doesn't bring its own audio.
  recording = await encodeMp3(conversation(VOICES), 16_000, 64)
})
afterAll(async () => {
  await app.discard()
  // Listed after the application has gone but before the folder is removed. The check itself comes
  // last, so a failure doesn't leave the scratch folder on disk.
  const left = readdirSync(join(scratch, 'temp')).filter(name => /^tavrine-(embed|diar)/.test(name))
  rmSync(scratch, { recursive: true })
  expect(left).toEqual([])
})

/**
 * Live lines and scripted words both take their times from here, so the i-th of each covers the
 * same stretch of the recording.
 */
const turn = (i: number) => ({ start: i * TURN_SEC, end: i * TURN_SEC + SPOKEN_SEC })
const liveLines = [0, 1, 0].map((speaker_id, i) => ({ speaker_id, text: `live ${i}`, ...turn(i) }))
/**
 * Takes the first match because a name can stand at several lines, as "Speaker 1" does. The exact
 * match keeps longer button names out.
 */
const click = (name: string) => app.page.getByRole('button', { name, exact: true }).first().click()
const shows = (text: string) => app.page.getByText(text).first().waitFor()

/** What the service will hear in the next file. */
function script(...said: Array<[speaker: string, text: string]>) {
  // The service's words are timed in milliseconds, while the lines of a meeting use seconds.
  const words = said.map(([speaker, text], i) => ({
    speaker,
    text,
    startMs: turn(i).start * 1000,
    endMs: turn(i).end * 1000,
  }))
  return app.control('speech-scripts?engine=file', words)
}

/**
 * Saves a meeting through the application's own interface, opens its transcript and returns
 * readers for its files. Without arguments it is a desktop recording with three live lines by two
 * speakers.
 */
async function openNew({
  audio = recording,
  lines = liveLines,
  source = 'desktop' as MeetingMetadata['source'],
  facts = {} as Partial<MeetingMetadata>,
} = {}) {
  const id = dataOf(await app.page.evaluate(() => pellwyn.files.generateMeetingId()))
  const speakers = [0, 1].map(id => ({ id, label: `Speaker ${id + 1}` }))
  const date = new Date().toISOString()
  // The facts come last, so a test can override any of the fields above them.
  const metadata = {
    meeting_id: id,
    title: id,
    date,
    duration_seconds: 18,
    languages_detected: ['en'],
    speakers,
    source,
    ...facts,
  }
  // The audio crosses into the page as a plain list of numbers and becomes a Uint8Array again
  // there.
  const folder = dataOf(
    await app.page.evaluate(
      ({ metadata, lines, bytes }) =>
        pellwyn.files.saveMeeting(metadata.meeting_id, metadata, lines, new Uint8Array(bytes)),
      { metadata, lines, bytes: [...audio] },
    ),
  )
  await app.page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
  await app.page.getByRole('heading', { name: /./ }).first().waitFor()
  await click('Transcript')
  // Reads the disk at each call, so a poll sees the files change.
  const read = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'))
  const stored = () => {
    // Labels are looked up by speaker_id, giving lines such as "Speaker 2: live 1". A renamed
    // speaker therefore shows at each of their lines.
    const { utterances, speakers }: TranscriptFile = read('transcript.json')
    return utterances.map(line => `${speakers.find(({ id }) => id === line.speaker_id)?.label}: ${line.text}`)
  }
  return { folder, stored, metadata: (): MeetingMetadata => read('metadata.json') }
}

test('a named voice follows its speaker through re-processing, is suggested later, and can be forgotten', async () => {
  const meeting = await openNew()
  await script(['1', 'Good morning.'], ['2', 'Hello there.'], ['1', 'Let us begin.'])
  await click('Re-process')
  await shows('Transcript re-processed from the audio.')
  await expect
    .poll(meeting.stored)
    .toEqual(['Speaker 1: Good morning.', 'Speaker 2: Hello there.', 'Speaker 1: Let us begin.'])
  // The replaced transcript stays beside the new one as a copy.
  expect(existsSync(join(meeting.folder, 'transcript.pre-reprocess.json'))).toBe(true)

  await click('Speaker 2')
  // Selects the old label first, so that the typed name replaces it.
  await app.page.keyboard.press('ControlOrMeta+a')
  await app.page.keyboard.type('Kenji Sato')
  await app.page.keyboard.press('Enter')
  const voices = async () => dataOf(await app.page.evaluate(() => pellwyn.voiceprint.list()))
  // Remembering the voice follows the renaming with a delay, hence the poll. The identity is the
  // name in lower case with a hyphen for the space.
  await expect.poll(voices).toMatchObject([{ name: 'Kenji Sato', entityId: 'person:kenji-sato' }])

  // this time the service numbers them the other way round
  await script(['2', 'Morning.'], ['1', 'Hello.'], ['2', 'Begin.'])
  await click('Re-process')
  // The name stays on the middle turn although the service now calls that speaker 1, so the
  // service's number can't be what carries it.
  await expect
    .poll(meeting.stored)
    .toEqual(['Speaker 1: Morning.', 'Kenji Sato: Hello.', 'Speaker 1: Begin.'])

  // Asks about new audio in which voice 2 speaks first and a voice not heard before second. Only
  // speaker 0 may be matched: toMatchObject also compares the length of an array, so a wrong
  // second match would fail.
  const later = await app.page.evaluate(
    ({ samples, lines }) =>
      pellwyn.voiceprint.identify(
        new Float32Array(samples),
        lines,
        [0, 1].map(id => ({ id, label: '' })),
      ),
    { samples: [...conversation([2, 1])], lines: liveLines.slice(0, 2) },
  )
  expect(dataOf(later).matches).toMatchObject([{ speakerId: 0, name: 'Kenji Sato' }])

  await app.page.evaluate(() => __meetingStore.getState().setCurrentView('settings'))
  await click('Forget')
  await shows('No voices remembered yet.')
  expect(await voices()).toEqual([])
})

test('both runs ask before they replace a correction, and leave the user and the names who they were', async () => {
  // Turns the live speakers round, so that speaker 0, who becomes "Me", talks second. Numbering
  // people in the order they speak would give the user's name to the other person.
  const lines = [1, 0, 1].map((speaker_id, i) => ({ ...liveLines[i]!, speaker_id }))
  const meeting = await openNew({ lines })
  const rename = async (from: string, to: string) => {
    await click(from)
    await app.page.keyboard.press('ControlOrMeta+a')
    await app.page.keyboard.type(to)
    await app.page.keyboard.press('Enter')
  }
  await rename('Speaker 1', 'Me')
  await rename('Speaker 2', 'Bo Chen')
  await click('live 2')
  await app.page.getByRole('textbox', { name: 'Transcript' }).fill('Corrected')
  await click('Save')
  const people = () => meeting.metadata().speakers.map(({ id, label, entityId }) => [id, label, entityId])
  // "Me" stands for the user and gets a fixed identity, while the other one is made from the typed
  // name.
  const known = [
    [0, 'Me', 'person:self'],
    [1, 'Bo Chen', 'person:bo-chen'],
  ]
  // Both names have to be on disk before the run starts, as they are what it must preserve.
  await expect.poll(people).toEqual(known)

  await script(['1', 'Hello.'], ['2', 'I will send it.'], ['1', 'Thanks.'])
  await click('Re-process')
  const dialog = app.page.getByRole('dialog')
  await dialog.getByText('You have corrected lines').waitFor()
  // While the question is open, the corrected transcript is still the stored one.
  await expect.poll(meeting.stored).toContain('Bo Chen: Corrected')
  // Searched inside the dialog, because the page behind it has a button of the same name.
  await dialog.getByRole('button', { name: 'Re-process' }).click()
  await shows('Transcript re-processed from the audio.')
  const heard = ['Bo Chen: Hello.', 'Me: I will send it.', 'Bo Chen: Thanks.']
  // Lines and people are read in the same try, so both must be right together. Speaker ids have to
  // stay too, not just the labels.
  await expect.poll(() => [meeting.stored(), people()]).toEqual([heard, known])
  const copy = readFileSync(join(meeting.folder, 'transcript.pre-reprocess-2.json'), 'utf8')
  expect(copy).toContain('Corrected')

  await script(['1', 'Hello.'], ['2', 'I will send it.'], ['1', 'Thanks.'])
  await click('Ultra speaker detection')
  await click('Run ultra speaker detection')
  await shows('Ultra speaker detection finished')
  await expect.poll(() => [meeting.stored(), people()]).toEqual([heard, known])
})

test('a correction from another device during a run is replaced only when the user says so', async () => {
  const meeting = await openNew()
  // Holds the service's answer back for four seconds, once, so that the correction below arrives
  // in the middle of the run.
  await app.control('faults', { path: '/api/diarize/soniox', delayMs: 4000, times: 1 })
  await script(['1', 'Hello.'], ['2', 'Good day.'], ['1', 'Thanks.'])
  await click('Re-process')
  const { meeting_id, speakers } = meeting.metadata()
  // textEdited marks a line as corrected by hand, which is what the run has to notice before it
  // replaces anything.
  const lines = liveLines.map(line => ({ ...line, text: 'Corrected', textEdited: true }))
  // Goes past the page's editor and straight to the stored transcript, as a change from elsewhere
  // would.
  const result = await app.page.evaluate(
    ({ meeting_id, lines, speakers }) => pellwyn.files.updateTranscript(meeting_id, lines, speakers),
    { meeting_id, lines, speakers },
  )
  dataOf(result)
  await shows('Lines were corrected while it was being made')
  await expect.poll(meeting.stored).toContain('Speaker 2: Corrected')
  // Until this click the new transcript is only held ready; the poll before it found the
  // correction still on disk.
  await click('Use it anyway')
  await shows('Transcript re-processed from the audio.')
  await expect.poll(meeting.stored).toContain('Speaker 2: Good day.')
})

test('in a file from elsewhere the first voice is somebody to name', async () => {
  const meeting = await openNew({ facts: { in_person: true, origin: 'uploaded' } })
  await click('Speaker 1')
  await app.page.keyboard.press('ControlOrMeta+a')
  await app.page.keyboard.type('Maria Lopez')
  await app.page.keyboard.press('Enter')
  // The first speaker gets an identity made from the typed name, and not the "person:self" that
  // belongs to the user.
  await expect.poll(() => meeting.metadata().speakers[0]?.entityId).toBe('person:maria-lopez')
  await click('Ultra speaker detection')
  // The name given in the transcript is already filled in as a participant. Cancelling leaves the
  // meeting without a run, so no script is needed.
  expect(await app.page.getByLabel("Who's in this meeting?").inputValue()).toBe('Maria Lopez')
  await click('Cancel')
})

test('the multi-pass run names who introduces themselves', async () => {
  const meeting = await openNew()
  await script(['1', 'Who is there?'], ['2', "Hi, I'm Maya."], ['1', 'Welcome.'])
  await click('Ultra speaker detection')
  await app.page.getByLabel("Who's in this meeting?").fill('Maya Lind: product manager')
  await click('Run ultra speaker detection')
  await shows('some speakers could not be confidently identified')
  await expect
    .poll(meeting.stored)
    .toEqual(['Speaker 1: Who is there?', "Maya Lind: Hi, I'm Maya.", 'Speaker 1: Welcome.'])
  expect(meeting.metadata()).toMatchObject({ rediarized: true, ultra_diarized_at: expect.any(String) })
})

test("a phone's recording without lines is transcribed when it is opened", async () => {
  // Set before the meeting is opened, because opening it starts the run without a click.
  await script(['1', 'From the train.'])
  const meeting = await openNew({ lines: [], source: 'mobile' })
  await shows('From the train.')
  // The automatic run is marked as done and counted as a single attempt.
  await expect.poll(meeting.metadata).toMatchObject({ rediarized: true, rediarize_attempts: 1 })
})

// Each case prepares either a recording or the service. The silence is 48,000 samples, three
// seconds at 16,000 per second, and 8000 samples make the half second. One scripted speaker is
// fewer than the two in the live lines.
test.each<[string, () => Promise<unknown>, string]>([
  ['silence', () => encodeMp3(new Float32Array(48_000), 16_000, 64), 'Could not re-process.'],
  [
    'half a second',
    () => encodeMp3(conversation([0]).subarray(0, 8000), 16_000, 64),
    'shorter than a second',
  ],
  ['a damaged recording', async () => Buffer.from('ID3 and nothing else'), 'could not be read'],
  [
    'a service that refuses',
    () => app.control('faults', { path: '/api/diarize/soniox', status: 500, times: 2 }),
    'Could not re-process.',
  ],
  ['a result with fewer speakers', () => script(['1', 'Only me.']), 'no improvement found'],
])('%s leaves the transcript as it was, and the user is told', async (_, prepare, message) => {
  // Bytes are taken as the meeting's audio; a Buffer counts too, being a Uint8Array. Whatever the
  // other cases return is ignored, and they use the shared recording.
  const prepared = await prepare()
  const meeting = await openNew(prepared instanceof Uint8Array ? { audio: prepared } : {})
  await click('Re-process')
  await app.page.getByRole('alert').filter({ hasText: message }).waitFor()
  await shows('live 1')
  // Read once without polling: the alert has already told that the run is over, and nothing may
  // have changed.
  expect(meeting.stored()).toEqual(['Speaker 1: live 0', 'Speaker 2: live 1', 'Speaker 1: live 2'])
})

test('the user may take a transcript with fewer speakers all the same', async () => {
  const meeting = await openNew()
  await script(['1', 'Only me.'])
  await click('Re-process')
  // Applies the result that was held back for having fewer speakers.
  await click('Use it anyway')
  await shows('Transcript re-processed')
  await expect.poll(meeting.stored).toEqual(['Speaker 1: Only me.'])
})

test('without a speech key, rough text takes the place of other text only when the user says so', async () => {
  const wav = join(scratch, 'said.wav')
  // Needs the flite program on the machine. It makes real speech, which the recogniser on this
  // computer can turn into words.
  execFileSync('flite', ['-voice', 'rms', '-t', 'We need more money for the new project.', '-o', wav])
  const audio = readFileSync(wav)
  const meeting = await openNew({ audio, lines: liveLines.slice(0, 1) })
  await click('Re-process')
  await shows('the recogniser on this computer wrote it')
  // The rough text is announced but not stored; the live line stays until the user agrees.
  expect(meeting.stored()).toEqual(['Speaker 1: live 0'])
  await click('Use it anyway')
  await shows('Transcript re-processed from the audio.')
  // Any one of the words will do, since the recogniser may mishear the others.
  expect(meeting.stored()[0]).toMatch(/need|money|project/)

  // rough text may replace its like
  const processed = meeting.metadata().reprocessed_at
  await click('Re-process')
  // Nobody clicks "Use it anyway" this time, so a changed time shows that the second rough text
  // was stored without asking.
  await expect.poll(() => meeting.metadata().reprocessed_at, { timeout: 20_000 }).not.toBe(processed)
})

test("with the user's own key the file API is used, and keeps nothing", async () => {
  await app.page.evaluate(() => pellwyn.settings.setApiKey('sttApiKey', 'own-key'))
  await script(['1', 'One.'], ['2', 'Two.'])
  await openNew()
  await click('Re-process')
  await shows('Transcript re-processed from the audio.')
  const deleted = async () => {
    const requests = (await (await app.control('requests')).json()) as Array<{
      method: string
      path: string
    }>
    // A path like "/speech/v1/files/x" splits into an empty part, "speech", "v1", "files" and "x",
    // so index 3 names the kind of thing deleted.
    return requests
      .filter(({ method, path }) => method === 'DELETE' && path.startsWith('/speech/'))
      .map(({ path }) => path.split('/')[3])
  }
  // The order counts: the transcription is deleted before the file it was made from, and each
  // exactly once.
  await expect.poll(deleted).toEqual(['transcriptions', 'files'])
})
