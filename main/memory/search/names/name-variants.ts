import { normalizeNameKey, withoutHonorific } from '../../../../common/identity/name-key.ts'

export const ROMANISED_HONORIFICS = 'san|sama|kun|chan|sensei|senpai'
const ROMANISED_HONORIFIC = new RegExp(String.raw`[\s-](?:${ROMANISED_HONORIFICS})$`, 'i')
/** Amy Chan and Li Kun, but Yui-chan */
const FAMILY_NAME = /\s(?:Chan|CHAN|Kun|KUN)$/
const LATIN_LETTERS = /^[a-z0-9\u00c0-\u024f]+$/
/** What tells "Phase 2" from "Phase 3", "Phase II" from "Phase III" and "Plan A" from "Plan B". */
const NUMBERS = /[1-9]\d*|[一二三四五六七八九十]+|(?<=\s)(?:[ivx]+|[a-z])$/g

export function withoutRomanisedHonorific(name: string): string {
  return FAMILY_NAME.test(name) ? name : name.replace(ROMANISED_HONORIFIC, '')
}

export function nameKeyWithoutHonorific(name: string): string {
  const key = normalizeNameKey(name)
  return FAMILY_NAME.test(withoutHonorific(name)) ? key : key.replace(ROMANISED_HONORIFIC, '').trim()
}

/** Whether two different spellings are likely one name, as a transcript mishears it. */
export function isNameVariant(a: string, b: string): boolean {
  const [keyA, keyB] = [nameKeyWithoutHonorific(a), nameKeyWithoutHonorific(b)]
  if (keyA === keyB) return keyA !== '' && normalizeNameKey(a) !== normalizeNameKey(b)
  const [x, y] = [compact(keyA), compact(keyB)]
  if (x === y || Math.min(x.length, y.length) < 5) return false
  if (numbersIn(keyA) !== numbersIn(keyB)) return false
  if (x[0] !== y[0] || LATIN_LETTERS.test(x) !== LATIN_LETTERS.test(y)) return false
  return editDistance(x, y) <= (Math.max(x.length, y.length) >= 9 ? 2 : 1) && areWordsAlike(keyA, keyB)
}

/** Long names hide how little their words have in common: Nguyen Thi Lan is no misspelt Nguyen Thi Mai. */
function areWordsAlike(a: string, b: string): boolean {
  const [left, right] = [wordsIn(a), wordsIn(b)]
  // a missing space or hyphen makes words that can't be compared
  if (left.length !== right.length) return true
  return left.every((word, i) => {
    const length = Math.max(word.length, right[i]!.length)
    return (
      editDistance(word, right[i]!) <= (length >= 9 ? 2 : length >= 4 ? 1 : 0) ||
      (length >= 4 && soundsOf(word) === soundsOf(right[i]!))
    )
  })
}

const numbersIn = (key: string) => key.match(NUMBERS)?.join()
/** Stephen and Steven differ by one sound. */
const wordsIn = (key: string) =>
  key
    .replaceAll('ph', 'f')
    .split(/[\s_-]+/)
    .map(compact)
    .filter(word => word.length > 1)
/** Meyer, Maier and Mayer: whoever hears a name can't tell its vowels. */
const soundsOf = (word: string) =>
  word[0] +
  word
    .slice(1)
    .replace(/[aeiouyhw]/g, '')
    .replace(/(.)\1+/g, '$1')
const compact = (key: string) => key.replace(/[\s._'-]/g, '')

function editDistance(a: string, b: string): number {
  let row = Array.from({ length: b.length + 1 }, (_, j) => j)
  for (let i = 0; i < a.length; i++) {
    const next = [i + 1]
    for (let j = 0; j < b.length; j++) {
      next.push(Math.min(row[j + 1]! + 1, next[j]! + 1, row[j]! + (a[i] === b[j] ? 0 : 1)))
    }
    row = next
  }
  return row[b.length]!
}
