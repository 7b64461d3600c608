/*
 * Measures and splits text in which Latin words and Japanese characters may mix. A Japanese
 * character is a token of its own, while Latin letters and digits form words. Punctuation is in no
 * token, so joinDiffTokens doesn't bring it back.
 */
import { HAN_OR_KANA, hasAsciiWord, hasHanOrKana, hasJapanese, JAPANESE } from './japanese.ts'
import { ALNUM, pattern } from './word-lists.ts'

/** Two Japanese characters count as one word. */
const wordCounter = (characters: RegExp, word: RegExp) => (text: string) =>
  (text.replace(characters, ' ').match(word)?.length ?? 0) +
  Math.ceil((text.match(characters)?.length ?? 0) / 2)

/**
 * Japanese characters are letters to ALNUM as well, so they are blanked out before words are
 * counted: "Zoom会議" is 1 + 1.
 */
export const countWords = wordCounter(pattern('g')`${JAPANESE}`, pattern('g')`${ALNUM}+(?:['’]${ALNUM}+)?`)

/** Here an apostrophe splits a word, so that "don't" weighs like "do not". */
export const looseWordCount = wordCounter(pattern('g')`${HAN_OR_KANA}`, pattern('g')`${ALNUM}+`)

export function cleanupLanguage(text: string): 'ja' | 'mixed' | 'en' {
  if (!hasHanOrKana(text)) return 'en'
  return hasAsciiWord(text) ? 'mixed' : 'ja'
}

const DIFF_TOKEN = pattern('g')`${JAPANESE}|${ALNUM}+(?:['’]\p{L}+)*`

/**
 * `at` is the offset in the given text, so a token can be traced back to its place.
 */
export function diffTokens(text: string): Array<{ t: string; at: number }> {
  return [...text.matchAll(DIFF_TOKEN)].map(match => ({ t: match[0], at: match.index }))
}

export const diffTokenTexts = (text: string): string[] => diffTokens(text).map(token => token.t)

export function joinDiffTokens(tokens: readonly string[]): string {
  // A space goes only between two tokens that meet without a Japanese character: "Zoom", "会", "議"
  // give "Zoom会議".
  return tokens.reduce(
    (text, token) => text + (!text || hasJapanese(text.slice(-1) + token[0]) ? '' : ' ') + token,
    '',
  )
}
