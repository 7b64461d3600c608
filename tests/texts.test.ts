import { expect, test } from 'vitest'
import type { TextDictionary } from '../common/text-lookup.ts'
import { MainTexts } from '../main/texts/main-text.ts'
import { lookupText, UiTexts } from '../renderer/texts/dictionary.ts'

function leaves(tree: TextDictionary, path = ''): Array<[string, string]> {
  return Object.entries(tree).flatMap(([name, entry]) =>
    typeof entry === 'string' ? [[path + name, entry] as [string, string]] : leaves(entry, `${path}${name}.`),
  )
}
const placeholders = (text = '') => [...new Set(text.match(/\{\w+\}/g))].sort()

test.each([
  ['pages', UiTexts],
  ['main process', MainTexts],
])('both languages of the %s ask for the same values', (_, texts) => {
  const english = leaves(texts.en as unknown as TextDictionary)
  const japanese = new Map(leaves(texts.ja as unknown as TextDictionary))
  expect(english.length).toBeGreaterThan(50)
  expect(english.map(([key, text]) => [key, placeholders(text)])).toEqual(
    english.map(([key]) => [key, placeholders(japanese.get(key))]),
  )
  expect(english.filter(([key, text]) => !text || !japanese.get(key))).toEqual([])
})

test('a text is looked up in its language, then in English, and else shows its key', () => {
  expect(lookupText('ja', 'date.today')).toBe('今日')
  expect(lookupText('fr', 'date.today')).toBe('Today')
  for (const key of ['date', 'date.nope', 'constructor', 'date.today.length', ''])
    expect(lookupText('en', key)).toBe(key)
})
