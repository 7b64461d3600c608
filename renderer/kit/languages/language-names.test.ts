/*
 * Checks how a language code becomes a name, and which languages a search in the picker finds.
 */
import { expect, test } from 'vitest'
import { languageDisplayName } from '../../../common/languages.ts'
import { matchingLanguages } from './LanguageMultiPicker.tsx'
import { languageOptions } from './language-names.ts'

test.each([
  ['EN-us', 'en', 'English'],
  ['ja', 'ja', '日本語'],
  ['pt_BR', '', 'Portuguese'],
  ['xx', 'en', 'XX'],
  ['!', 'en', '!'],
  ['', 'en', ''],
  [null, 'en', ''],
])('the language %o in the interface language "%s" is called "%s"', (code, uiLanguage, name) => {
  expect(languageDisplayName(code, uiLanguage)).toBe(name)
})

test('a language is found by each of its names and by its code', () => {
  // The options are named in Japanese, so "german" can match only the English name, "Deutsch" the
  // native one and "ドイツ" the label.
  const found = (search: string) => matchingLanguages(languageOptions('ja'), search).map(({ code }) => code)
  expect(found(' JA ')).toEqual(['az', 'gu', 'ja', 'pa'])
  for (const search of ['german', 'Deutsch', 'ドイツ', 'de']) expect(found(search)).toContain('de')
  // Blanks alone filter nothing out.
  expect(found('  ')).toHaveLength(60)
  expect(found('klingon')).toEqual([])
})
