/*
 * Pins down how a chat answer is cut up: single lines into typed pieces, whole answers into
 * blocks.
 */
import { expect, test } from 'vitest'
import { groupByKind, parseAnswer, parseAnswerLine } from './parse-answer.ts'

test.each([
  ['[3-5]', ['line 3–5']],
  ['[2, 7]', ['line 2', 'line 7']],
  ['[0][1-2-3]', []],
  ['*Ana* said _no_ to 5 * 3 * 2 and a_b_c', ['text Ana said no to 5 * 3 * 2 and a_b_c']],
  ['**Yes**[S4][8]`x`', ['bold Yes', 'passage S4', 'line 8', 'code x']],
  ['**Ship in May [3][S1] soon**', ['bold Ship in May ', 'line 3', 'passage S1', 'bold  soon']],
  ['<script>[a](b)', ['text <script>[a](b)']],
])('%s', (line, pieces) => {
  // With true, a passage key becomes a piece of its own; the test below passes false and gets
  // plain text.
  expect(parseAnswerLine(line, true).map(({ type, text }) => `${type} ${text}`)).toEqual(pieces)
})

test('a passage key is plain text where nobody can open it', () => {
  expect(parseAnswerLine('[S4]', false)).toEqual([{ type: 'text', text: '[S4]' }])
})

test('lists go on over blank lines, nest once, and end at a rule', () => {
  // The blank lines and the change from "3." to "4)" must not split the list; grouping then
  // separates bullets from numbers.
  const [list, ...rest] = parseAnswer('  - a\n      - b\n\n3. c\n\n4) d\n---\n- - -\n## Head\n##### five')
  if (list?.type !== 'list') throw new Error('no list')
  expect(groupByKind(list.items)).toMatchObject([
    [{ content: 'a', children: [{ content: 'b' }] }],
    [{ number: 3 }, { number: 4 }],
  ])
  // The rule itself leaves no block. "- - -" counts as a bullet with the content "- -", and five
  // marks are too many for a heading.
  expect(rest).toMatchObject([
    { type: 'list', items: [{ content: '- -' }] },
    { type: 'heading', content: 'Head' },
    { type: 'paragraph', content: '##### five' },
  ])
})
