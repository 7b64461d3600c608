/*
 * Pins down how corrections reach a transcript: one line by its index, one line as the user saw
 * it, or a text replaced wherever it stands. The cases pass small lists through the edit functions
 * and compare what comes back. Null stands for no change, undefined for a line that can't be
 * found.
 */
import { expect, test } from 'vitest'
import type { StoredLine } from '../meeting.ts'
import {
  correctLine,
  countTranscriptMatches,
  editTranscript,
  hasWordEdges,
  previewTranscriptReplace,
  replaceInTranscript,
} from './transcript-edit.ts'

const line = (text: string, speaker = 0, more: Partial<StoredLine> = {}): StoredLine => ({
  text,
  speaker_id: speaker,
  start: 0,
  end: 1,
  ...more,
})
const me = { id: 0, label: 'Me' }
const other = { id: 1, label: 'Speaker 2' }

test('a corrected line is marked, takes its words along and loses the translation of the old text', () => {
  const word = { speaker: 0, word: 'Hallo' } as NonNullable<StoredLine['words']>[number]
  const lines = [line('Hallo', 0, { translation: 'Hello', words: [word] }), line('Good')]
  const corrected = correctLine(lines, [me, other], 0, { text: ' Hello! ', speakerId: 'new' })
  expect(corrected?.speakers).toEqual([me, other, { id: 1000, label: 'Speaker 3' }])
  expect(corrected?.lines).toEqual([
    {
      ...line('Hello!', 1000),
      textEdited: true,
      speakerEdited: true,
      words: [{ word: 'Hallo', speaker: 1000 }],
    },
    lines[1],
  ])
  expect(lines[0]?.translation).toBe('Hello')
})

// Each case ends with the very list that was passed in, which yields null: 'Good ' trims to the
// stored text, ' ' trims to nothing, and at index 7 not even the new speaker is added.
test.each([
  ['the same text', 0, { text: 'Good ' }],
  ['an emptied text', 0, { text: ' ' }],
  ['the same speaker', 0, { speakerId: 0 }],
  ['a line that is gone', 7, { text: 'Hello', speakerId: 'new' as const }],
])('%s changes nothing', (_what, index, correction) => {
  expect(correctLine([line('Good')], [me], index, correction)).toBeNull()
})

test('a line that was replaced while the user corrected it is found by its time, or not at all', () => {
  const seen = line('Good', 0, { start: 5, end: 7 })
  const other = line('Another line')
  const elsewhere = { ...seen, text: 'God', textEdited: true }
  const correct = (now: StoredLine[], text: string) =>
    editTranscript(now, [me], { seen, correction: { text } })
  // Only one line runs from 5 to 7, so it is taken although its text is 'God' by now.
  expect(correct([other, elsewhere], 'Gold')).toMatchObject({ lines: [other, { text: 'Gold' }] })
  // The text equals what the user saw, so it is no correction and must not undo 'God'.
  expect(correct([other, elsewhere], 'Good')).toBeNull()
  expect(correct([{ ...seen, end: 6 }], 'Gold')).toBeUndefined()
  // Two lines share the time and neither still reads 'Good', so nothing tells which one was meant.
  expect(correct([elsewhere, elsewhere], 'Gold')).toBeUndefined()
})

// Queries like 'x+' or '田中' have no word edges, so `wholeWord` is ignored for them and 'x+y'
// counts too. For 'Ana', accented letters continue a word but kana don't, which leaves 2.
test.each([
  ['Ann', 'Ann, Anna and ann', {}, 3],
  ['Ann', 'Ann, Anna and ann', { wholeWord: true }, 2],
  ['Ann', 'Ann, Anna and ann', { wholeWord: true, caseSensitive: true }, 1],
  ['Ana', 'Ana, Anaïs, Mañana, ÉAna and Anaさん', { wholeWord: true }, 2],
  ['Zoë', 'Zoë and Zoës', { wholeWord: true }, 1],
  ['x+', 'x+ xx x+y', { wholeWord: true }, 2],
  ['c++', 'c++ and c++11', { wholeWord: true }, 2],
  ['田中', '田中さんと田中', { wholeWord: true }, 2],
  ['', 'anything', {}, 0],
])('"%s" in "%s" with %o is found %i times', (query, text, options, count) => {
  // The second line has no text at all and must count as 0 instead of throwing.
  expect(
    countTranscriptMatches([line(text), { ...line(''), text: undefined } as never], query, options),
  ).toBe(count)
})

test('only Latin script has whole words', () => {
  expect(['Ann', 'a', 'Ann Lee', 'x+', '田中', ''].map(hasWordEdges)).toEqual([
    true,
    true,
    true,
    false,
    false,
    false,
  ])
})

test('a replacement counts places and lines, shows the same beforehand and leaves other lines alone', () => {
  const lines = [line('Ann and Ann'), line('Bob'), line('ann', 1, { words: [] })]
  // As a replacement pattern '$&' would insert the match; it has to come out as typed.
  const { utterances, ...counts } = replaceInTranscript(lines, 'Ann', 'A$&')
  expect(counts).toEqual({ replacements: 3, changed: 2 })
  expect(utterances).toMatchObject([line('A$& and A$&'), lines[1], line('A$&', 1, { words: [] })])
  expect(utterances[1]).toBe(lines[1])
  expect(previewTranscriptReplace(lines, 'Ann', 'A$&')).toMatchObject([
    { before: 'Ann and Ann', after: 'A$& and A$&', matches: 2 },
    { before: 'ann', after: 'A$&', matches: 1, speakerId: 1 },
  ])
  const many = Array.from({ length: 20 }, () => line('Ann'))
  expect(previewTranscriptReplace(many, 'Ann', 'Anna')).toHaveLength(8)
})
