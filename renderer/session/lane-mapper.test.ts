/*
 * Pins down how LiveLaneMapper turns the speaker numbers of a connection into numbers that last
 * for the whole meeting. In these tests lane 0 is the microphone, whose first speaker becomes 0,
 * the user, and lane 1 carries the others. startSession() stands for a new connection, after which
 * the raw numbers may mean other people. Interim lines only borrow a number, finished ones settle
 * it, so the order of calls within a test matters.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Utterance } from '../../common/meeting.ts'
import { type Lane, LiveLaneMapper } from './lane-mapper.ts'

const moved = vi.fn()
let mapper: LiveLaneMapper
// A new mapper for each test, since the numbers it has given out carry over between sessions.
beforeEach(() => {
  moved.mockReset()
  mapper = new LiveLaneMapper(moved)
  mapper.startSession()
})

/**
 * Lasts 3 s unless told otherwise, which counts in the test of wrong lanes. Start and end come
 * last, so that they agree with those of the word.
 */
function line(speaker: number, given: Partial<Utterance> = {}): Utterance {
  const { start = 0, end = start + 3 } = given
  const word = {
    word: 'hello',
    punctuated_word: 'hello',
    start,
    end,
    confidence: 1,
    language: 'en',
    sp: true,
  }
  return {
    id: 'u',
    speaker_id: speaker,
    channel: 1,
    text: 'hello',
    language: 'en',
    confidence: 1,
    is_final: true,
    words: [{ ...word, speaker }],
    ...given,
    start,
    end,
  }
}
const speakerOf = (speaker: number, lane: Lane, given?: Partial<Utterance>) =>
  mapper.map(line(speaker, given), lane).speaker_id

// A line of mere punctuation claims nothing: speaker 3 gets 0 for it, yet speaker 1 is the user
// afterwards. In the second session speaker 1 becomes 2, as 1 is already taken.
test('whoever speaks first into the microphone is the user, again after each connection', () => {
  expect(speakerOf(3, 0, { text: '…?' })).toBe(0)
  expect([speakerOf(1, 0), speakerOf(3, 0), speakerOf(1, 0)]).toEqual([0, 1, 0])
  mapper.startSession()
  expect([speakerOf(3, 0), speakerOf(1, 0)]).toEqual([0, 2])
})

// After one other voice, the first on lane 1 is taken for it and gets 1 again. By the third
// session there have been two, 1 and 2, so new voices start at 3.
test('in a call of two the other one is known again after a new connection; of several nobody is', () => {
  const interim = { is_final: false }
  expect([speakerOf(0, 0), speakerOf(1, 1)]).toEqual([0, 1])
  mapper.startSession()
  expect([speakerOf(0, 1, interim), speakerOf(1, 1, interim)]).toEqual([1, 2])
  expect([speakerOf(0, 1), speakerOf(1, 1), speakerOf(0, 1)]).toEqual([1, 2, 1])
  mapper.startSession()
  expect([speakerOf(0, 1, interim), speakerOf(0, 1), speakerOf(1, 1)]).toEqual([3, 3, 4])
})

// With two expected, the second session goes on at 2 and 3; with one expected, it stays 0.
test('in one room nobody is known again, unless there is only one', () => {
  const inRoom = (speaker: number, expected = 2) => mapper.mapInRoom(line(speaker), expected).speaker_id
  expect([inRoom(0), inRoom(1), inRoom(0)]).toEqual([0, 1, 0])
  mapper.startSession()
  expect([inRoom(0), inRoom(1), inRoom(0)]).toEqual([2, 3, 2])
  mapper = new LiveLaneMapper(moved)
  expect(inRoom(0, 1)).toBe(0)
  mapper.startSession()
  expect(inRoom(0, 1)).toBe(0)
})

// takeBack frees the 1 that speaker 2 had only borrowed. Speaker 1 then earns it with a finished
// line and keeps it through a second takeBack, so the next voice gets 2.
test('in one room a voice that was another takes no number either', () => {
  const inRoom = (speaker: number, is_final = true) =>
    mapper.mapInRoom(line(speaker, { is_final }), 2).speaker_id
  expect([inRoom(0), inRoom(2, false)]).toEqual([0, 1])
  mapper.takeBack(line(2, { text: '' }))
  expect([inRoom(1, false), inRoom(1)]).toEqual([1, 1])
  mapper.takeBack(line(1, { text: '' }))
  expect([inRoom(1), inRoom(2)]).toEqual([1, 2])
})

