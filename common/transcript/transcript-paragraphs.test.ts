/*
 * Checks where a transcript is broken into paragraphs, comparing only how many lines each one
 * gets.
 */
import { expect, test } from 'vitest'
import { groupTranscriptParagraphs } from './transcript-paragraphs.ts'

const line = (text: string, start: number, end?: number, speaker_id = 0) => ({ speaker_id, text, start, end })
const sizes = (lines: ReturnType<typeof line>[]) =>
  groupTranscriptParagraphs(lines).map(group => group.length)

// The pause is rounded to milliseconds: from 1.1 to 2.1 is exactly 1000 and doesn't break, from 3
// to 4.01 is 1010 and does. In the long case 'x' and 'y' reach 250 together, yet the paragraph
// runs on until a line ends a sentence.
test.each<[string, ReturnType<typeof line>[], number[]]>([
  ['nothing', [], []],
  ['one breath', [line('a', 0, 1), line('b', 1.2, 2), line('c', 3, 4)], [3]],
  ['another speaker', [line('a', 0, 1), line('b', 1, 2, 1), line('c', 2, 3)], [1, 1, 1]],
  ['a pause of more than a second', [line('a', 0, 1.1), line('b', 2.1, 3), line('c', 4.01, 5)], [2, 1]],
  ['a line that never ended counts from its start', [line('a', 0), line('b', 1), line('c', 2.1)], [2, 1]],
  [
    'a long paragraph ends with its next sentence',
    [line('x'.repeat(249), 0), line('y', 0), line('and more。」 ', 0), line('Next', 0)],
    [3, 1],
  ],
  [
    'no paragraph is longer than 800',
    [line('x'.repeat(400), 0), line('x'.repeat(400), 0), line('y', 0)],
    [2, 1],
  ],
])('%s', (_, lines, expected) => expect(sizes(lines)).toEqual(expected))
