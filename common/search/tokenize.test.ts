/*
 * Checks that text splits into the expected tokens and that ranking built on them favours rare
 * words.
 */
import { expect, test } from 'vitest'
import { bm25Rank, buildBm25Index } from './bm25.ts'
import { tokenize } from './tokenize.ts'

test.each([
  ['Q3 budget-review, a 2026', ['q3', 'budget', 'review', '2026']],
  ['会 会議室', ['会', '会議', '議室']],
  ['東京abc大阪', ['abc', '東京', '京大', '大阪']],
  ['회의록 %"😀', ['회의록']],
])('the tokens of %s', (text, tokens) => {
  expect(tokenize(text)).toEqual(tokens)
})

// Both documents hold "plan", so "a" still scores; only "b" adds the weight of "budget".
test('a rare word ranks above a common one, which still counts', () => {
  const index = buildBm25Index([
    { id: 'a', text: 'the plan' },
    { id: 'b', text: 'the budget plan' },
  ])
  expect(bm25Rank(index, 'budget plan').map(({ id }) => id)).toEqual(['b', 'a'])
  expect(bm25Rank(index, 'holiday')).toEqual([])
})
