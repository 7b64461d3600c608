/*
 * Tests the meeting store through its own actions: lines from the recogniser, corrections by the
 * user, names, translations and the way back between pages. All tests work on the one shared
 * store, which is reset before each of them. The helpers build lines and read the store afresh
 * each time, because a state taken earlier does not show later changes.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Utterance } from '../../common/meeting.ts'
import { useMeetingStore } from './meeting-store.ts'

const store = () => useMeetingStore.getState()
/**
 * A final line one second long, so its end follows from its start: a line from 2 covers 2.5.
 */
const line = (
  id: string,
  speaker: number,
  text: string,
  start: number,
  more: Partial<Utterance> = {},
): Utterance => ({
  id,
  speaker_id: speaker,
  channel: 1,
  text,
  start,
  end: start + 1,
  language: 'en',
  confidence: 1,
  is_final: true,
  words: [],
  ...more,
})
const interim = { is_final: false }
const texts = () => store().utterances.map(each => each.text)
const roster = () => store().speakers.map(({ id, label }) => `${id} ${label}`)

beforeEach(() => {
  store().resetMeeting()
  // The translation test needs an empty target, since the first translation is to set it.
  useMeetingStore.setState({ translationTarget: '' })
})

test('a line that comes again replaces itself but keeps what the user corrected', () => {
  store().addUtterance(line('a', 0, 'helo', 0))
  store().addUtterance(line('a', 0, 'hello', 0))
  expect(texts()).toEqual(['hello'])
  // The user moves the line to a speaker who is not in the roster yet. That one gets id 1000 and
  // the next free label, "Speaker 2".
  store().editLiveLine('a', { text: ' Hello! ', speakerId: 'new' })
  // The text and the speaker were both corrected, so neither the new words nor speaker 0 come
  // back.
  store().addUtterance(line('a', 0, 'hello there', 0))
  expect(store().utterances).toMatchObject([{ text: 'Hello!', speaker_id: 1000, textEdited: true }])
  expect(roster()).toEqual(['0 Speaker 1', '1000 Speaker 2'])
  store().addUtterance(line('b', 1, 'hi', 2))
  // Id 1 would usually be "Speaker 2", but that label is taken, so it gets the next one.
  expect(roster()).toEqual(['0 Speaker 1', '1000 Speaker 2', '1 Speaker 3'])
})

test('a final line clears the interim lines it covers, a repeated one changes nothing', () => {
  // Measured against the final line at 5: "Good mor" starts 100 ms off and is a beginning of it,
  // so it goes. "Good" starts 300 ms off, which is just too far. "Could more" starts at the same
  // time but has other words.
  store().updateInterimUtterance(line('x', 1, 'Good mor', 5.1, interim))
  store().updateInterimUtterance(line('y', 2, 'Good', 5.3, interim))
  store().updateInterimUtterance(line('z', 3, 'Could more', 5, interim))
  store().addUtterance(line('b', 0, 'Good morning.', 5))
  expect(texts()).toEqual(['Could more', 'Good morning.', 'Good'])
  const before = store()
  store().addUtterance(line('c', 0, 'Good morning.', 5))
  // The same arrays and not just equal ones, so nothing that depends on them sees a change.
  expect(store().utterances).toBe(before.utterances)
  expect(store().speakers).toBe(before.speakers)
  // A blank final line takes back the line with its id and adds nothing.
  store().addUtterance(line('b', 0, ' ', 5))
  expect(texts()).toEqual(['Could more', 'Good'])
})

test('a name follows its speaker when the recogniser moves all lines elsewhere', () => {
  store().addUtterance(line('a', 2, 'one', 0))
  store().setSpeakers([
    { id: 2, label: 'Anna' },
    { id: 3, label: 'Speaker 4' },
  ])
  // Speaker 2 has no line left, and speaker 3 has only a default label, so "Anna" moves over and
  // speaker 2 leaves the roster.
  store().addUtterance(line('a', 3, 'one', 0))
  expect(roster()).toEqual(['3 Anna'])
  // Here the heir is not in the roster at all and still gets the name.
  store().addUtterance(line('a', 4, 'one', 0))
  expect(roster()).toEqual(['4 Anna'])
})

