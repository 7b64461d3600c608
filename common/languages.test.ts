/*
 * Checks the table of languages and the two functions that reduce codes to those it holds.
 */
import { expect, test } from 'vitest'
import { languageHintsFrom, normalizeLanguageList, TranscriptionLanguages } from './languages.ts'

test('the table holds 60 languages in the order of their English names', () => {
  const labels = TranscriptionLanguages.map(language => language.label)
  expect(labels).toHaveLength(60)
  expect(labels).toEqual(labels.toSorted())
  expect(TranscriptionLanguages.find(({ code }) => code === 'id')?.native).toBe('Bahasa Indonesia')
})

// A code with a region, such as en-US, isn't shortened here but dropped.
test.each([
  [
    [' EN ', 'ja', 'en', 'xx'],
    ['en', 'ja'],
  ],
  [['xx'], undefined],
  [['en-US'], undefined],
  [null, undefined],
])('normalises %j', (list, expected) => {
  expect(normalizeLanguageList(list)).toEqual(expected)
})

// Four distinct languages at most are kept, so es falls out in the second row. The table lacks nb,
// which leaves English alone and gives undefined.
test.each([
  [undefined, ['en-GB'], undefined],
  ['ja', ['ja-JP', 'en-US', 'fr-FR', 'de-DE', 'es-ES'], ['ja', 'en', 'fr', 'de']],
  [undefined, ['pt_BR', 'zh-Hans-CN', 'fr-CA', 'de-DE', 'it'], ['pt', 'zh', 'fr', 'de']],
  ['en', ['nb-NO'], undefined],
])('hints for interface %s and system %j', (uiLanguage, system, expected) => {
  expect(languageHintsFrom(uiLanguage, system)).toEqual(expected)
})
