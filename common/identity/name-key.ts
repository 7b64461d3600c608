import { toHiragana } from '../scripts.ts'

/** Only as they are written: Christian's クリスチャン ends like ちゃん once its katakana is folded. */
const HONORIFIC = /(?<!\s)\s*(?:さん|さま|様|ちゃん|くん|氏|先生)$/
const APOSTROPHES = /[‘’ʼ`´′]/g
/** Letters that Unicode doesn't take apart into a plain one and its mark. */
const LATIN_LETTERS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', ı: 'i' }
const JAPANESE_LETTER = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]`
const SPACE_IN_JAPANESE = new RegExp(`(${JAPANESE_LETTER})[\\s・]+(?=${JAPANESE_LETTER})`, 'gu')

/** The one form in which names are compared and ids are made: "JOSÉ さん" and "jose" are the same person, and so are
 * "田中 太郎" and "田中太郎". Stored and synchronised, so it must not depend on the computer's locale. */
export function normalizeNameKey(name: string): string {
  return foldText(withoutHonorific(name)).replace(SPACE_IN_JAPANESE, '$1')
}

/** The keys of a name's words, for a first or a family name alone. */
export function nameWords(name: string): string[] {
  return foldText(withoutHonorific(name)).replace(SPACE_IN_JAPANESE, '$1 ').split(' ')
}

/** As a contact is called: without the honorific of its mention. */
export function withoutHonorific(name: string): string {
  return name.trim().replace(HONORIFIC, '')
}

function foldText(text: string): string {
  const letters = text
    .replace(APOSTROPHES, "'")
    .normalize('NFKC')
    .toLowerCase()
    .normalize('NFKD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
    .replace(/[ßæœøłđı]/g, letter => LATIN_LETTERS[letter]!)
  return toHiragana(letters).normalize('NFC').replace(/\s+/g, ' ').trim()
}
