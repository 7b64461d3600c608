import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { Utterance } from '../../common/meeting.ts'
import { startCapture, stopCapture } from '../capture/capture.ts'
import { onToast } from '../kit/toast.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { pauseMeeting, resumeMeeting, startMeeting, stopMeeting } from './meeting-session.ts'

// With no factory given, the exported functions become mocks that return undefined until a test
// gives them a result.
vi.mock('../capture/capture.ts')

const id = 'meeting-1'
const store = useMeetingStore.getState
const options = { microphoneId: 'default', expectedSpeakers: 2, inPerson: false }
const recorded = { audioData: Uint8Array.of(1, 2), videoData: null, videoSeconds: 0, soundSeconds: 69.2 }

/** Answers of the main process by request; a request that isn't here succeeds without data. */
let answers: Record<string, unknown>
/**
 * Names such as "files.saveMeeting", in the order of the requests. Subscriptions aren't in it.
 */
let calls: string[]
let toasts: string[]
let pushes: Map<string, (payload?: unknown) => void>

/** Every namespace has every member; each call is written down. */
function standIn(): Pellwyn {
  // A name with "on" and a capital after the dot is a subscription: its callback is kept under
  // that name for the test to push to, and the returned function removes it. A second subscription
  // to the same name replaces the first. Anything else is a request.
  const member = (name: string) => {
    if (/\.on[A-Z]/.test(name)) {
      return (callback: () => void) => {
        pushes.set(name, callback)
        return () => pushes.delete(name)
      }
    }
    // Answers are looked up at the time of the call, so a test can change them in the middle of a
    // meeting. A function gets the arguments, and what it returns is passed on unwrapped; it has
    // to make its own promise if the caller needs one.
    return (...args: unknown[]) => {
      calls.push(name)
      const result = answers[name] ?? { success: true }
      return typeof result === 'function' ? result(...args) : Promise.resolve(result)
    }
  }
  const namespace = (name: string) => new Proxy({}, { get: (_, key) => member(`${name}.${String(key)}`) })
  return new Proxy({}, { get: (_, key) => namespace(String(key)) }) as Pellwyn
}

/**
 * The text doubles as the id, so two different texts are two lines, and a later version of a line
 * needs the same `id` in `more`. The empty `words` keep the language from being added. After the
 * listeners are gone this does nothing.
 */
function say(text: string, more: Partial<Utterance> = {}): void {
  const utterance = { id: text, speaker_id: 0, channel: 1, text, start: 1, end: 2, language: 'en' }
  pushes.get('stt.onTranscript')?.({
    type: 'transcript',
    utterance: { ...utterance, confidence: 1, is_final: true, words: [], ...more },
  })
}

/** Lets every wait of the session pass. */
async function pass<T>(work: Promise<T>): Promise<T> {
  // Ten seconds cover the longest stop, 9,000 ms for the live text and 250 ms for the last lines.
  // The work is already running when it is passed in; awaiting it before advancing the clock would
  // hang.
  await vi.advanceTimersByTimeAsync(10_000)
  return work
}

