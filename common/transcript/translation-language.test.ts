/*
 * Checks which language missing translations should be in, judged by those a transcript already
 * has and, without any sign, by the wanted one.
 */
import { expect, test } from 'vitest'
import { translationLanguage } from './translation-language.ts'

type Line = [language: string, text: string, translation?: string]

// With 'OK.' one of two German lines equals its translation, which isn't more than half, so German
// isn't chosen. Where 'Ja.' became 'Yes.', a wanted 'ja' is ruled out by the script and a wanted
// 'de' because the line was spoken in it.
test.each<[name: string, expected: string, lines: Line[], wanted?: string]>([
  ['nothing translated', 'ja', [['de', 'Guten Tag.']], 'ja'],
  ['lines that only stood for themselves', 'ja', [['en', 'Hello.', 'Hello.']], 'ja'],
  ['translations in the wanted language', 'fr', [['en', 'Yes.', 'Oui.']], 'fr'],
  ['translations in another script than the wanted one', 'en', [['de', 'Ja.', 'Yes.']], 'ja'],
  ['translations of what was spoken in the wanted language', 'en', [['de', 'Ja.', 'Yes.']], 'de'],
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
])('%s: missing lines go into "%s"', (_, expected, given, wanted = 'en') => {
  const lines = given.map(([language, text, translation]) => ({
    speaker_id: 0,
    start: 0,
    end: 1,
    language,
    text,
    translation,
  }))
  expect(translationLanguage(lines, wanted)).toBe(expected)
})
