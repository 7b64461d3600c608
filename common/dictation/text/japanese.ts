/*
 * Tells Japanese from Latin text and gives typed Japanese its usual spacing and punctuation. The
 * script tests decide how far a sentence is converted. A line is cut into sentences, each is
 * judged on its own, and the pieces are joined again, so an English sentence beside a Japanese one
 * keeps its blanks. Text that went through `toHalfWidth` has ASCII marks, which the punctuation
 * table turns back where they follow Japanese.
 */
import { ALNUM, pattern } from './word-lists.ts'

const SCRIPTS = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}`
export const HAN_OR_KANA = `[${SCRIPTS}]`
/** The long-vowel mark belongs to no script; the iteration mark "々" counts as Han. */
export const JAPANESE = `[${SCRIPTS}ー]`

const LATIN_PHRASE = pattern()`(?<!${ALNUM}|['’])[A-Za-z'’]+[ \t]+[A-Za-z'’]+(?!${ALNUM})`
const ANY_JAPANESE = new RegExp(JAPANESE, 'u')
const ANY_HAN_OR_KANA = new RegExp(HAN_OR_KANA, 'u')

export const hasJapanese = (text: string): boolean => ANY_JAPANESE.test(text)
export const hasHanOrKana = (text: string): boolean => ANY_HAN_OR_KANA.test(text)
export const hasHan = (text: string): boolean => /\p{sc=Han}/u.test(text)
export const hasHiragana = (text: string): boolean => /\p{sc=Hiragana}/u.test(text)
export const hasKana = (text: string): boolean => /[\p{sc=Hiragana}\p{sc=Katakana}]/u.test(text)
export const hasAsciiWord = (text: string): boolean => /[A-Za-z]{2}/.test(text)
export const hasLatinPhrase = (text: string): boolean => LATIN_PHRASE.test(text)
export const isJapaneseLine = (text: string): boolean => hasHiragana(text) && !hasLatinPhrase(text)

/**
 * Both cuts have no width, so `split` loses no character and a blank stays at the head of the next
 * sentence. An ASCII mark needs a blank behind it, which keeps "3.5" whole; "。" cuts without one.
 */
const SENTENCE_CUT = /(?<=[.!?。！？])(?=[ \t]+\S)|(?<=[。！？])(?=\S)/
const INNER_SPACES = pattern('g')`(?<=${JAPANESE})[ \t]+(?=${JAPANESE})`
/**
 * The blank in "OK. 明日" stays because a mark precedes it, while "PDF で" closes up. The excluded
 * marks include the blank itself, or the second of two blanks after "OK." would still match.
 */
const OUTER_SPACES = pattern('g')`(?<=${JAPANESE})[ \t]+|(?<![.!?,;: \t])[ \t]+(?=${JAPANESE})`
// a protected term inside Japanese text doesn't stop the conversion
const AFTER_JAPANESE = `(?<=${JAPANESE}|\uE001)`
/** Marks are also doubled: "すごい！！", "本当に！？". */
const AFTER_MARKS = `(?<=(?:${JAPANESE}|\uE001)[!?！？]*)`
/**
 * The rows run in order on one another's result. In "本当に!?" the "?" row looks back across the "!"
 * to に, then the "!" row follows, giving "！？". The last row needs the full-width marks to be in
 * place already.
 */
const PUNCTUATION: Array<[RegExp, string]> = [
  [pattern('g')`${AFTER_JAPANESE}\s*,\s*`, '、'],
  [pattern('g')`${AFTER_JAPANESE}\s*\.(?:\s+|$|(?=${JAPANESE}|\uE000))`, '。'],
  [pattern('g')`${AFTER_MARKS}\?`, '？'],
  [pattern('g')`${AFTER_MARKS}!`, '！'],
  [/(?<=[、。？！])\s+/g, ''],
]

/** Typed Japanese has no spaces between words and no ASCII punctuation. */
export function japaneseSpacing(text: string): string {
  return text.split('\n').map(spaceLine).join('\n')
}

function spaceLine(line: string): string {
  let joined = ''
  for (const sentence of line.split(SENTENCE_CUT)) {
    const body = sentence.replace(/^[ \t]+/, '')
    // The blank before a sentence goes if the text so far ends in a full-width mark: "です. 明日" has
    // become "です。" by now, but "OK. 明日" keeps its blank.
    if (!/[、。？！]/.test(joined.slice(-1))) joined += sentence.slice(0, sentence.length - body.length)
    joined += spaceSentence(body)
  }
  return joined
}

function spaceSentence(sentence: string): string {
  let text = sentence.replace(INNER_SPACES, '')
  // Two Latin words in a row mark a foreign phrase, so blanks around it and ASCII marks stay.
  if (hasLatinPhrase(sentence)) return text
  if (hasHiragana(text)) text = text.replace(OUTER_SPACES, '')
  else if (hasAsciiWord(text)) return text
  return japanesePunctuation(text)
}

export const japanesePunctuation = (text: string): string =>
  PUNCTUATION.reduce((result, [mark, japanese]) => result.replace(mark, japanese), text)

/** Takes back a sentence end that recognition put before a continuing particle. */
export function joinJapaneseClauses(text: string): string {
  // The lookahead leaves the particle in place: "雨。って" becomes "雨って", and "雨。けど" becomes "雨、けど". し
  // and が need their comma, as either could also begin a new sentence.
  return text.replace(/。(?=って|とか|ので|し、|が、)/g, '').replace(/。(?=けど|けれど)/g, '、')
}

/**
 * Leaves a full-width hyphen between two Japanese characters alone. The rest of the range lies
 * 0xFEE0 above ASCII: "Ａ" is U+FF21 and becomes U+0041, "A".
 */
const FULL_WIDTH = pattern('g')`(?!(?<=${JAPANESE})－${JAPANESE})[\uFF01-\uFF5E]`

export function toHalfWidth(text: string): string {
  return text
    .replace(FULL_WIDTH, form => String.fromCharCode(form.charCodeAt(0) - 0xfee0))
    .replaceAll('\u3000', ' ')
}
