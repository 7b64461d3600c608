/*
 * Runs needsSpaceBefore and joinWords together, from bare words to finished text.
 */
import { expect, test } from 'vitest'
import { joinWords, needsSpaceBefore } from './word-spacing.ts'

test.each([
  [['Good', 'morning', '!', '(', 'Ana', ')'], 'Good morning! ( Ana)'],
  [['東京', 'で', 'OK', 'です', '。'], '東京でOKです。'],
])('%j is written as "%s"', (words, text) => {
  // The empty punctuated_word makes joinWords fall back to word.
  const spaced = words.map((word, i) => ({
    word,
    punctuated_word: '',
    sp: needsSpaceBefore(words[i - 1] ?? '', word, i === 0),
  }))
  expect(joinWords(spaced)).toBe(text)
})
