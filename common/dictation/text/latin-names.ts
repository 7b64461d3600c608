// Recognition writes Japanese names in Japanese script, also in the middle of an English sentence.
import { toHiragana } from '../../scripts.ts'
import type { CleanupTerm } from '../lexicon.ts'
import { HAN_OR_KANA, hasHan, hasLatinPhrase, JAPANESE } from './japanese.ts'
import { COMMON_JAPANESE_WORDS, PLACE_NAMES } from './japanese-words.ts'
import { normalizeRomaji, romanizeKana } from './romaji.ts'
import { anyOf, pattern } from './word-lists.ts'

interface NameCandidate {
  /**
   * Offset in the whole text, not in its sentence, so the replacement can slice with it directly.
   */
  index: number
  /** With its honorific. */
  run: string
  base: string
  honorific?: string
  katakana: boolean
}

const HONORIFICS: Record<string, string> = {
  ちゃん: 'chan',
  せんせい: 'sensei',
  先生: 'sensei',
  せんぱい: 'senpai',
  先輩: 'senpai',
  さま: 'sama',
  様: 'sama',
  さん: 'san',
  くん: 'kun',
  君: 'kun',
  氏: 'shi',
}
const HONORIFIC = anyOf(Object.keys(HONORIFICS))
const SPACED_HONORIFIC = pattern()`^[ \t]+(${HONORIFIC})(?!${HAN_OR_KANA})`
/**
 * Needs a character in front, so a run that is nothing but an honorific isn't split into an empty
 * name.
 */
const ATTACHED_HONORIFIC = pattern()`(?<=.)${HONORIFIC}$`
const JAPANESE_RUN = pattern('g')`(?![ー々])${JAPANESE}+`
const VERB_ENDING = /(?:ます|です|ました|ません|でした|ください|って|ない|たい|しい|ましょう)$/
const LATIN_WORD = String.raw`[A-Za-z\u00C0-\u024F][A-Za-z\u00C0-\u024F'’.-]*`
const LATIN_NAME = pattern()`^${LATIN_WORD}(?: ${LATIN_WORD})*$`
const MAX_NAME_CHARS = 8

const isKanaOnly = (text: string) => /^[\p{sc=Hiragana}\p{sc=Katakana}ー]+$/u.test(text)
/**
 * Tried as written and in hiragana, because the set lists some words in kanji and katakana input
 * would otherwise miss.
 */
const isEverydayWord = (text: string) =>
  COMMON_JAPANESE_WORDS.has(text) ||
  COMMON_JAPANESE_WORDS.has(toHiragana(text)) ||
  VERB_ENDING.test(toHiragana(text))

function isMostlyEnglish(sentence: string): boolean {
  const latin = sentence.match(/[A-Za-z][A-Za-z'’]*/g) ?? []
  const japanese = sentence.match(JAPANESE_RUN) ?? []
  return latin.length >= 3 && latin.join('').length >= japanese.join('').length && hasLatinPhrase(sentence)
}

function findJapaneseNameCandidates(text: string): NameCandidate[] {
  const candidates: NameCandidate[] = []
  let takenUntil = 0
  for (const sentence of text.matchAll(/[^.!?。！？\n]+/g)) {
    if (!isMostlyEnglish(sentence[0])) continue
    for (const match of sentence[0].matchAll(JAPANESE_RUN)) {
      const index = sentence.index + match.index
      const candidate = index >= takenUntil && candidateAt(text, index, match[0])
      if (!candidate) continue
      candidates.push(candidate)
      takenUntil = index + candidate.run.length
    }
  }
  return candidates
}

function candidateAt(text: string, index: number, word: string): NameCandidate | undefined {
  const spaced = word in HONORIFICS ? null : SPACED_HONORIFIC.exec(text.slice(index + word.length))
  // さとうさん splits into base さとう and honorific さん. An honorific behind a blank takes precedence, and
  // the word then stays whole as the base.
  const attached = spaced ? '' : (ATTACHED_HONORIFIC.exec(word)?.[0] ?? '')
  const base = word.slice(0, word.length - attached.length)
  const run = word + (spaced?.[0] ?? '')
  // Both forms are needed: ごちそうさま is listed only as a whole, ねこちゃん is caught only by its base ねこ.
  if (base.length > MAX_NAME_CHARS || isEverydayWord(word) || isEverydayWord(base)) return undefined
  // A run that touches a Latin letter or digit, as in "田中san", is part of a larger token. `charAt`
  // outside the text gives an empty string, so the text's edges pass.
  if (/[A-Za-z\d]/.test(text.charAt(index - 1) + text.charAt(index + run.length))) return undefined
  const honorific = HONORIFICS[spaced?.[1] ?? attached]
  return { index, run, base, honorific, katakana: /^[\p{sc=Katakana}ー]+$/u.test(base) }
}

/**
 * The user's dictionary goes before the place map, and a given reading before a likeness in sound.
 * さとう finds "Sato" by sound alone, without a reading. For a base with kanji the sound is empty,
 * and the minimum length keeps it from matching.
 */
function resolveLatinName(base: string, dictionary: readonly CleanupTerm[]): string | undefined {
  const names = dictionary.filter(term => LATIN_NAME.test(term.to.trim()))
  const sound = isKanaOnly(base) ? normalizeRomaji(romanizeKana(base) ?? '') : ''
  const known =
    names.find(term => term.reading?.some(reading => toHiragana(reading) === toHiragana(base))) ??
    names.find(term => sound.length >= 2 && normalizeRomaji(term.to) === sound)
  return known?.to.trim() ?? PLACE_NAMES.get(isKanaOnly(base) ? toHiragana(base) : base)
}

export function applyLatinNames(text: string, dictionary: readonly CleanupTerm[] = []): string {
  // Works from the last candidate to the first, since a Latin name has another length than the run
  // it replaces and would shift the indexes behind it. An unresolved name stays as it was.
  return findJapaneseNameCandidates(text).reduceRight((result, { index, run, base, honorific }) => {
    const name = resolveLatinName(base, dictionary)
    if (!name) return result
    return (
      result.slice(0, index) + name + (honorific ? `-${honorific}` : '') + result.slice(index + run.length)
    )
  }, text)
}

// a katakana word is mostly a loan word, and no reason to ask the model

export function hasUnresolvedJapaneseName(text: string, dictionary: readonly CleanupTerm[] = []): boolean {
  // Here the dictionary counts: 大阪 is settled by the place map, 大分 is not in it and needs the
  // model.
  return findJapaneseNameCandidates(text).some(
    ({ base, katakana }) =>
      !katakana && (hasHan(base) || isKanaOnly(base)) && !resolveLatinName(base, dictionary),
  )
}

export function hasJapaneseNameCandidate(text: string): boolean {
  return findJapaneseNameCandidates(text).some(candidate => !candidate.katakana)
}
