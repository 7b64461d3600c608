/*
 * Checks how many lines the coaching window keeps and which earlier questions it reports. The
 * helpers build a live context 2000 seconds long, so start times read against that end.
 */
import { expect, test } from 'vitest'
import { coachingWindow } from './coaching-window.ts'

const windowOf = (utterances: Array<{ start: number; text: string; speaker_id: number }>) =>
  coachingWindow({
    title: '',
    date: '',
    duration_seconds: 2000,
    speakers: [],
    summary: null,
    live: true,
    utterances,
  })
const lines = (count: number, start: number, text = 'Fine.') =>
  Array.from({ length: count }, (_, i) => ({ start, text, speaker_id: i % 2 }))

// With a limit of 90 seconds 1960 is recent, so 16 of 20 lines stay; 1000 is old, so only the
// minimum of 6 does. 9000 characters exceed the budget of 8000, yet the last line stays.
test.each([
  ['recent lines', lines(20, 1960), 16],
  ['old lines', lines(20, 1000), 6],
  ['a very long last line', lines(3, 1990, 'x'.repeat(9000)), 1],
])('of %s', (_, utterances, kept) => {
  expect(windowOf(utterances).utterances).toHaveLength(kept)
})

test('questions of the last quarter of an hour go along with their answers', () => {
  // The first question is 1000 seconds old, past the limit of 900, and `Really?` has 7 characters
  // where 8 are needed.
  const { askedEarlier } = windowOf([
    { start: 1000, text: 'Was that too long ago?', speaker_id: 0 },
    { start: 1500, text: 'Really?', speaker_id: 0 },
    { start: 1501, text: 'いつまでに必要ですか？ ', speaker_id: 0 },
    { start: 1502, text: 'Friday.', speaker_id: 1 },
    ...lines(6, 1990),
  ])
  expect(askedEarlier).toEqual([{ by: 0, q: 'いつまでに必要ですか？', answer: { by: 1, text: 'Friday.' } }])
})
