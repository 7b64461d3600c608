import { expect, test } from 'vitest'
import { translationLanguage } from './translation-language.ts'

type Line = [language: string, text: string, translation?: string]

test.each<[string, string, Line[]]>([
  ['nothing translated', 'en', [['de', 'Guten Tag.']]],
  [
    'a meeting translated live into Japanese',
    'ja',
    [
      ['en', 'Hello.', 'こんにちは。'],
      ['en', 'Bye.'],
    ],
  ],
  [
    'German lines that stayed as they were',
    'de',
    [
      ['de', 'Gut.', 'Gut.'],
      ['en', 'Yes.', 'Ja.'],
    ],
  ],
  [
    'a word that is the same in both languages',
    'en',
    [
      ['de', 'OK.', 'OK.'],
      ['de', 'Gut.', 'Good.'],
    ],
  ],
])('%s: missing lines go into "%s"', (_, expected, given) => {
  const lines = given.map(([language, text, translation]) => ({
    speaker_id: 0,
    start: 0,
    end: 1,
    language,
    text,
    translation,
  }))
  expect(translationLanguage(lines)).toBe(expected)
})
