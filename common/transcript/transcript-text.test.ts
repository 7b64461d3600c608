/*
 * Checks the plain text and the subtitles made from one shared set of lines, with odd times, an
 * empty label and typed line breaks among them.
 */
import { expect, test } from 'vitest'
import { generatePlainTextTranscript, generateSrt } from './transcript-text.ts'

const speakers = [
  { id: 0, label: 'Me' },
  { id: 1, label: '' },
]
/**
 * The third line isn't final and is left out; in the last one a start of -1 is shown as 0.
 */
const lines = [
  { speaker_id: 0, start: 3725.5, end: 3727, text: 'Good morning.\n\nShall we?' },
  { speaker_id: 1, start: 2, end: 2.25, text: 'おはようございます', gapBefore: 40.2, gapAfter: 9 },
  { speaker_id: 1, start: 4, end: 5, text: 'still chang', is_final: false },
  { speaker_id: 3, start: -1, end: Number.NaN, text: '' },
]

test('reads line by line, whatever the lines hold', () => {
  expect(generatePlainTextTranscript(lines, speakers)).toBe(
    '[01:02:05] Me: Good morning. Shall we?\n(40 seconds without text: live text was interrupted)\n[00:00:02] Speaker 1: おはようございます\n(9 seconds without text: live text was interrupted)\n[00:00:00] Speaker 3: ',
  )
})

test('gives subtitles that end with one line break, and none without lines', () => {
  // Each entry ends with a line break and another one joins them, hence the empty line between
  // subtitles but none at the end.
  expect(generateSrt(lines.slice(0, 2), speakers)).toBe(
    '1\n01:02:05,500 --> 01:02:07,000\nMe: Good morning. Shall we?\n\n2\n00:00:02,000 --> 00:00:02,250\nSpeaker 1: おはようございます\n',
  )
  expect(generateSrt([], speakers)).toBe('')
})