test('a name waits for the line that tells who speaks, unless they got a newer one', () => {
  const give = (label: string) => (id: number) =>
    store().setSpeakers(store().speakers.map(each => (each.id === id ? { ...each, label } : each)))
  store().addUtterance(line('a', 1, 'one', 0))
  // The second name for the same moment replaces this one, so its callback must not run.
  store().giveName({ at: 2.5, label: 'Ritta', give: () => expect.unreachable('it was corrected') })
  store().giveName({ at: 2.5, label: 'Rita', give: give('Rita') })
  expect(roster()).toEqual(['0 Speaker 1', '1 Speaker 2'])
  // This line covers 2.5 and so tells that speaker 1 is meant.
  store().addUtterance(line('b', 1, 'two', 2))
  expect(roster()).toEqual(['0 Speaker 1', '1 Rita'])
  store().giveName({ at: 4.5, label: 'Emil', give: give('Emil') })
  // Speaker 1 gets a newer name before the line at 4 arrives, so "Emil" is not given any more.
  give('Rita Moore')(1)
  store().addUtterance(line('c', 1, 'three', 4))
  expect(roster()).toEqual(['0 Speaker 1', '1 Rita Moore'])
})

test('moving a speaker leaves the lines that the user assigned', () => {
  store().addUtterance(line('a', 1, 'one', 0))
  store().addUtterance(line('b', 0, 'two', 2))
  store().editLiveLine('b', { speakerId: 1 })
  store().moveSpeakerLines(1, 5)
  // Line b was put to speaker 1 by hand and stays, which also keeps speaker 1 in the roster.
  expect(store().utterances.map(each => each.speaker_id)).toEqual([5, 1])
  expect(roster()).toEqual(['0 Speaker 1', '1 Speaker 2', '5 Speaker 6'])
})

test('the first translation sets the language; only one that fits the text shows', () => {
  store().addUtterance(line('a', 0, 'hello', 0))
  store().applyTranslation({ id: 'a', lang: 'de', source: 'hello', text: 'hallo' })
  expect(store().utterances[0]?.translation).toBe('hallo')
  // The stored translation was made from "hello" and no longer fits the new text.
  store().addUtterance(line('a', 0, 'hello you', 0))
  expect(store().utterances[0]?.translation).toBeUndefined()
  // Kept for later, as German is still the target; it shows once French is chosen below.
  store().applyTranslation({ id: 'a', lang: 'fr', source: 'hello you', text: 'salut' })
  // An empty choice leaves the language as it was.
  store().setTranslationTarget('')
  expect(store().translationTarget).toBe('de')
  store().setTranslationTarget('fr')
  expect(store().utterances[0]?.translation).toBe('salut')
})

test('back leads to where the first page of its kind was opened', () => {
  store().openPerson('p1', 'home')
  // Going from one person to the next does not count as a new start, so back still leads home.
  store().openPerson('p2', 'person')
  store().openMeetingReview('m', 'person')
  expect(store()).toMatchObject({
    entityReturnView: 'home',
    reviewReturnView: 'person',
    selectedEntityId: 'p2',
  })
  // Opened this way, the review has no page it came from and falls back to home.
  store().setCurrentView('review')
  expect(store().reviewReturnView).toBe('home')
})

test('back never goes in a circle', () => {
  store().openPerson('p1', 'vault-browser')
  store().openProject('harbour', 'person')
  // The project was opened from the person page. If it still led back there, the two would point
  // at each other, so it takes over the place from which the person was opened.
  store().openPerson('p2', 'project')
  expect(store()).toMatchObject({ entityReturnView: 'project', projectReturnView: 'vault-browser' })
})
