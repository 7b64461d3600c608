import { normalizeNameKey, textKey } from './name-key.ts'

const LATIN_TEXT = /^[ -~\u00c0-\u024f]*$/
const WORD_CHARACTER = /[a-z0-9\u00c0-\u024f]/

export const isLatinText = (text: string) => LATIN_TEXT.test(text)

/** Both in lower case. A Latin name counts as a whole word only; other scripts have no word ends to go by. */
export function countName(text: string, name: string): number {
  if (!name) return 0
  let count = 0
  for (let at = text.indexOf(name); at >= 0; ) {
    const end = at + name.length
    const found = !isLatinText(name) || !WORD_CHARACTER.test((text[at - 1] ?? '') + (text[end] ?? ''))
    if (found) count++
    at = text.indexOf(name, found ? end : at + 1)
  }
  return count
}

export const containsName = (text: string, name: string) => countName(text, name) > 0

/** How often a text names a person: Joan isn't named by "Joanna", nor クリス by クリスチャン. */
export function countPerson(written: string, normalized: string, key: string): number {
  const count = countName(normalized, key)
  return count > 0 && !isLatinText(key) ? count - countInsideKatakana(written, key) : count
}

function countInsideKatakana(written: string, key: string): number {
  const words =
    written
      .normalize('NFKC')
      .match(/[\p{Script=Katakana}ー]+/gu)
      ?.map(normalizeNameKey) ?? []
  return words.reduce((count, word) => count + (word === key ? 0 : countName(word, key)), 0)
}

/** A トヨタグループ does name the company トヨタ. */
export function namesAny(text: string, names: readonly string[], isPerson = true): boolean {
  const searched = textKey(text)
  return names.map(normalizeNameKey).some(key => {
    return isPerson ? countPerson(text, searched, key) > 0 : containsName(searched, key)
  })
}
