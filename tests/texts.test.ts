/*
 * Checks the texts of the pages and the main process as pure data and functions, without opening a
 * window. Nested dictionaries are flattened to dotted keys so that two languages can be compared
 * entry by entry. The later tests go through filling in values, then lookup with its fallbacks,
 * then the choice between two forms of a text, which depends on the global `pellwyn`.
 */
import { expect, test, vi } from 'vitest'
import { interpolate, type TextDictionary } from '../common/text-lookup.ts'
import { MainTexts } from '../main/texts/main-text.ts'
import { lookupText, UiTexts } from '../renderer/texts/dictionary.ts'
import { translateTo } from '../renderer/texts/translate.ts'

function leaves(tree: TextDictionary, path = ''): Array<[string, string]> {
  return Object.entries(tree).flatMap(([name, entry]) =>
    typeof entry === 'string' ? [[path + name, entry] as [string, string]] : leaves(entry, `${path}${name}.`),
  )
}
/**
 * Sorted and without repeats, since word order differs between languages: "{n} of {n} {a}" gives
 * ["{a}", "{n}"]. A missing text gives an empty list.
 */
const placeholders = (text = '') => [...new Set(text.match(/\{\w+\}/g))].sort()

test.each([
  ['pages', UiTexts],
  ['main process', MainTexts],
])('both languages of the %s ask for the same values', (_, texts) => {
  const english = leaves(texts.en as unknown as TextDictionary)
  const japanese = new Map(leaves(texts.ja as unknown as TextDictionary))
  // Empty lists would pass both comparisons below.
  expect(english.length).toBeGreaterThan(50)
  expect(english.map(([key, text]) => [key, placeholders(text)])).toEqual(
    english.map(([key]) => [key, placeholders(japanese.get(key))]),
  )
  // A missing translation of a text without placeholders passes the comparison above, so it is
  // caught here.
  expect(english.filter(([key, text]) => !text || !japanese.get(key))).toEqual([])
})

test.each([
  ['{memories} memories, {n} for review', '1 memory, 1 for review'],
  ['Searched all {n} meetings, {name} was there', 'Searched 1 meeting, 1 was there'],
  ['{n} people, {other} people', '1 person, 11 people'],
  ['{n} changes saved. About {n} days.', '1 change saved. About 1 day.'],
  ['{n} meetings need names, {other} meetings', '1 meetings need names, 11 meetings'],
])('"%s" reads well for one', (text, filled) => {
  expect(interpolate(text, { n: 1, memories: 1, name: '1', other: 11 })).toBe(filled)
})

test('a text is looked up in its language, then in English, and else shows its key', () => {
  expect(lookupText('ja', 'date.today')).toBe('今日')
  expect(lookupText('fr', 'date.today')).toBe('Today')
  // In turn: a group instead of a text, an unknown name, an inherited object property, a path into
  // a string, and no path.
  for (const key of ['date', 'date.nope', 'constructor', 'date.today.length', ''])
    expect(lookupText('en', key)).toBe(key)
})

test('where a text would be untrue, its other form shows', () => {
  const shown = (webBase: string, platform: string) => {
    vi.stubGlobal('pellwyn', { webBase, platform })
    // Translated while the stub is in place, as the next call replaces it.
    return [translateTo('en', 'privacy.intro'), translateTo('ja', 'home.screenFailed')]
  }
  const backend = shown('https://tavrine.example', 'darwin')
  const local = shown('http://127.0.0.1:7000', 'linux')
  // Before the expectations, so that a failing one can't leave the stub behind.
  vi.unstubAllGlobals()
  expect(backend).toEqual([lookupText('en', 'privacy.intro'), expect.stringContaining('システム設定')])
  expect(translateTo('en', 'dictation.history.count', { n: 1 })).toBe('1 dictation')
  expect(local).toEqual([
    expect.stringContaining('Without keys, Tavrine writes down only English'),
    expect.not.stringContaining('システム設定'),
  ])
})
