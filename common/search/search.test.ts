/*
 * Pins down the search helpers by small examples: splitting into tokens, ranking by word,
 * stemming, building full-text queries and fusing ranked lists. Each case calls the real
 * functions, with no shared state between tests.
 */
import { expect, test } from 'vitest'
import { bm25Rank, buildBm25Index } from './bm25.ts'
import { ftsOrQuery, ftsPhraseQuery, lightStem } from './full-text.ts'
import { fuseRanks } from './rank-fusion.ts'
import { tokenize } from './tokenize.ts'

// A lone Latin letter is dropped but a lone ideograph stays. Latin runs come before the pairs, and
// the pairs run across the gap they leave, hence 京大.
test.each([
  ['Q3 budget-review, a 2026', ['q3', 'budget', 'review', '2026']],
  ['会 会議室', ['会', '会議', '議室']],
  ['東京abc大阪', ['abc', '東京', '京大', '大阪']],
  ['회의록 %"😀', ['회의록']],
  ['R&D, Q&Aの予算 & 妻&夫', ['rd', 'qa', 'の予', '予算', '妻', '夫']],
])('the tokens of %s', (text, tokens) => {
  expect(tokenize(text)).toEqual(tokens)
})

test('a rare word ranks above a common one, which still counts', () => {
  const index = buildBm25Index([
    { id: 'a', text: 'the plan' },
    { id: 'b', text: 'the budget plan' },
  ])
  expect(bm25Rank(index, 'budget plan').map(({ id }) => id)).toEqual(['b', 'a'])
  expect(bm25Rank(index, 'holiday')).toEqual([])
})

// The first suffix that leaves four letters is cut, once: "notes" keeps its e because "es" would
// leave three. Tokens under five letters or with accents stay whole.
test.each([
  ['meetings', 'meeting'],
  ['meeting', 'meet'],
  ['notes', 'note'],
  ['runs', 'runs'],
  ['cafés', 'cafés'],
])('the stem of %s is %s', (token, stem) => expect(lightStem(token)).toBe(stem))

test('nothing in a question is read as a full-text operator', () => {
  expect(ftsOrQuery('"plans" NEAR(plans*) -ＡＰＩ %')).toBe('"plan" OR "near" OR "api"')
  expect(ftsPhraseQuery('very" very')).toBe('"very very"')
  expect(ftsOrQuery('?! 🙂')).toBeNull()
})

// y scores 1/62 + 1/61 against 1/61 for x, whose repeat adds nothing. Ids compare as text, so "10"
// precedes "9".
test('fusion favours what several lists hold, and orders ties by id', () => {
  const order = (...lists: string[][]) =>
    fuseRanks(lists.map((ids, i) => ({ signal: `s${i}`, ids }))).map(({ id }) => id)
  expect(order(['x', 'y', 'x'], ['y'])).toEqual(['y', 'x'])
  expect(order(['9'], ['10'])).toEqual(['10', '9'])
})
