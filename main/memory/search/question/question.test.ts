/*
 * Pins down how a question is read before any passage is looked up: its intent, its quoted
 * phrases, its content terms and their synonyms, and how those terms are counted in a text. The
 * functions are called directly, so no memory is needed.
 */
import { expect, test } from 'vitest'
import { classifyIntent, intentOnlyTerms } from './intents.ts'
import { lexicalMatcher } from './term-hits.ts'
import { contentTerms, expandTerms, quotedPhrases, synonymGroupOf } from './terms.ts'

// Holds near misses of the patterns: "first talked" isn't first_time, as the word boundary after
// "talk" fails, and the English "who" counts only at the start.
test.each([
  ['When did we first discuss pricing?', 'first_time'],
  ['We first talked about pricing', 'price'],
  ['Who owes us the report?', 'commitments'],
  ['Who was there?', 'who'],
  ['Tell me who came', 'lookup'],
  ['Was it US$500?', 'price'],
  ['予算について懸念はありましたか', 'objections'],
])('the intent of "%s" is %s', (question, intent) => {
  expect(classifyIntent(question)).toBe(intent)
})

test('phrases are taken from every kind of quotation mark', () => {
  expect(quotedPhrases('the “Q3 plan”, 「見積もり」, 『見積もり』 and "x"')).toEqual(['Q3 plan', '見積もり'])
})

test('content terms leave out stop words, names and the date phrase', () => {
  expect(contentTerms('What did Anna say about pricing in March?', ['Anna'], ['in march'])).toEqual([
    'pricing',
  ])
})

test('a term is expanded by its synonyms; a word of two groups belongs to the later', () => {
  expect(expandTerms(['pricing']).slice(0, 4)).toEqual(['pric', 'fee', 'retainer', 'cost'])
  // The group map keeps the last entry for a stem. Its numbers are places in the word list, so a
  // group inserted before the seventh changes at least one of them.
  expect([synonymGroupOf('agree'), synonymGroupOf('agreement')]).toEqual([4, 7])
})

test.each([
  ['agreed', 'the Agreement', { exact: 1, synonym: 0 }],
  ['agreed', 'a decision', { exact: 0, synonym: 1 }],
  ['agreed', 'we disagree', { exact: 0, synonym: 0 }],
  ['deadline', 'please send it by Friday', { exact: 0, synonym: 1 }],
  ['deadline', '月末までに', { exact: 0, synonym: 1 }],
])('%s in "%s"', (term, text, hits) => {
  expect(lexicalMatcher([term])(text)).toEqual(hits)
})

test('only words of the intent make a question intent-only', () => {
  expect(intentOnlyTerms('commitments', ['promise', 'open'])).toBe(true)
  expect(intentOnlyTerms('commitments', ['promise', 'slides'])).toBe(false)
  expect(intentOnlyTerms('lookup', ['slides'])).toBe(false)
})