beforeEach(() => {
  vi.useFakeTimers()
  // A bare EventTarget is enough for the session's `beforeunload` listener. It has no `close`, so
  // a test that gets that far adds one.
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('pellwyn', standIn())
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  answers = {
    'files.generateMeetingId': { success: true, data: id },
    'files.saveMeeting': { success: true, data: '/folder' },
    'files.getMeetingsList': { success: true, data: [{ id }] },
  }
  calls = []
  toasts = []
  pushes = new Map()
  onToast(toast => toasts.push(toast.message))
  vi.mocked(startCapture).mockReset()
  vi.mocked(stopCapture).mockReset().mockResolvedValue(recorded)
  // The store is one for all tests, so what the last one left is cleared, including the view and
  // the selection.
  store().resetMeeting()
  store().setCurrentView('home')
  store().setSelectedMeetingId(null)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('a meeting is as long as its sound, even if the computer stood still for a while', async () => {
  const save = vi.fn(async () => ({ success: true, data: '/folder' }))
  answers['files.saveMeeting'] = save
  // The clock will show 148 seconds while the sound lasts 29.6, and 30 is what has to be saved.
  vi.mocked(stopCapture).mockResolvedValue({ ...recorded, soundSeconds: 29.6 })
  await startMeeting(options)
  vi.advanceTimersByTime(148_000)
  await pass(stopMeeting())
  expect(save.mock.calls[0]).toContainEqual(expect.objectContaining({ duration_seconds: 30 }))
})

test('the window stays open while a meeting is recorded, and closes by itself once one is saved', async () => {
  const close = vi.fn()
  Object.assign(window, { close })
  // Gives true if the window may close. `dispatchEvent` returns false once a listener prevents the
  // default, which works only on a cancelable event.
  const closes = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(closes()).toBe(true)
  await startMeeting(options)
  expect(closes()).toBe(false)
  expect(toasts).toEqual(['A meeting is being recorded. Press Stop, then close the window.'])
  await pass(stopMeeting())
  expect(closes()).toBe(true)
  // The attempt above was refused during the recording, and such an attempt isn't remembered; only
  // one made while stopping closes the window later.
  expect(close).not.toHaveBeenCalled()

  // The failed save comes first: it must neither close the window nor leave the wish to close
  // behind for the next meeting. The count runs over both rounds, so it is 0 and then 1.
  for (const success of [false, true]) {
    answers['files.saveMeeting'] = { success, data: '/folder' }
    await startMeeting(options)
    const stopped = stopMeeting()
    // No wait is needed before this, since the state becomes "stopping" before the first await in
    // `stopMeeting`.
    expect(closes()).toBe(false)
    await pass(stopped)
    expect(close).toHaveBeenCalledTimes(success ? 1 : 0)
  }
})

test('a meeting is recorded, saved, written up and opened', async () => {
  const save = vi.fn(async () => ({ success: true, data: '/folder' }))
  answers['files.saveMeeting'] = save
  answers['summary.title'] = { success: true, data: 'Launch' }
  await startMeeting(options)
  // The second start finds the state no longer idle and returns without capturing.
  await startMeeting(options)
  expect(startCapture).toHaveBeenCalledOnce()
  expect(store()).toMatchObject({ state: 'recording', currentView: 'meeting', meetingId: id })

  say('We launch in May.')
  // 65 seconds before the pause and 5 after it make 70; the 600 between them don't count, because
  // resuming sets the clock's start back by the seconds already counted.
  vi.advanceTimersByTime(65_000)
  pauseMeeting()
  vi.advanceTimersByTime(600_000)
  resumeMeeting()
  vi.advanceTimersByTime(5_000)
  // Still unfinished when the meeting stops, yet it has to be saved, and as a final line.
  say('And then', { is_final: false, start: 3 })
  expect(store().elapsedSeconds).toBe(70)

  const updated = vi.fn()
  window.addEventListener('pellwyn:meeting-updated', updated)
  // The second stop finds the state "stopping" and returns false, so exactly one save is expected.
  await pass(Promise.all([stopMeeting(), stopMeeting()]))
  expect(save.mock.calls).toEqual([
    [
      id,
      expect.objectContaining({ title: 'We launch in May.', duration_seconds: 70 }),
      [
        expect.objectContaining({ text: 'We launch in May.' }),
        expect.objectContaining({ text: 'And then', is_final: true }),
      ],
      recorded.audioData,
      null,
    ],
  ])
  // Neither the order nor further requests matter here.
  expect(calls).toEqual(
    expect.arrayContaining([
      'files.appendPartialUtterance',
      'files.writeLiveInterim',
      'files.discardPartialTranscript',
      'audioTemp.discardTemp',
      'vault.extractMeeting',
    ]),
  )
  expect(updated).toHaveBeenCalledTimes(2)
  expect(toasts).toEqual([])
  expect(store()).toMatchObject({
    state: 'idle',
    currentView: 'review',
    selectedMeetingId: id,
    meetings: [{ id }],
    utterances: [],
  })
})

const refused = (error?: string) => ({ success: false, error })
// The second entry is a function because `beforeEach` replaces the answers before each case; set
// while the table is built, they would be lost. The last entry tells whether an id was given out
// before the failure, and so whether there is a recording to release.
test.each<[string, () => unknown, string, boolean]>([
  ['no id', () => (answers['files.generateMeetingId'] = refused()), 'Failed to generate meeting ID', false],
  ['a refusal', () => (answers['stt.start'] = refused('Please sign in')), 'Please sign in', true],
  [
    'silence',
    () => (answers['stt.start'] = () => Promise.reject(new Error('gone'))),
    'Could not connect to the transcription service.',
    true,
  ],
  ['no sound', () => vi.mocked(startCapture).mockRejectedValue(new Error('no graph')), 'no graph', true],
])('a start that ends with %s is undone and told', async (_, prepare, message, hasId) => {
  prepare()
  vi.mocked(stopCapture).mockRejectedValue(new Error('nothing runs'))
  // With a stop that never answers and a capture that can't be stopped, undoing takes the full
  // 9.25 seconds. After 5 the state is still "starting", which keeps another start out.
  answers['stt.stop'] = () => new Promise(() => {})
  // The catch is attached at once, so the rejection is handled while the test is still advancing
  // the clock.
  const started = startMeeting(options).catch(error => error.message)
  await vi.advanceTimersByTimeAsync(5_000)
  expect(store().state).toBe('starting')
  expect(await pass(started)).toBe(message)
  expect(store()).toMatchObject({ state: 'idle', currentView: 'home' })
  expect(calls.includes('audioTemp.releaseActive')).toBe(hasId)
  expect(pushes.has('stt.onTranscript')).toBe(false)
})

const notSaved = 'Meeting not saved. It will be recovered next time you open the app.'
test.each<[string, () => unknown, string[]]>([
  [
    'nothing can be written and the user names no other place',
    () => (answers['files.saveMeeting'] = refused('disk full')),
    ['Auto-save failed. Choose a location to save.'],
  ],
  [
    'the user is asked for a place and names none',
    () => (answers['settings.get'] = { success: true, data: false }),
    [notSaved],
  ],
  [
    'the recording does not end',
    () => vi.mocked(stopCapture).mockRejectedValue(new Error('stuck')),
    [
      'Tavrine could not finish this meeting. The recording was kept and will be recovered next time you open the app.',
    ],
  ],
])('when %s, the recording waits for recovery', async (_, prepare, told) => {
  prepare()
  // A success without a path stands for a user who closes the dialog without choosing.
  answers['files.saveMeetingAs'] = { success: true, data: null }
  await startMeeting(options)
  say('Hello.')
  await pass(stopMeeting())
  expect(toasts).toEqual(told)
  // The recording is released but not discarded, and nothing is written up: that leaves it for
  // recovery.
  expect(calls).toContain('audioTemp.releaseActive')
  expect(calls).not.toContain('audioTemp.discardTemp')
  expect(calls).not.toContain('files.discardPartialTranscript')
  expect(calls).not.toContain('summary.generate')
  expect(store()).toMatchObject({ state: 'idle', currentView: 'home', selectedMeetingId: null })
})

test('a meeting that found no room keeps its window open once, and is saved when there is some', async () => {
  answers['files.saveMeeting'] = refused('ENOSPC: no space left on device, write')
  await startMeeting(options)
  say('Hello.')
  await pass(stopMeeting())
  const closes = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  // The array is filled from left to right: the first attempt is held back, the second goes
  // through.
  expect([closes(), closes()]).toEqual([false, true])
  expect(toasts.at(-1)).toMatch('Keep Tavrine open, it goes on trying.')
  // Room is there from now on, and the 15 seconds that follow are enough for another try.
  answers['files.saveMeeting'] = { success: true, data: '/folder' }
  await vi.advanceTimersByTimeAsync(15_000)
  expect(toasts.at(-1)).toBe('The meeting is saved now.')
  expect(calls).toContain('audioTemp.discardTemp')
  expect(calls).toContain('summary.generate')
})

test('live text that never ends holds up the save for nine seconds; who opened another meeting stays there', async () => {
  answers['stt.stop'] = () => new Promise(() => {})
  await startMeeting(options)
  const stopped = stopMeeting()
  // Stopping has already switched to the home page, so this is the user moving on during the wait.
  // The outcome must then leave both the view and the selection alone.
  store().openMeetingReview('earlier', 'home')
  // 100 ms short of the limit of 9,000, so nothing may be saved yet.
  await vi.advanceTimersByTimeAsync(8_900)
  expect(calls).not.toContain('files.saveMeeting')
  await pass(stopped)
  expect(calls).toContain('files.saveMeeting')
  expect(store()).toMatchObject({ state: 'idle', currentView: 'review', selectedMeetingId: 'earlier' })
})

test('who reads on while a forgotten meeting ends finds the way back', async () => {
  await startMeeting(options)
  store().openMeetingReview('earlier')
  store().openPerson('person:ana')
  // With `byItself` and a page other than the meeting's, the stop changes no view, and the ways
  // back from person to review and from there to home survive.
  await pass(stopMeeting({ byItself: true }))
  expect(store()).toMatchObject({
    state: 'idle',
    currentView: 'person',
    entityReturnView: 'review',
    selectedMeetingId: 'earlier',
    reviewReturnView: 'home',
  })
})

test('a correction survives a later version of its line, in the copy against a crash too', async () => {
  const keep = vi.fn()
  answers['files.appendPartialUtterance'] = keep
  await startMeeting(options)
  say('helo', { id: 'a' })
  store().editLiveLine('a', { text: 'Hello!' })
  // The same id makes this a later version of the edited line. The copy takes the line from the
  // store, not the one that just came in, and so gets "Hello!".
  say('hello', { id: 'a' })
  expect(keep).toHaveBeenLastCalledWith(id, expect.objectContaining({ text: 'Hello!' }))
  await pass(stopMeeting())
})

test('a full disk, and not the service that it stopped, is why no meeting begins', async () => {
  answers['stt.start'] = { success: false, code: 'unreachable' }
  const why = async () => {
    // `allSettled` turns the rejection into a value, so it is handled while `pass` advances the
    // clock. Each failed start is undone to idle, which lets the next one run.
    const [outcome] = await pass(Promise.allSettled([startMeeting(options)]))
    return outcome?.status === 'rejected' && outcome.reason.message
  }
  expect(await why()).toBe('Tavrine could not reach the server. Check your connection and try again.')
  // The service still answers "unreachable", but the failed copy explains more and wins.
  answers['files.beginPartialTranscript'] = { success: false, code: 'disk_full' }
  expect(await why()).toBe('The disk is full.')
})

test('in one room nobody takes over a name with a new connection', async () => {
  await startMeeting({ ...options, inPerson: true })
  // Both states start a new session in the mapper, so its count rises by two with each call.
  const connect = () => {
    pushes.get('stt.onStatus')?.({ connected: false })
    pushes.get('stt.onStatus')?.({ connected: true })
  }
  connect()
  say('I am Ana.')
  say('I am Ben.', { speaker_id: 1, start: 3 })
  store().setSpeakers([
    { id: 0, label: 'Ana' },
    { id: 1, label: 'Ben' },
  ])
  connect()
  // Ana and Ben took 0 and 1 in session 2. The recogniser's 0 now belongs to session 4, is a new
  // key and gets 2, shown as "Speaker 3". With one expected speaker the session would be left out
  // of the key and the old number found again.
  say('The bank will lend you money.', { start: 6 })
  const { utterances, speakers } = store()
  const names = utterances.map(line => speakers.find(({ id }) => id === line.speaker_id)?.label)
  expect(names).toEqual(['Ana', 'Ben', 'Speaker 3'])
  await pass(stopMeeting())
})