// Lane 1 speaks first but gets 1, because 0 waits for the microphone. The number is replaced in
// the words as well, and a line that already has the right one comes back as the same object.
test('what is still being said stands under whom the finished line will have, and takes no number', () => {
  const interim = { is_final: false }
  expect([speakerOf(0, 1, interim), speakerOf(4, 0, interim)]).toEqual([1, 0])
  expect([speakerOf(4, 0), speakerOf(2, 0, interim), speakerOf(0, 1)]).toEqual([0, 2, 1])
  const mapped = mapper.map(line(0, interim), 1)
  expect(mapped).toMatchObject({ speaker_id: 1, channel: 1, words: [{ speaker: 1 }] })
  const settled = line(2, interim)
  expect(mapper.map(settled, 1)).toBe(settled)
})

test('a voice that was mistaken for another takes no number from it', () => {
  const interim = { is_final: false }
  expect([speakerOf(0, 0), speakerOf(0, 1, interim)]).toEqual([0, 1])
  mapper.takeBack(line(0, { text: '' }))
  expect([speakerOf(1, 1, interim), speakerOf(1, 1)]).toEqual([1, 1])
})

// Neither voice finished a line, so 0 and 1 are free again, whoever takes them next.
test('voices that a lost connection cut off hold no number in the next', () => {
  const interim = { is_final: false }
  expect([speakerOf(0, 0, interim), speakerOf(1, 1, interim)]).toEqual([0, 1])
  mapper.startSession()
  expect([speakerOf(2, 1, interim), speakerOf(3, 0, interim)]).toEqual([1, 0])
  expect([speakerOf(2, 1), speakerOf(3, 0)]).toEqual([1, 0])
})

test('two people who begin at the same time are two from their first word', () => {
  const interim = { is_final: false }
  const begun = [speakerOf(0, 1, interim), speakerOf(1, 1, interim), speakerOf(2, 0, interim)]
  expect(begun).toEqual([1, 2, 0])
  expect([speakerOf(0, 1), speakerOf(1, 1, interim), speakerOf(1, 1)]).toEqual([1, 2, 2])
})

test('a finished line leaves the others their numbers, unless it was taken for one of theirs', () => {
  const interim = { is_final: false }
  expect([speakerOf(0, 1, interim), speakerOf(1, 1, interim), speakerOf(0, 1)]).toEqual([1, 2, 1])
  expect([speakerOf(2, 1, interim), speakerOf(1, 1), speakerOf(2, 1)]).toEqual([3, 2, 3])
  // the built-in recogniser shows a line under another speaker until it is finished
  expect([speakerOf(3, 1, interim), speakerOf(4, 1, { isStandIn: true })]).toEqual([4, 4])
  expect(speakerOf(5, 1, interim)).toBe(5)
})

// Speaker 3 says 1.5 s on lane 1 and gets 2, then turns up on the microphone as 3. The short
// stretch counts as a mistake, and moved(2, 1) gives it to the voice already on that lane. Speaker
// 5 had 3 s there, so nothing moves.
test('a voice that the model puts on the wrong lane for a moment goes back to where it belongs', () => {
  mapper.modelLabels = true
  expect(speakerOf(1, 0)).toBe(0)
  expect(speakerOf(2, 1, { start: 4 })).toBe(1)
  expect(speakerOf(3, 1, { start: 8, end: 9.5 })).toBe(2)
  expect(speakerOf(3, 0, { start: 10 })).toBe(3)
  expect(moved.mock.calls).toEqual([[2, 1]])
  // a short word on the other lane opens no speaker of its own
  expect(speakerOf(3, 1, { start: 14, end: 15 })).toBe(1)
  // somebody who spoke for long was no mistake
  expect(speakerOf(5, 1, { start: 20, end: 23 })).toBe(4)
  speakerOf(5, 0, { start: 24 })
  expect(moved).toHaveBeenCalledOnce()
})

// A lead of 2 s passes, and without a frame there is nothing to compare. 6.06 against 3 is 3.06 s,
// reported as 3.1; the larger lead after it stays silent.
test('a clock that runs ahead is reported once', () => {
  const error = vi.spyOn(console, 'error').mockReturnValue()
  mapper.checkClock(5, 3)
  mapper.checkClock(5, null)
  expect(error).not.toHaveBeenCalled()
  mapper.checkClock(6.06, 3)
  mapper.checkClock(9, 3)
  expect(error.mock.calls).toEqual([
    [expect.stringContaining('word clock 3.1s ahead of the lane clock (word 6.1s, newest frame 3.0s)')],
  ])
  error.mockRestore()
})
