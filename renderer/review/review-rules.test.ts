/*
 * Holds small rules of the review page to worked cases: line numbers and jumps, file names for
 * copies, videos cut short, and the state and language of a summary.
 */
import { expect, test } from 'vitest'
import type { StoredLine } from '../../common/meeting.ts'
import { isSummaryFinished, localizeSummaryJa } from '../../common/summary/summary-text.ts'
import { isCutShort, recordingFileName } from './recordings.ts'
import { lineNumbers, lineToShow } from './transcript/line-numbers.ts'

const line = (start: number, text: string, more: Partial<StoredLine> = {}): StoredLine => ({
  speaker_id: 0,
  start,
  end: start + 1,
  text,
  ...more,
})
/**
 * Ids are missing on some lines on purpose. The blank line and the one with `is_final: false` get
 * no number, while a missing `is_final` does not stand in the way.
 */
const lines = [
  line(0, 'one', { id: 'a' }),
  line(2, ' '),
  line(3, 'half', { is_final: false }),
  line(4, 'two', { id: 'b' }),
  line(8, 'three', { is_final: true }),
]

test('only lines that were said have numbers', () => {
  expect(lineNumbers(lines)).toEqual([1, null, null, 2, 3])
})

// A known id wins over the time. For second 7 the start at 8 is nearer than the one at 4; second 6
// is 2 away from both, and the earlier line, number 2, is taken.
test.each([
  ['by its id', { utteranceId: 'b', startSec: 0 }, 2],
  ['the nearest start for an unknown id', { utteranceId: 'x', startSec: 7 }, 3],
  ['the earlier of two equally near', { utteranceId: null, startSec: 6 }, 2],
  ['nothing without a hint', { utteranceId: 'x', startSec: null }, undefined],
])('a jump finds its line: %s', (_what, focus, number) => {
  expect(lineToShow(lines, focus)?.number).toBe(number)
})

// A title with nothing usable becomes `meeting`, a path with an empty ending gives `.bin`, and 80
// letters are cut to 60.
test.each([
  ['Q1: where 8 % went?', '/m/audio.mp3', 'Q1_where_8_went.mp3'],
  ['会議「ガ行」', '/m.x/audio.webm', '会議_ガ行.webm'],
  ['...', 'screen.mp4', 'meeting.mp4'],
  ['a'.repeat(80), 'audio.', `${'a'.repeat(60)}.bin`],
])('a copy of "%s" gets a name that every system takes', (title, path, name) => {
  expect(recordingFileName(title, path)).toBe(name)
})

// For 60 seconds the border lies between 53 and 54. A video of half a second counts as cut short
// even at full length, and without a known meeting length 9 seconds do not.
test.each([
  [53, 60, true],
  [54, 60, false],
  [0.5, 0.5, true],
  [0, 0, true],
  [9, 0, false],
])('a video of %s s in a meeting of %s s is cut short: %s', (video, audio, short) => {
  expect(isCutShort(video, audio)).toBe(short)
})

// The words "Phase 2" in real content must not make a summary look like the placeholder.
test.each([
  [null, false],
  ['# Meeting Summary\n\n_Generating summary..._\n', false],
  ['_The summary comes in Phase 2._', false],
  ['# Meeting Summary\n\n## TL;DR\nPhase 2 starts in May.', true],
])('%j counts as finished: %s', (summary, finished) => {
  expect(isSummaryFinished(summary)).toBe(finished)
})

// The same task stands under two headings to show that it is translated under the action items
// alone. The line without a checkbox and the one without its closing underscore must stay as they
// are.
test('Japanese readers get the fixed words of a summary in Japanese, and nothing else is touched', () => {
  const task = '- [ ] **契約** — 送る — Owner: Anna — Due: Friday'
  const summary = [
    '## Action Items ##',
    task,
    'Owner: stays — here',
    '_None raised._',
    '_None raised.',
    '## Risks',
    task,
  ]
  expect(localizeSummaryJa(summary.join('\n'), 'ja').split('\n')).toEqual([
    '## アクションアイテム ##',
    '- [ ] **契約**／送る／担当: Anna／期限: Friday',
    'Owner: stays — here',
    '_特にありませんでした。_',
    '_None raised.',
    '## Risks',
    task,
  ])
  expect(localizeSummaryJa(summary.join('\n'), 'en')).toBe(summary.join('\n'))
})
