/*
 * The tests drive the aligner by hand: they set its state, push lines, add runs to its timeline
 * and move a fake clock, then compare what each call returns. No engine or timer takes part, so a
 * held line leaves only when a test calls a method that settles it. The last two tables exercise
 * the word-level smoothing and snapping on their own, with one digit per word as its speaker.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Utterance } from '../../../common/meeting.ts'
import { line } from '../../../tests/support/spoken-lines.ts'
import type { EngineState } from '../../speech/speaker-labeler.ts'
import { SpeakerLabelAligner } from './label-aligner.ts'
import { smoothSpeakerLabels, snapSpeakerChanges } from './word-labels.ts'

// The clock starts at 0, so a later setSystemTime value equals the milliseconds a line has been
// held.
beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

function setUp(state: EngineState) {
  const aligner = new SpeakerLabelAligner()
  aligner.state = state
  return { aligner }
}
/**
 * Each line becomes one string of id, speaker and text; a piece with empty text therefore ends in
 * a space.
 */
const shown = (lines: Utterance[]) => lines.map(({ id, speaker_id, text }) => `${id} ${speaker_id} ${text}`)
/**
 * The service calls this speaker 2. A guess shown before any run exists appears as 10, since the
 * aligner shifts service speakers away from the engine's own numbers.
 */
const said = line(2, 0, 4, 'a b c d')

test('a line waits for the runs, and is split where the speaker changes', () => {
  const { aligner } = setUp('on')
  expect(shown(aligner.push({ ...said, is_final: false }))).toEqual(['at0 10 a b c d'])
  expect(aligner.push(said)).toEqual([])
  aligner.timeline.add(
    [
      [0, 2, 0],
      [2, 4, 1],
    ],
    4.5,
  )
  // The line ends at 4 s and needs coverage up to 4 + 0.6 = 4.6 s, so 4.5 is just too little.
  expect(aligner.tick()).toEqual([])
  aligner.timeline.add([], 4.6)
  expect(shown(aligner.tick())).toEqual(['at0 0 a b', 'at0~1 1 c d'])
})

test.each([
  ['on', 3000],
  ['starting', 10_000],
] as const)('while %s a line waits %i ms, and is corrected later', (state, holdMs) => {
  const { aligner } = setUp(state)
  aligner.timeline.add(
    [
      [0, 2, 0],
      [2, 2.2, 1],
    ],
    2.2,
  )
  aligner.push(line(2, 0, 4, 'a b c d'))
  vi.setSystemTime(holdMs - 1)
  expect(aligner.tick()).toEqual([])
  vi.setSystemTime(holdMs)
  expect(shown(aligner.tick())).toEqual(['at0 0 a b', 'at0~1 1 c d'])
  // This run has the same start and speaker as the first one, so it grows from 2 s to 4 s and now
  // outweighs speaker 1 in the second half. The piece at0~1 has no words left and comes back
  // empty, with the service's speaker 2.
  aligner.timeline.add([[0, 4, 0]], 5)
  expect(shown(aligner.tick())).toEqual(['at0 0 a b c d', 'at0~1 2 '])
  expect(aligner.flushAll()).toEqual([])
})

test('a guess that is taken back leaves at once, under the speaker whom it had', () => {
  const { aligner } = setUp('on')
  aligner.push({ ...said, is_final: false })
  // An empty final cancels the guess. It must carry the 10 it was shown with, and nothing may stay
  // held for the flush.
  expect(shown(aligner.push({ ...said, text: '', words: [] }))).toEqual(['at0 10 '])
  expect(aligner.flushAll()).toEqual([])
})

test('an engine that fails without a run gives the held lines back unchanged', () => {
  const { aligner } = setUp('starting')
  aligner.push(said)
  aligner.state = 'failed'
  // With no runs at all the service's speaker 2 stays as it is, without the shift that guesses
  // get.
  expect(aligner.tick()).toEqual([said])
})

const digits = (text: string) => [...text].map(Number)
/** Words of a quarter of a second. */
const quarters = (count: number) => line(0, 0, count / 4, Array(count).fill('w').join(' ')).words

// The optional last value is the speaker before the first word. In the island row, two words of
// speaker 1 last 2 × 0.25 = 0.5 s and are absorbed by the speaker around them.
test.each<[string, string, string, number?]>([
  ['an island', '000110000', '000000000'],
  ['a short first word', '1000', '0000'],
  ['a short turn between two others', '0001122222', '0002222222'],
  ['a late onset', '001001111', '111111111', 0],
  ['a real change', '000001111', '000001111', 0],
])('smoothing %s', (_, raw, smoothed, previous) => {
  expect(smoothSpeakerLabels(quarters(raw.length), digits(raw), previous).join('')).toBe(smoothed)
})

// The raw change falls before the fourth word. With a full stop after the second word it moves one
// word earlier, from 000111 to 001111; without punctuation it stays.
test.each([
  ['は い。 そ う で す', '001111'],
  ['は い そ う で す', '000111'],
])('in Japanese a change moves to punctuation nearby: %s', (text, snapped) => {
  const words = line(0, 0, 1.5, text).words.map(word => ({ ...word, sp: false }))
  expect(snapSpeakerChanges(words, digits('000111')).join('')).toBe(snapped)
})
