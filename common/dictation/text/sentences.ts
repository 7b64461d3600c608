// Where sentences begin and end, and whether one is whole.
import {
  hasAsciiWord,
  hasHiragana,
  hasJapanese,
  hasKana,
  hasLatinPhrase,
  isJapaneseLine,
} from './japanese.ts'
import { placeholdersAsLetters } from './placeholders.ts'
import { looseWordCount } from './tokens.ts'
import { ALNUM, anyOf, CLOSING_MARKS, lastWord, pattern, wordKey, wordSet, words } from './word-lists.ts'

/**
 * At the end of a text these show that more was to come. The question rules use the list too.
 */
export const FUNCTION_WORDS =
  wordSet(`a an the to of and or but so than that with for from on in at by about into
  like if because as is are was were be can could would should will we i they he she my your our their this these
  those just then maybe which who what when where how um uh`)
/**
 * と doesn't count after こ, あ or も, because こと, あと and もと are words of their own.
 */
const PARTICLE_AT_END = /(?:[をにでがはのへもてや]|(?<![こあも])と|から|けど|けれど|とか|より)$/
/**
 * One of these in a short sentence is taken as a sign of a clause rather than a heading or a loose
 * phrase.
 */
const CLAUSE_WORDS =
  wordSet(`i i'm i've i'll i'd you we they he she it it's that's there this these those me us
  them my our your is are was were be been am do does did don't doesn't didn't have has had can can't could will
  won't would should must may might let's not no please`)
/**
 * Counts only as the first word, where it makes a sentence without a subject complete.
 */
const IMPERATIVES =
  wordSet(`remember don't do be buy ping text email message follow grab order note ship deploy
  merge test push sign share print save delete change set leave come help think consider ask send call book check
  make add remove fix write give tell show list find get put take bring keep let go try use move open close pay
  reply forward schedule cancel update review read draft create translate explain summarize summarise plan pick
  meet remind look stop start turn run wait see`)
const ABBREVIATIONS =
  words(`etc vs approx incl inc ltd co corp llc mr mrs ms dr prof jr sr vol fig dept jan feb apr
  jun jul aug sep sept oct nov dec tue tues thu thur thurs fri`)

// a single letter also covers "p.m.", "e.g." and "U.S."; the "t" of "don't" is no initial
const ABBREVIATED = pattern('i')`(?<!${ALNUM}['’]?)(?:${anyOf(ABBREVIATIONS)}|[a-z])$`
/**
 * Matches a number at the start of a line, after a sentence mark, or after a word such as "step".
 */
const LIST_NUMBER = /(?:(?:^|\n)\d{1,3}|[.!?:]\s+\d{1,2}|\b(?:number|no|nr|step|item|option)\s+\d{1,3})$/i
const LOOK_BACK = 40
/**
 * The lookbehind lets a match start only at the head of a run, so long runs of blanks aren't tried
 * again from each position.
 */
const TRAILING = pattern()`(?<!\s|${CLOSING_MARKS})(?:\s|${CLOSING_MARKS})+$`
/**
 * Three dots come first in the pattern, so an ellipsis is one end. What must follow keeps "3.5"
 * whole and makes "?!" count once.
 */
const SENTENCE_END = pattern('g')`(?:\.\.\.|[…。！？.!?])(?=\s|$|${CLOSING_MARKS})`

export const withoutClosingMarks = (text: string): string => text.replace(TRAILING, '')

/** The period at `index` belongs to an abbreviation, an initial or a list number. */
export function isNonSentencePeriod(text: string, index: number): boolean {
  const before = text.slice(Math.max(0, index - LOOK_BACK), index)
  if (ABBREVIATED.test(before) || LIST_NUMBER.test(before)) return true
  const number = /(?:^|\s)(\d{1,2})$/.exec(before)?.[1]
  // A bare number above 1 is a list number if "1. " came earlier, as the 2 in "1. milk 2. eggs".
  // Without a number the comparison is with NaN and gives false.
  return Number(number) > 1 && /(?:^|\s)1\.\s/.test(text.slice(0, index))
}

export function lastSentence(text: string): string {
  const breaks = [...text.trimEnd().matchAll(/[.!?]\s|[。！？\n](?!$)/g)]
  // Periods of abbreviations are passed over, so "Ask Dr. Smith" stays one sentence. A mark at the
  // very end is no break.
  const last = breaks.findLast(({ index }) => text[index] !== '.' || !isNonSentencePeriod(text, index))
  return text.slice(last ? last.index + 1 : 0).trim() || text
}

export function countSentences(given: string): number {
  const text = placeholdersAsLetters(given).trim()
  if (!text) return 0
  const ends = [...text.matchAll(SENTENCE_END)].filter(
    end => end[0] !== '.' || !isNonSentencePeriod(text, end.index),
  )
  const last = ends.at(-1)
  // Words after the last end make one more sentence: "Hi. See you" has one end and counts as 2, as
  // does "Hi. Bye."
  const closed = last && last.index + last[0].length === withoutClosingMarks(text).length
  return ends.length + (closed ? 0 : 1)
}

/** How a sentence ends in the script of this text; empty for scripts whose mark we don't know. */
export function sentenceMark(given: string): '.' | '。' | '' {
  const text = placeholdersAsLetters(given)
  const sentence = lastSentence(text)
  // The order matters: a sentence that mixes scripts takes a Latin period even when its last
  // character is Japanese.
  if (isJapaneseLine(sentence)) return '。'
  if (hasAsciiWord(sentence) && hasJapanese(sentence)) return '.'
  const last = [...text].findLast(character => /[\p{L}\p{N}]/u.test(character)) ?? ''
  // Han characters without any kana in the text may be Chinese, so no mark is chosen.
  if (hasJapanese(last)) return hasKana(text) ? '。' : ''
  return /[A-Za-z\u00AA-\u024F\p{N}\p{sc=Cyrillic}\p{sc=Greek}]/u.test(last) ? '.' : ''
}

/** The speaker stopped in the middle: on a comma, a function word or a particle. */
export function endsUnfinished(text: string): boolean {
  // Expects text without its final mark: after a period, lastWord finds nothing.
  const bare = withoutClosingMarks(text)
  return /[,、]$/.test(bare) || FUNCTION_WORDS.has(lastWord(bare)) || PARTICLE_AT_END.test(bare)
}

export function isCompleteSentence(given: string): boolean {
  const text = withoutClosingMarks(placeholdersAsLetters(given))
  if (endsUnfinished(text)) return false
  const sentence = lastSentence(text)
  // Japanese without hiragana reads like a heading: 会議資料 has no particle or verb ending.
  if (hasJapanese(text) && !hasHiragana(sentence) && !hasLatinPhrase(sentence)) return false
  const count = looseWordCount(text)
  const lastCount = looseWordCount(sentence)
  // Too short to judge. With kana, five Japanese characters are enough, as they count as 3.
  // Without kana it takes four words, and with exactly four the last sentence needs three of them.
  if (hasKana(text) ? count < 3 : count < 4 || (count < 5 && lastCount < 3)) return false
  // From here on, length or hiragana settles it without a look at the words.
  if (lastCount > 8 || hasHiragana(sentence)) return true
  const said = wordKey(sentence).match(/[\p{L}\p{N}']+/gu) ?? []
  // "They're" isn't listed, but its part before the apostrophe is.
  const isClauseWord = (word: string) => CLAUSE_WORDS.has(word) || CLAUSE_WORDS.has(word.split("'")[0]!)
  // "Send it to Anna" has four words and starts with a listed verb, so it is complete.
  return IMPERATIVES.has(said[0] ?? '') || said.some(isClauseWord)
}
